#pragma once

#include <gtest/gtest.h>

#include <string>
#include <utility>

#include "fs/proto/fileserver.pb.h"
#include "testing/cluster/cluster.h"
#include "testing/cluster/plain_client.h"

namespace vorl::fs::standin {

// A cluster whose file servers are called without the library.
class FileServersTest : public testing::Test {
 protected:
  // Each user is in the group of the same number, and in Staff.
  static constexpr uint32_t Root = 0, Ann = 1001, Bob = 1002, Staff = 50;

  // Sends a request as `user_` to server number `server_`: at first the root container's master.
  template <class Reply, class Request>
  Reply Ask(int procedure, Request request, std::string bulk = {},
            std::string* replyBulk = nullptr) {
    request.mutable_creds()->set_uid(user_);
    request.mutable_creds()->add_gids(user_);
    request.mutable_creds()->add_gids(Staff);
    return PlainClient(cluster_.server(server_).port())
        .Call<Reply>(FileServerProgramId, procedure, request, std::move(bulk), replyBulk);
  }

  static std::string Show(const FidMsg& fid) {
    return std::to_string(fid.cid()) + '.' + std::to_string(fid.cinum()) + '.' +
           std::to_string(fid.uniq());
  }

  // Adds a volume that has the same master as the root. Mounts it at `path`, if that is given.
  int AddVolume(const std::string& name, const std::string& path = {}) {
    return cluster_.AddVolume({.name = name, .mountDir = path}, {0, 1});
  }

  Cluster cluster_{{.servers = 4}};
  FileTree& files_ = cluster_.files();
  uint32_t user_ = Root;
  int server_ = 0;
};

}  // namespace vorl::fs::standin
