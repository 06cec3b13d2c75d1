#pragma once

#include <google/protobuf/descriptor.pb.h>
#include <google/protobuf/dynamic_message.h>
#include <google/protobuf/text_format.h>

#include <fstream>
#include <memory>
#include <set>
#include <stdexcept>
#include <string>
#include <vector>

#include "testing/cluster/node.h"

namespace vorl::fs::standin {

// Rewrites replies as a server of another version may send them: without the optional fields that
// have their default value, and with fields that no client knows. It needs the full protobuf
// library and descriptions of the messages, so only tests use it.
class TerseReplies {
 public:
  // From now on, all nodes of this process send such replies. Call this before there are any nodes.
  static void Send(const char* descriptors) {
    Node::rewriteReply = [self = std::make_shared<TerseReplies>(descriptors)](
                             const std::string& type, std::string* reply) {
      const std::unique_ptr<Message> message(self->PrototypeOf(type).New());
      message->ParsePartialFromString(*reply);
      self->Rewrite(message.get());
      message->SerializePartialToString(reply);
    };
  }

  explicit TerseReplies(const char* descriptors) {
    google::protobuf::FileDescriptorSet schemas;
    std::ifstream in(descriptors, std::ios::binary);
    if (!schemas.ParseFromIstream(&in)) throw std::runtime_error(descriptors);
    for (const auto& schema : schemas.file()) pool_.BuildFile(schema);
  }

 private:
  using Message = google::protobuf::Message;
  using Field = google::protobuf::FieldDescriptor;

  const Message& PrototypeOf(const std::string& type) {
    return *factory_.GetPrototype(pool_.FindMessageTypeByName(type));
  }

  // In these messages, a missing field isn't the same as one with its default value.
  static bool KeepsDefaults(const std::string& type) {
    static const std::set<std::string> types = {"vorl.fs.AttrMsg", "vorl.fs.AuthenticationResp",
                                                "vorl.fs.CredentialsMsg"};
    return types.count(type) > 0;
  }

  static std::string Print(const Message& message, const Field* field) {
    std::string value;
    google::protobuf::TextFormat::PrintFieldValueToString(message, field, -1, &value);
    return value;
  }

  void Rewrite(Message* message) {
    const std::string type = message->GetTypeName();
    const auto* const reflection = message->GetReflection();
    std::vector<const Field*> fields;
    reflection->ListFields(*message, &fields);
    for (const Field* field : fields) {
      const bool isMessage = field->cpp_type() == Field::CPPTYPE_MESSAGE;
      if (field->is_repeated()) {
        const int count = isMessage ? reflection->FieldSize(*message, field) : 0;
        for (int i = 0; i < count; ++i) {
          Rewrite(reflection->MutableRepeatedMessage(message, field, i));
        }
      } else if (isMessage) {
        Rewrite(reflection->MutableMessage(message, field));
      } else if (field->is_optional() && !KeepsDefaults(type) &&
                 Print(*message, field) == Print(PrototypeOf(type), field)) {
        reflection->ClearField(message, field);
      }
    }
    constexpr int UnknownNumber = 10'000;
    reflection->MutableUnknownFields(message)->AddVarint(UnknownNumber, 1);
    reflection->MutableUnknownFields(message)->AddLengthDelimited(UnknownNumber + 1, "new");
  }

  google::protobuf::DescriptorPool pool_;
  google::protobuf::DynamicMessageFactory factory_;
};

}  // namespace vorl::fs::standin
