// Commands that make files which no client can make, and that inspect files without a client.

#include <optional>
#include <stdexcept>

#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/cluster.h"
#include "testing/standin/commands.h"

namespace vorl::fs::standin {
namespace {

void MakeEntry(Words& words, const Stage& stage, std::ostream&) {
  std::string path = words.Text();
  path += '/' + words.Hex();
  const std::string kind = words.Text();
  if (kind == "file") {
    stage.cluster.files().MakeFile(path);
  } else if (kind == "device") {
    const int major = words.Number();
    stage.cluster.files().MakeDevice(path, FSTDevChar, major, words.Number());
  } else {
    throw std::invalid_argument("An entry is a file or a device.");
  }
}

void PutValue(Words& words, const Stage& stage, std::ostream&) {
  FileTree& files = stage.cluster.files();
  const std::string path = words.Text();
  const std::string text = words.Text();
  const std::string value = words.Text();
  if (!files.Exists(path)) files.MakeKvFile(path, VarKey);
  KvStoreKey key;
  key.set_type(files.Stat(path).keytype());
  if (key.type() == InvalidKey) key.set_type(VarKey);  // the file takes any type of key
  if (key.type() == UintKey) key.set_intkey(Words::NumberOf(text));
  if (key.type() == LongKey) key.set_longkey(Words::NumberOf(text));
  if (key.type() == VarKey) key.set_varkey(text);
  files.Put(path, key, value);
}

void AddVolume(Words& words, const Stage& stage, std::ostream& out) {
  const std::string name = words.Text();
  const std::optional<Volume> former = stage.cluster.FindVolume({.name = name});
  if (former && !former->mountDir.empty()) stage.cluster.files().Remove(former->mountDir);
  const int cid = stage.cluster.AddVolume({.name = name, .mountDir = words.TextOr("")});
  out << stage.cluster.VolumeIdOf(cid) << ' ' << cid << '\n';
}

void ListTree(Words& words, const Stage& stage, std::ostream& out) {
  for (const std::string& path : stage.cluster.files().ListAll(words.Text())) out << path << '\n';
}

}  // namespace

std::vector<Command> FileCommands() {
  return {
      {"entry", "DIR HEX file | device MAJOR MINOR",
       "an empty file or a device, under a name in hexadecimal", MakeEntry},
      {"put", "PATH KEY VALUE", "an entry in a key-value file, which is made if need be", PutValue},
      {"volume", "NAME [PATH]",
       "a volume, mounted there, in place of one of that name; tells its id and first container",
       AddVolume},
      {"tree", "PATH", "lists all that is below", ListTree},
  };
}

}  // namespace vorl::fs::standin
