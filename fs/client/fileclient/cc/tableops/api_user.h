#pragma once

namespace vorl::fs {

// The start tells whom the C interfaces would act as. Nothing is made of it: 0.
int apiCommonInitSpoofedUser(const char* spoofedUserName, int spoofedUid,
                             const char* spoofedGroupName, int spoofedGid);

}  // namespace vorl::fs
