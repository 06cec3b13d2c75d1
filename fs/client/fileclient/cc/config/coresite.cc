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

// Guarded by unusableMtx.
std::set<std::string>& Unusable() {
  static auto& lines = *new std::set<std::string>;
  return lines;
}

}  // namespace

void NoteUnusable(const ConfProperty& property) {
  std::lock_guard<std::mutex> hold(unusableMtx);
  Unusable().insert(property.name + " = " + property.value);
}

std::set<std::string> TakeUnusable() {
  std::lock_guard<std::mutex> hold(unusableMtx);
  return std::exchange(Unusable(), {});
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
