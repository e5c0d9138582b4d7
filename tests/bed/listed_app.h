// The driver compiles for an application that one of the lists in config/patch_ids.h names, for as
// long as the object lives.
#pragma once

#include "config/patch_ids.h"
#include "tzc/caps.h"

class ListedApp {
  public:
    explicit ListedApp(tzc::PatchIds& list) : list_(list) {
        list_ = kIds;
        *ztGetPatchId() = kIds[0];
    }
    ListedApp(const ListedApp&) = delete;
    ~ListedApp() {
        list_ = {};
        *ztGetPatchId() = 0;
    }

  private:
    static constexpr uint32_t kIds[] = {7};
    tzc::PatchIds& list_;
};
