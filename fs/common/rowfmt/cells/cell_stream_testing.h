#pragma once

#include <cctype>
#include <sstream>
#include <string>
#include <vector>

#include "fs/common/rowfmt/cells/rowcol_decoder.h"
#include "fs/common/rowfmt/documents/document_testing.h"

// Cell streams as text, for tests:
//
//   -9 a 5=x 3=y b !7 -6 2=z
//
// deletes the family up to 9; gives column a two versions; in column b deletes
// version 7 and all up to 6. Column names begin with a letter. A version may
// have an entry time and a uniquifier, "5@100.1=x"; then all times are compact.
namespace vorl::fs {

inline std::string CellStream(const std::string& text) {
  std::istringstream in(text);
  std::vector<std::string> words;
  for (std::string word; in >> word;) words.push_back(word);
  const auto isName = [&](size_t i) { return i < words.size() && std::isalpha(words[i][0]); };

  const RowColTimeForm form{.baseTS = text.find('@') == text.npos ? 0 : 1000};
  uint8_t bytes[RowColTimeForm::kMaxTokenSz];
  std::string out;
  AppendToString(&out, bytes, form.WriteStart(bytes) - bytes);
  bool inMap = false;
  for (size_t i = 0; i < words.size(); ++i) {
    const std::string& word = words[i];
    if (isName(i)) {
      if (!inMap) out += static_cast<char>(kRowColMap | kRowColLastValue);
      inMap = true;
      out += {static_cast<char>(word.size()), 0};
      out += word;
      continue;
    }
    const bool isLast = i + 1 == words.size() || (inMap && isName(i + 1));
    const RowColValType type = word[0] == '-'   ? kRowColDeleteAll
                               : word[0] == '!' ? kRowColDeleteExact
                                                : kRowColBinary8;
    const size_t entry = word.find('@'), uniq = word.find('.'), value = word.find('=');
    RowColTime time = RowColTime::OfCell(std::stoll(word.substr(type != kRowColBinary8)));
    if (entry != word.npos) time.entryTS_ = std::stoll(word.substr(entry + 1));
    if (uniq != word.npos) time.msUniq_ = static_cast<uint32_t>(std::stoul(word.substr(uniq + 1)));
    AppendToString(&out, bytes, form.WriteToken(bytes, type, isLast, time) - bytes);
    if (type != kRowColBinary8) continue;
    out += static_cast<char>(word.size() - value - 1);
    out += word.substr(value + 1);
  }
  return out;
}

// Collects what a decoder reads, in the text form above.
struct CellTeller {
  std::string text;
  std::string time;  // the current value's time

  void Say(const std::string& word) { text += (text.empty() ? "" : " ") + word; }

  static CellTeller* Of(void* arg) { return static_cast<CellTeller*>(arg); }
  static void StartColumn(void* arg, const uint8_t* name, uint32_t length) {
    Of(arg)->Say({name, name + length});
  }
  static void StartValue(void* arg, const RowColTime* ts, bool) {
    std::string& time = Of(arg)->time;
    time = std::to_string(ts->cellTS_);
    if (ts->HasEntryTS()) time += "@" + std::to_string(ts->entryTS_);
    if (ts->msUniq_) time += "." + std::to_string(ts->msUniq_);
  }
  static void GetDelete(void* arg) { Of(arg)->Say("-" + Of(arg)->time); }
  static void GetDeleteExact(void* arg) { Of(arg)->Say("!" + Of(arg)->time); }
  static void GetExtFile(void* arg, uint32_t cid, uint32_t cinum, uint32_t uniq) {
    Of(arg)->Say(Of(arg)->time + "=file" + std::to_string(cid) + "." + std::to_string(cinum) + "." +
                 std::to_string(uniq));
  }
  static void GetBinary(void* arg, const uint8_t* bytes, uint32_t length) {
    Of(arg)->Say(Of(arg)->time + "=" + std::string(bytes, bytes + length));
  }

  static constexpr RowColDecoder::TokenCallbacks kCallbacks = {
      StartColumn, StartValue, GetDelete, GetExtFile, GetBinary, GetDeleteExact, nullptr};
};

// Turns a cell stream back into text. If the stream can't be read to its end, the text ends with
// "(malformed)".
inline std::string CellText(std::string_view stream) {
  // Decodes a copy of just the right size, so that a sanitizer notices every read past its end.
  const std::vector<char> copy(stream.begin(), stream.end());
  CellTeller teller;
  RowColDecoder decoder;
  decoder.Init(&CellTeller::kCallbacks, false);
  if (decoder.Decode(copy.data(), copy.size(), &teller) != 0) teller.Say("(malformed)");
  return teller.text;
}

}  // namespace vorl::fs
