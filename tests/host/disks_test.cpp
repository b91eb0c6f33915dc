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

// Two loop devices that lsblk shows as drives, and a root folder of our own, so that the storage
// can lie where the appliance has it. All tools but lsblk, udevadm and systemctl are the real ones.
class Disks : public ::testing::Test {
  protected:
    static void SetUpTestSuite() {
        const std::string root = "/dev/shm/appliance";
        sh("mkdir -p " + root + "/{upper,work,root} && cd " + root +
           "\nmount -t overlay -o lowerdir=/,upperdir=upper,workdir=work appliance root"
           "\nfor at in dev proc sys run etc tmp; do mount --rbind /$at root/$at; done"
           "\nmkdir root/storage");
        outside_ = open_file("/", O_RDONLY | O_DIRECTORY);
        path_ = getenv("PATH");
        ASSERT_EQ(chroot((root + "/root").c_str()), 0);
        ASSERT_EQ(chdir("/"), 0);
        STORAGE_ROOT = "/storage";
    }
    static void TearDownTestSuite() {
        ASSERT_TRUE(fchdir(outside_.get()) == 0 && chroot(".") == 0);
        setenv("PATH", path_.c_str(), 1);
    }
    void SetUp() override {
        mkdir("/dev/shm/tools", 0755);
        setenv("PATH", "/dev/shm/tools:/usr/sbin:/usr/bin", 1);
        for (const char* name : {"udevadm", "systemctl"})
            replace_link(std::string("/dev/shm/tools/") + name, "/usr/bin/true");
        for (int i = 0; i < 2; i++) {
            const std::string file = format("/dev/shm/drive%d", i);
            sh("truncate -s 64M " + file);
            drives_.push_back(sh("losetup --show -fP " + file));
        }
        replace_file("/dev/shm/tools/lsblk",
                     "#!/bin/sh\ncase $* in *NAME*) /usr/bin/lsblk \"$@\" " + join(drives_, " ") +
                         " | sed 's/\"type\": *\"loop\"/\"type\":\"disk\"/; s/\"name\": *\"loop/"
                         "\"name\":\"vd/';;\n*) exec /usr/bin/lsblk \"$@\";; esac\n",
                     0755);
        replace_file(FSTAB, TABLE);
    }
    void TearDown() override {
        run({"sh", "-c",
             "umount /storage/datastore*; chattr -i /storage/datastore* /etc/fstab; "
             "rm -rf /storage/datastore* /etc/fstab /dev/shm/drive*"});
        for (const std::string& drive : drives_) sh("losetup -d " + drive);
    }
    static std::string status(const std::string& drive) {
        for (const Disk& disk : list_block_disks())
            if (disk.path == drive) return disk.status;
        return "";
    }
    static constexpr const char* TABLE = "/dev/vda1 / ext4 defaults 0 1\r\n# caf\xe9\n";
    std::vector<std::string> drives_;
    inline static Fd outside_;
    inline static std::string path_;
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

}  // namespace
}  // namespace zarn::host
