#include "fs/common/host/protobuf_origin.h"

#include <dlfcn.h>
#include <elf.h>
#include <link.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <span>
#include <string_view>

#include "fs/common/host/log_line.h"

namespace vorl::fs {
namespace {

constexpr std::string_view Protobuf = "libprotobuf";

// Its mangled name begins so.
bool IsOfProtobuf(std::string_view name) {
  return name.starts_with("_ZN6google8protobuf") || name.starts_with("_ZNK6google8protobuf");
}

// The program or library that is loaded at an address. What it points at is good as long as
// that stays loaded.
class LoadedObject {
 public:
  explicit LoadedObject(uintptr_t address) : address_(address) { dl_iterate_phdr(Look, this); }

  bool Contains(uintptr_t address) const { return begin_ <= address && address < end_; }

  // The word that a relocation has filled in.
  uintptr_t WordAt(uintptr_t offset) const {
    return *reinterpret_cast<const uintptr_t*>(base_ + offset);
  }

  // The protobuf functions that it calls and has itself, as the loader would at the first call.
  void BindOwnFunctions() const {
    if (Number(DT_FLAGS) & DF_BIND_NOW || Number(DT_FLAGS_1) & DF_1_NOW) return;  // that is done
    const auto* const symbols = Table<ElfW(Sym)>(DT_SYMTAB);
    for (const ElfW(Rela) & call : Calls()) {
      const ElfW(Sym)& symbol = symbols[ELF64_R_SYM(call.r_info)];
      const uintptr_t function = base_ + symbol.st_value, bound = WordAt(call.r_offset);
      if (symbol.st_shndx == SHN_UNDEF || !IsOfProtobuf(Text(symbol.st_name))) continue;
      // The loader asks some symbols for their function, and others stand for no function.
      if (ELF64_ST_TYPE(symbol.st_info) != STT_FUNC) continue;
      if (bound == function || !Contains(bound)) continue;
      *reinterpret_cast<uintptr_t*>(base_ + call.r_offset) = function;
    }
  }

  std::span<const ElfW(Rela)> Calls() const {
    return {Table<ElfW(Rela)>(DT_JMPREL), Number(DT_PLTRELSZ) / sizeof(ElfW(Rela))};
  }

  // Of its dynamic section; 0 if it lacks the tag.
  uintptr_t Number(intptr_t tag) const {
    for (const ElfW(Dyn)* entry = dynamic_; entry && entry->d_tag != DT_NULL; ++entry) {
      if (entry->d_tag == tag) return entry->d_un.d_val;
    }
    return 0;
  }
  template <class T>
  const T* Table(intptr_t tag) const {
    // Some systems have relocated it, and others haven't.
    const uintptr_t place = Number(tag);
    return reinterpret_cast<const T*>(Contains(place) ? place : base_ + place);
  }
  const char* Text(uintptr_t offset) const { return Table<char>(DT_STRTAB) + offset; }

  // By which others ask for it. The program has none.
  std::string_view Name() const {
    const uintptr_t name = Number(DT_SONAME);
    return name ? Text(name) : path_;
  }
  const char* Path() const { return *path_ ? path_ : program_invocation_name; }

  // The protobuf library that it was linked with; empty if none was.
  std::string_view LinkedProtobuf() const {
    for (const ElfW(Dyn)* entry = dynamic_; entry && entry->d_tag != DT_NULL; ++entry) {
      if (entry->d_tag != DT_NEEDED) continue;
      const std::string_view name = Text(entry->d_un.d_val);
      if (name.find(Protobuf) != name.npos) return name;
    }
    return {};
  }

 private:
  static int Look(dl_phdr_info* info, size_t, void* arg) {
    LoadedObject& self = *static_cast<LoadedObject*>(arg);
    uintptr_t begin = UINTPTR_MAX, end = 0;
    const ElfW(Dyn)* dynamic = nullptr;
    for (const ElfW(Phdr) & header : std::span(info->dlpi_phdr, info->dlpi_phnum)) {
      const uintptr_t place = info->dlpi_addr + header.p_vaddr;
      if (header.p_type == PT_DYNAMIC) dynamic = reinterpret_cast<const ElfW(Dyn)*>(place);
      if (header.p_type != PT_LOAD) continue;
      begin = std::min(begin, place);
      end = std::max(end, place + header.p_memsz);
    }
    if (self.address_ < begin || self.address_ >= end) return 0;
    self.base_ = info->dlpi_addr;
    self.begin_ = begin;
    self.end_ = end;
    self.path_ = info->dlpi_name;
    self.dynamic_ = dynamic;
    return 1;
  }

  uintptr_t address_;
  uintptr_t base_ = 0, begin_ = 0, end_ = 0;
  const char* path_ = "";
  const ElfW(Dyn) * dynamic_ = nullptr;
};

// The full library has all of the lite one's functions, and its name but for "-lite".
bool SameRelease(std::string_view one, std::string_view other) {
  const auto release = [](std::string_view name) {
    name.remove_prefix(std::min(name.find(Protobuf), name.size()));
    name.remove_prefix(std::min(Protobuf.size(), name.size()));
    return name.starts_with("-lite") ? name.substr(5) : name;
  };
  return release(one) == release(other);
}

// A program at a fixed address stands in for functions whose addresses it takes: what lies
// there is a jump to the library's.
bool IsStandIn(uintptr_t function) {
  Dl_info info;
  void* symbol = nullptr;
  return dladdr1(reinterpret_cast<void*>(function), &info, &symbol, RTLD_DL_SYMENT) && symbol &&
         static_cast<const ElfW(Sym)*>(symbol)->st_shndx == SHN_UNDEF;
}

int Check(bool tells) {
  const LoadedObject self(reinterpret_cast<uintptr_t>(&Check));
  const std::string_view linked = self.LinkedProtobuf();
  if (linked.empty()) return 0;

  const auto* const symbols = self.Table<ElfW(Sym)>(DT_SYMTAB);
  const std::span<const ElfW(Rela)> tables[] = {
      self.Calls(), {self.Table<ElfW(Rela)>(DT_RELA), self.Number(DT_RELASZ) / sizeof(ElfW(Rela))}};
  LoadedObject home(0);
  for (const auto& table : tables) {
    for (const ElfW(Rela) & relocation : table) {
      const ElfW(Sym)& symbol = symbols[ELF64_R_SYM(relocation.r_info)];
      if (symbol.st_shndx != SHN_UNDEF || ELF64_ST_TYPE(symbol.st_info) != STT_FUNC ||
          !IsOfProtobuf(self.Text(symbol.st_name))) {
        continue;
      }
      const uintptr_t function = self.WordAt(relocation.r_offset);
      // One that isn't bound yet leads back into this object.
      if (home.Contains(function) || self.Contains(function)) continue;
      const LoadedObject found(function);
      if (SameRelease(found.Name(), linked)) {
        home = found;
      } else if (found.Contains(function) && !IsStandIn(function)) {
        if (!tells) return ELIBACC;
        LogLine(
            "%s needs the protobuf functions of %.*s, but %s has others of the same names, which "
            "come first. Use a libvorlclient.so that was built with VORL_PROTOBUF_SOURCE.\n",
            self.Path(), static_cast<int>(linked.size()), linked.data(), found.Path());
        return ELIBACC;
      }
    }
  }
  home.BindOwnFunctions();
  return 0;
}

// Protobuf's own calls are bound one by one where the host loads this library lazily, as Java does:
// before it can load another protobuf that comes first.
const int whenLoaded = Check(/*tells=*/false);

}  // namespace

int CheckProtobufOrigin() {
  static const int result = whenLoaded ? Check(/*tells=*/true) : 0;
  return result;
}

}  // namespace vorl::fs
