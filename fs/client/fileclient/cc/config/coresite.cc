#include "fs/client/fileclient/cc/config/coresite.h"

#include <tinyxml.h>

#include <cerrno>
#include <mutex>
#include <set>

#include "fs/common/host/standard_streams.h"
#include "fs/common/install_root.h"

namespace vorl::fs {
namespace {

std::string ChildText(const TiXmlElement& property, const char* child) {
  const TiXmlElement* element = property.FirstChildElement(child);
  const char* text = element ? element->GetText() : nullptr;
  return text ? text : "";
}

std::mutex unusableMtx;

// Guarded by unusableMtx, as the next.
std::set<std::string>& AllUnusable() {
  static auto& all = *new std::set<std::string>;
  return all;
}
std::vector<std::string>& NewUnusable() {
  static auto& added = *new std::vector<std::string>;
  return added;
}

}  // namespace

void NoteUnusable(const ConfProperty& property) {
  const std::string line = property.name + " = " + property.value;
  std::lock_guard<std::mutex> hold(unusableMtx);
  if (AllUnusable().insert(line).second) NewUnusable().push_back(line);
}

std::vector<std::string> TakeUnusable() {
  std::lock_guard<std::mutex> hold(unusableMtx);
  return std::exchange(NewUnusable(), {});
}

std::vector<ConfProperty> ReadCoreSite(int* err) {
  std::string text;
  *err = ReadTextFile(InstallRoot() + "/hadoop/hadoop-2.7.0/etc/hadoop/core-site.xml", &text);
  if (*err) return {};
  TiXmlDocument document;
  document.Parse(text.c_str());
  if (document.Error()) {
    *err = EBADMSG;
    return {};
  }
  std::vector<ConfProperty> properties;
  const TiXmlElement* root = document.RootElement();
  const TiXmlElement* property = root ? root->FirstChildElement() : nullptr;
  for (; property; property = property->NextSiblingElement()) {
    const std::string name = ChildText(*property, "name");
    if (!name.empty()) properties.push_back({name, ChildText(*property, "value")});
  }
  return properties;
}

}  // namespace vorl::fs
