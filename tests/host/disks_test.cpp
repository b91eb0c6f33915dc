#include "host/disks.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <future>

#include "core/constants.h"
#include "host/fstab.h"
#include "platform/files.h"
#include "platform/process.h"
#include "platform/text.h"
#include "storage/datastores.h"
#include "support/panel.h"

namespace zarn::host {
namespace {

using zarn::testing::refusal_of;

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
    auto first = std::async(std::launch::async, [&] { return add_datastore(drives_[0]); });
    const auto second = add_datastore(drives_[1]);
    EXPECT_TRUE(second.ends_with(" added: 64.0 MB of new storage on " + drives_[1] + "."))
        << second;
    first.get();

    const auto stores = storage::configured_datastores();
    ASSERT_EQ(stores.size(), 2u);
    EXPECT_EQ(stores[1].name, "datastore2");
    EXPECT_TRUE(stores[0].online && stores[1].online);
    const std::string drive = stores[0].device.substr(0, stores[0].device.rfind('p'));
    EXPECT_TRUE(read_file(FSTAB).starts_with(TABLE));
    EXPECT_EQ(sh("grep -c ,nofail, /etc/fstab"), "2") << "without it a box waits for its drives";
    EXPECT_EQ(status(drive), "datastore");
    EXPECT_EQ(refusal_of([&] { add_datastore(drive); }), "That drive cannot be added (datastore).");
    replace_file("/storage/datastore1/backup", "the only copy");

    // As when the drive is pulled out: it stays mounted, but the host has no such device any more.
    sh("mkdir /dev/shm/block; cp -a /sys/dev/block/. /dev/shm/block");
    sh("rm /dev/shm/block/$(findmnt -no MAJ:MIN /storage/datastore1)");
    sh("mount --bind /dev/shm/block /sys/dev/block");
    EXPECT_FALSE(storage::configured_datastores()[0].online);
    EXPECT_TRUE(storage::is_away("/storage/datastore1/backup"));
    EXPECT_FALSE(storage::is_away("/storage/datastore2"));
    sh("umount /sys/dev/block");
    EXPECT_TRUE(storage::configured_datastores()[0].online);

    sh("umount /storage/datastore1");
    EXPECT_THROW(replace_file("/storage/datastore1/lost", ""), OsError) << "on the system's disk";
    sh("chattr -i /storage/datastore1 && rmdir /storage/datastore1");
    reconcile_datastores_boot();
    EXPECT_THROW(replace_file("/storage/datastore1/lost", ""), OsError);
    sh("mount " + stores[0].spec + " /storage/datastore1");
    reconcile_datastores_boot();
    replace_file("/storage/datastore1/more", "");

    {
        const Fd used = open_file("/storage/datastore1/backup", 0);
        EXPECT_TRUE(refusal_of([] {
                        remove_datastore("datastore1");
                    }).starts_with("Could not unmount datastore1 (in use?): "));
    }
    EXPECT_EQ(refusal_of([] { remove_datastore("datastore1", "UUID=of-yesterday"); }),
              "datastore1 is another drive by now. Look at it again.");
    sh("useradd -M -d /storage/datastore1/nas -s /bin/false nas; echo nas >>/etc/vsftpd.userlist");
    const std::string tenth = "UUID=10  /storage/datastore10  ext4  nofail  0  0\n";
    replace_file(FSTAB, read_file(FSTAB) + tenth);
    remove_datastore("datastore1");
    EXPECT_FALSE(exists("/storage/datastore1"));
    EXPECT_EQ(storage::configured_datastores().size(), 2u);
    EXPECT_TRUE(read_file(FSTAB).ends_with(tenth));
    EXPECT_EQ(status(drive), "data");
    sh("mkdir -p /mnt/look && mount " + stores[0].spec + " /mnt/look");
    EXPECT_EQ(read_file("/mnt/look/backup"), "the only copy");
    EXPECT_EQ(refusal_of([&] { add_datastore(drive); }), "That drive cannot be added (busy).");
    sh("umount /mnt/look");
    make_folders("/storage/datastore3");
    EXPECT_TRUE(add_datastore(drive).starts_with("datastore4 "))
        << "an account is homed in the first, and somebody's files could lie in the third";
    sh("userdel nas; sed -i /nas/d /etc/vsftpd.userlist");
    EXPECT_EQ(refusal_of([] { remove_datastore("../datastore2"); }), "Invalid datastore name.");

    // What somebody had stored there before the drive came.
    sh("umount /storage/datastore2; chattr -i /storage/datastore2; echo "
       ">/storage/datastore2/below");
    remove_datastore("datastore2");
    EXPECT_TRUE(exists("/storage/datastore2/below"));
}

TEST_F(Disks, ADriveThatTheHostExpectsIsMountedAgainAndNeverErased) {
    add_datastore(drives_[0]);
    replace_file("/storage/datastore1/backup", "the only copy");
    const std::string partition = storage::configured_datastores()[0].device;
    const auto value = [&](const std::string& tag) {
        return sh("blkid -s " + tag + " -o value " + partition);
    };
    sh("umount /storage/datastore1 && chattr -i /storage/datastore1");
    // Programs beside this one have a "datastore1" of their own.
    sh("e2label " + partition + " " + base_name(drives_[0]));
    make_folders("/srv/storage");
    for (const std::string place : {"/storage", "/srv/storage"})
        for (const std::string& name :
             std::vector<std::string>{"UUID=" + value("UUID"), "LABEL=\"" + value("LABEL") + "\"",
                                      "PARTUUID=" + value("PARTUUID"), partition}) {
            SCOPED_TRACE(name);
            replace_file(FSTAB, format("%s%s %s ext4 defaults 0 0\n", TABLE, name, place));
            EXPECT_EQ(status(drives_[0]), "unmounted");
            EXPECT_EQ(refusal_of([&] { add_datastore(drives_[0]); }),
                      "That drive cannot be added (unmounted).");
            mount_returned_disks();
            EXPECT_EQ(read_file(place + "/backup"), "the only copy");
            sh("umount " + place);
        }
    for (const std::string& name : {"UUID=" + value("UUID"), partition}) {
        replace_file(FSTAB, format("%s%s /srv/storage ext4 noauto 0 0\n", TABLE, name));
        EXPECT_EQ(status(drives_[0]), "busy") << "somebody mounts it when he needs it";
    }
    // While a disk is away, somebody else can have put a link in the place of a folder above it.
    make_folders("/storage/nas");
    sh("ln -s /srv /storage/nas/link && chown 1234 /storage/nas");
    replace_file(FSTAB,
                 format("%s%s /storage/nas/link/storage ext4 defaults 0 0\n", TABLE, partition));
    mount_returned_disks();
    EXPECT_FALSE(storage::is_mounted("/srv/storage"));
    sh("rm -r /storage/nas");
    replace_file(FSTAB, format("%s%s /media/usb0 auto noauto 0 0\n", TABLE, partition));
    EXPECT_EQ(status(drives_[0]), "data") << "that is for whatever is plugged in";

    replace_file(FSTAB, TABLE);
    std::string seen;
    for (const Disk& disk : list_block_disks())
        if (disk.path == drives_[0]) seen = disk.id;
    sh("sfdisk -q --delete " + drives_[0]);
    EXPECT_EQ(refusal_of([&] { add_datastore(drives_[0], seen); }),
              drives_[0] + " has changed since. Look at it again.");
}

TEST_F(Disks, AStorageOnItsOwnDiskComesBackWithItsDatastores) {
    make_folders("/storage/datastore1");  // older than that disk
    for (const std::string& drive : drives_) sh("mkfs.ext4 -q " + drive);
    replace_link("/dev/shm/outer", drives_[1]);
    replace_file(FSTAB, TABLE + drives_[0] + " /storage/datastore1 ext4 nofail 0 0\n" +
                            "/dev/shm/outer /storage ext4 nofail 0 0\n");
    const auto are_there = [] {
        return exists("/storage/lost+found") && exists("/storage/datastore1/lost+found");
    };
    EXPECT_EQ(refusal_of(mount_returned_disks), "");
    EXPECT_TRUE(are_there()) << "late at start-up";

    // The outer one is pulled out, and comes back as another device.
    const std::string again = sh("losetup --show -f /dev/shm/drive2");
    replace_link("/dev/shm/outer", again);
    sh("sed -i s:" + drives_[1] + ":" + again + ": /dev/shm/tools/lsblk");
    sh("cp -a /sys/dev/block /dev/shm");
    sh("findmnt -no MAJ:MIN /storage | (cd /dev/shm/block && xargs rm)");
    sh("mount --bind /dev/shm/block /sys/dev/block");
    EXPECT_TRUE(storage::is_away("/storage"));
    EXPECT_EQ(refusal_of(mount_returned_disks), "");
    sh("umount /sys/dev/block; rm -r /dev/shm/block");
    EXPECT_TRUE(are_there());
    sh("umount -R /storage; losetup -d " + again);
}

TEST_F(Disks, NoBackupGoesBelowTheMountPointOfTheStorage) {
    make_folders("/storage/acme");  // as it was before it moved to a disk of its own
    const auto is_open = [] {
        return run({"setpriv", "--reuid=1234", "--clear-groups", "ls", "/storage/acme"}).ok();
    };
    replace_file(FSTAB, std::string(TABLE) + "UUID=0 /storage ext4 nofail 0 0\n");
    guard_storage();
    EXPECT_FALSE(is_open());
    replace_file(FSTAB, TABLE);
    guard_storage();
    EXPECT_TRUE(is_open()) << "it is back on the system's disk";
    sh("rmdir /storage/acme");
}

TEST(DisksPage, IsNothingForTenants) {
    testing::Panel panel({{"web_users", {{"alice", testing::Panel::user("alice", "tenant")}}}});
    testing::Client alice = panel.signed_in("alice");
    EXPECT_EQ(alice.get("/disks").status, 403);
    for (const char* change : {"rescan", "add", "remove"})
        EXPECT_EQ(alice.post(std::string("/disks/") + change).status, 403) << change;
}

TEST_F(Disks, APartOfWhatIsMissingIsNeverErased) {
    make_folders("/dev/shm/answers");
    replace_file("/dev/shm/answers/lsblk", R"(#!/bin/sh
echo '{"blockdevices": [{"name": "sdx", "path": "/dev/sdx", "type": "disk", "children": [
    {"path": "/dev/sdx1", "fstype": "linux_raid_member", "uuid": "of-the-raid"}]}]}')",
                 0755);
    setenv("PATH", (std::string("/dev/shm/answers:") + getenv("PATH")).c_str(), 1);
    replace_file(FSTAB,
                 std::string(TABLE) + "/dev/sr0 /media/cdrom0 udf,iso9660 user,noauto 0 0\n");
    EXPECT_EQ(status("/dev/sdx"), "data");
    replace_file(FSTAB, std::string(TABLE) + "UUID=of-the-files /srv/storage ext4 defaults 0 0\n");
    EXPECT_EQ(status("/dev/sdx"), "part");
}

TEST_F(Disks, WhatSpansSeveralDrivesIsProtectedOnAllOfThem) {
    make_folders("/dev/shm/answers");
    replace_file("/dev/shm/answers/lsblk", R"(#!/bin/sh
echo '{"blockdevices": [
    {"path": "/dev/sda", "type": "disk", "fstype": "btrfs", "uuid": "pair"},
    {"path": "/dev/sdb", "type": "disk", "children": [
        {"path": "/dev/sdb1", "fstype": "btrfs", "uuid": "pair"}]},
    {"path": "/dev/sdc", "type": "disk", "children": [
        {"path": "/dev/sdc1", "fstype": "LVM2_member", "uuid": "c", "children": [
            {"path": "/dev/mapper/group-root", "fstype": "ext4", "mountpoint": "/"}]}]},
    {"path": "/dev/sdd", "type": "disk", "fstype": "LVM2_member", "uuid": "d"},
    {"path": "/dev/sde", "type": "disk", "fstype": "btrfs", "uuid": "alone"},
    {"path": "/dev/sdf", "type": "disk", "fstype": "LVM2_member", "uuid": "f"}]}')",
                 0755);
    replace_file("/dev/shm/answers/findfs", "#!/bin/sh\necho /dev/sda\n", 0755);
    replace_file("/dev/shm/answers/pvs",
                 "#!/bin/sh\necho '  /dev/sdc1 group\n  /dev/sdd group\n  /dev/sdf '\n", 0755);
    setenv("PATH", (std::string("/dev/shm/answers:") + getenv("PATH")).c_str(), 1);
    replace_file(FSTAB, std::string(TABLE) + "UUID=pair /srv/storage btrfs defaults 0 0\n");
    std::string seen;
    for (const Disk& disk : list_block_disks()) seen += disk.status + " " + disk.place + "; ";
    EXPECT_EQ(seen,
              "unmounted /srv/storage; unmounted /srv/storage; system ; system ; data ; data ; ");
}

TEST_F(Disks, WhoeverMayEraseADriveReadsWhatIsOnIt) {
    make_folders("/dev/shm/answers");
    replace_file("/dev/shm/answers/lsblk", R"(#!/bin/sh
echo '{"blockdevices": [
    {"name": "sdx", "path": "/dev/sdx", "type": "disk", "children": [
        {"path": "/dev/sdx1", "fstype": "swap"}, {"path": "/dev/sdx2", "fstype": "LVM2_member"}]},
    {"name": "sdy", "path": "/dev/sdy", "type": "disk", "children": [
        {"path": "/dev/sdy1", "fstype": "ext4", "label": "datastore1", "uuid": "of-another-box"}]},
    {"name": "sdz", "path": "/dev/sdz", "type": "disk", "fstype": "ext4", "uuid": "of-another-box"},
    {"name": "sdk", "path": "/dev/sdk", "type": "disk"}]}')",
                 0755);
    setenv("PATH", (std::string("/dev/shm/answers:") + getenv("PATH")).c_str(), 1);
    const auto seen = [] {
        std::string text;
        for (const Disk& disk : list_block_disks())
            text +=
                format("%s: %s; %s; %s\n", disk.status, disk.content, disk.twin, disk.former_entry);
        return text;
    };
    const std::string entry = "UUID=of-another-box  /storage/datastore1  ext4  ";
    EXPECT_EQ(seen(), "data: swap, LVM2_member; ; \ndata: ext4 datastore1; /dev/sdz; " + entry +
                          DS_MOUNT_OPTS + "  0  0\ndata: ext4; /dev/sdy; \navailable: ; ; \n");
    replace_file(FSTAB, "UUID=1 /storage/datastore1 ext4 nofail 0 0\n");
    EXPECT_EQ(seen().find(entry), std::string::npos) << "there is another one by now";
}

TEST_F(Disks, TheStorageCanBeALink) {
    sh("rmdir /storage; mkdir -p /mnt/big/storage; ln -s /mnt/big/storage /storage");
    STORAGE_ROOT = real_path("/storage");
    add_datastore(drives_[0]);
    replace_file("/storage/datastore1/backup", "");
    sh("umount /storage/datastore1; chattr -i /storage/datastore1; rmdir /storage/datastore1");
    sh("rmdir /mnt/big/storage");  // its disk is away
    EXPECT_EQ(storage::missing_disks().back(), STORAGE_ROOT);
    reconcile_datastores_boot();
    EXPECT_THROW(add_datastore(drives_[1]), ValueError);
    EXPECT_FALSE(exists("/mnt/big/storage")) << "that would pass for the storage";
    sh("rm /storage; mkdir /storage");
}

TEST_F(Disks, NothingStaysHalfDoneWhenTheTableCantBeUsed) {
    sh("chattr +i /etc/fstab");
    EXPECT_TRUE(refusal_of([&] { add_datastore(drives_[0]); }).starts_with("Unexpected error: "));
    sh("chattr -i /etc/fstab");
    EXPECT_EQ(status(drives_[0]), "data") << "formatted, but mounted nowhere";
    EXPECT_FALSE(exists("/storage/datastore1"));
    EXPECT_EQ(read_file(FSTAB), TABLE);

    sh("rm /etc/fstab && mkdir /etc/fstab");
    EXPECT_THROW(add_datastore(drives_[1]), ValueError);
    EXPECT_EQ(status(drives_[1]), "available") << "not even touched";
    EXPECT_THROW(remove_datastore("datastore1"), ValueError);
}

TEST_F(Disks, WhatIsStoredWhileADatastoreIsDetachedNeverLandsOnTheSystemsDisk) {
    add_datastore(drives_[0]);
    make_folders("/dev/shm/slow");
    replace_file("/dev/shm/slow/chattr", "#!/bin/sh\n/usr/bin/chattr \"$@\"; sleep 0.3\n", 0755);
    setenv("PATH", (std::string("/dev/shm/slow:") + getenv("PATH")).c_str(), 1);
    auto detached = std::async(std::launch::async, [] { return remove_datastore("datastore1"); });
    while (detached.wait_for(std::chrono::milliseconds(20)) != std::future_status::ready)
        ::mkdir("/storage/datastore1/late", 0755);
    EXPECT_FALSE(exists("/storage/datastore1")) << detached.get();
}

TEST_F(Disks, ADriveThatHangsKeepsNobodyFromDetachingIt) {
    make_folders("/dev/shm/hanging");
    setenv("PATH", (std::string("/dev/shm/hanging:") + getenv("PATH")).c_str(), 1);
    replace_file(FSTAB, std::string(TABLE) + "UUID=1 /storage/datastore1 ext4 nofail 0 0\n");
    for (const std::string tool : {"lsblk", "findfs"}) {
        replace_file("/dev/shm/hanging/" + tool, "#!/bin/sh\nsleep 60\n", 0755);
        EXPECT_TRUE(list_block_disks().empty()) << tool;
        sh("rm /dev/shm/hanging/" + tool);
    }
    remove_datastore("datastore1");

    add_datastore(drives_[0]);
    replace_file("/dev/shm/hanging/findmnt", "#!/bin/sh\nexit 1\n", 0755);
    remove_datastore("datastore1");
    EXPECT_EQ(status(drives_[0]), "data") << "it said that the drive can be pulled out";
}

}  // namespace
}  // namespace zarn::host
