#pragma once

// The user for whom a face (C or Java) acts.
namespace vorl::fs {

class ApiCommonUserInfo;
class ClusterClient;

// Binds the user to the calling thread, as SetThreadLocalUserInfo does. Binds the process's own
// user if `userInfo` is null or its user isn't impersonated, or if this process was never allowed
// to act for others. Answers 0, or -EACCES if the process has lost that right: then the old binding
// stays.
int apiCommonSetThreadUser(ClusterClient* clusterClient, ApiCommonUserInfo* userInfo);

// Looks up the user whom `userInfo` names, and stores the user's IDs and impersonation message
// there. If that user isn't impersonated, stores those of the user for whom the thread acts.
// Answers 0, -1 if `userInfo` has no name, or the error for which there are no credentials.
int apiCommonGetUserInfo(ClusterClient* clusterClient, ApiCommonUserInfo* userInfo);

// A program calls this when it starts, and names the user as whom the C interfaces would act. It
// has no effect, and answers 0.
int apiCommonInitSpoofedUser(const char* spoofedUserName, int spoofedUid,
                             const char* spoofedGroupName, int spoofedGid);
void apiCommonCleanupSpoofedUser();

}  // namespace vorl::fs
