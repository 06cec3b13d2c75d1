#pragma once

// Whom a front end acts for.
namespace vorl::fs {

class ApiCommonUserInfo;
class ClusterClient;

// Binds the user to the calling thread, as SetThreadLocalUserInfo does. Null, a user who
// isn't impersonated, and anybody if the process has never been able to act for others,
// stand for the process's own. 0, or -EACCES while it has lost that right: then nothing
// changes.
int apiCommonSetThreadUser(ClusterClient* clusterClient, ApiCommonUserInfo* userInfo);

// Fills in the ids and the impersonation message of the user's name. One who isn't
// impersonated gets those of whom the thread acts for. 0, -1 without a name, or why
// there are no credentials.
int apiCommonGetUserInfo(ClusterClient* clusterClient, ApiCommonUserInfo* userInfo);

// The start tells whom the C interfaces would act as. Nothing is made of it: 0.
int apiCommonInitSpoofedUser(const char* spoofedUserName, int spoofedUid,
                             const char* spoofedGroupName, int spoofedGid);
void apiCommonCleanupSpoofedUser();

}  // namespace vorl::fs
