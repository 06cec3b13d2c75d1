#include "fs/client/fileclient/cc/config/coresite.h"

#include <tinyxml.h>

#include <cerrno>

#include "fs/common/host/standard_streams.h"
#include "fs/common/install_root.h"

namespace vorl::fs {
namespace {

std::string ChildText(const TiXmlElement& property, const char* child) {
  const TiXmlElement* element = property.FirstChildElement(child);
  const char* text = element ? element->GetText() : nullptr;
  return text ? text : "";
}

}  // namespace

std::vector<ConfProperty> ReadCoreSite(int* err) {
  TiXmlDocument document;
  const FileToRead file =
      OpenToRead(InstallRoot() + "/hadoop/hadoop-2.7.0/etc/hadoop/core-site.xml");
  *err = !file ? errno : !document.LoadFile(file.get()) ? EBADMSG : 0;
  if (*err) return {};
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
