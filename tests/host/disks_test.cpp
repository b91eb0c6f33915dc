#include "host/disks.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <future>

#include "core/constants.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/text.h"
#include "storage/datastores.h"
#include "support/panel.h"

namespace zarn::host {
namespace {

std::string sh(const std::string& script) {
    const auto result = run({"bash", "-ec", script});
    if (!result.ok()) throw std::runtime_error(script + "\n" + result.err);
    return trim(result.out);
}

// With two drives, on a host whose storage lies where the appliance has it: see support/appliance.
class Disks : public ::testing::Test {
  protected:
    void SetUp() override {
        drives_ = split_words(sh("tests/support/appliance"));
        ASSERT_EQ(drives_.size(), 2u);
        ASSERT_EQ(chroot("/dev/shm/appliance/root"), 0);
        ASSERT_EQ(chdir("/"), 0);
        STORAGE_ROOT = "/storage";
        setenv("PATH", "/dev/shm/tools:/usr/sbin:/usr/bin", 1);
        replace_file(FSTAB, TABLE);
    }
    void TearDown() override {
        run({"sh", "-c",
             "umount /storage/datastore*; chattr -i /storage/datastore* /etc/fstab; "
             "rm -rf /storage/datastore* /etc/fstab /dev/shm/drive*"});
        for (const std::string& drive : drives_) sh("losetup -d " + drive);
        setenv("PATH", path_.c_str(), 1);
        ASSERT_TRUE(fchdir(root_.get()) == 0 && chroot(".") == 0 && fchdir(here_.get()) == 0);
    }
    static std::string status(const std::string& drive) {
        for (const Disk& disk : list_block_disks())
            if (disk.path == drive) return disk.status;
        return "";
    }
    static constexpr const char* TABLE = "/dev/vda1 / ext4 defaults 0 1\r\n# caf\xe9\n";
    const Fd root_ = open_file("/", O_RDONLY), here_ = open_file(".", O_RDONLY);
    const std::string path_ = getenv("PATH");
    std::vector<std::string> drives_;
};

TEST_F(Disks, NewDrivesBecomeDatastoresAndGoAgain) {
    EXPECT_EQ(status(drives_[0]), "available");
    auto first = std::async(std::launch::async, add_datastore, drives_[0]);
    const auto second = add_datastore(drives_[1]);
    EXPECT_TRUE(first.get().first && second.first) << second.second;
    EXPECT_TRUE(second.second.ends_with(" added: 64.0 MB of new storage on " + drives_[1] + "."));

    const auto stores = storage::configured_datastores();
    ASSERT_EQ(stores.size(), 2u);
    EXPECT_EQ(stores[1].name, "datastore2");
    EXPECT_TRUE(stores[0].online && stores[1].online);
    const std::string drive = stores[0].device.substr(0, stores[0].device.rfind('p'));
    EXPECT_TRUE(read_file(FSTAB).starts_with(TABLE));
    EXPECT_EQ(status(drive), "datastore");
    EXPECT_EQ(add_datastore(drive).second, "That drive cannot be added (datastore).");
    replace_file("/storage/datastore1/backup", "the only copy");

    // As when the drive is pulled out.
    sh("umount /storage/datastore1");
    reconcile_datastores_boot();
    EXPECT_THROW(replace_file("/storage/datastore1/lost", ""), OsError);
    sh("mount " + stores[0].spec + " /storage/datastore1");
    reconcile_datastores_boot();
    replace_file("/storage/datastore1/more", "");

    {
        const Fd used = open_file("/storage/datastore1/backup", 0);
        EXPECT_TRUE(remove_datastore("datastore1")
                        .second.starts_with("Could not unmount datastore1 (in use?): "));
    }
    EXPECT_TRUE(remove_datastore("datastore1").first);
    EXPECT_FALSE(exists("/storage/datastore1"));
    EXPECT_EQ(storage::configured_datastores().size(), 1u);
    EXPECT_EQ(status(drive), "data");
    sh("mkdir -p /mnt/look && mount " + stores[0].spec + " /mnt/look");
    EXPECT_EQ(read_file("/mnt/look/backup"), "the only copy");
    EXPECT_EQ(add_datastore(drive).second, "That drive cannot be added (busy).");
    sh("umount /mnt/look");
    EXPECT_EQ(remove_datastore("../datastore2").second, "Invalid datastore name.");
}

TEST_F(Disks, NothingStaysHalfDoneWhenTheTableCantBeUsed) {
    sh("chattr +i /etc/fstab");
    EXPECT_TRUE(add_datastore(drives_[0]).second.starts_with("Unexpected error: "));
    sh("chattr -i /etc/fstab");
    EXPECT_EQ(status(drives_[0]), "data") << "formatted, but mounted nowhere";
    EXPECT_FALSE(exists("/storage/datastore1"));
    EXPECT_EQ(read_file(FSTAB), TABLE);

    sh("rm /etc/fstab && mkdir /etc/fstab");
    EXPECT_FALSE(add_datastore(drives_[1]).first);
    EXPECT_EQ(status(drives_[1]), "available") << "not even touched";
    EXPECT_FALSE(remove_datastore("datastore1").first);
}

TEST_F(Disks, ADriveThatHangsKeepsNobodyFromDetachingIt) {
    make_folders("/dev/shm/hanging");
    replace_file("/dev/shm/hanging/lsblk", "#!/bin/sh\nsleep 60\n", 0755);
    setenv("PATH", (std::string("/dev/shm/hanging:") + getenv("PATH")).c_str(), 1);
    EXPECT_TRUE(list_block_disks().empty());
}

}  // namespace
}  // namespace zarn::host
