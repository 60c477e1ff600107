/*
 * Finds out what is mounted where and which mount a path belongs to. The text of the mount table
 * goes through ParseMounts into records, and KindOfMount sorts each record into a kind of drive
 * for GetRoots. The volume queries go the other way: MountOf asks the kernel for the mount id of a
 * path and looks that id up in the table. The table is read anew for each query, so a result
 * describes that moment and nothing is shared between calls.
 */
#include "Primitives/File/linux/Mounts.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <locale>
#include <set>
#include <sstream>

#include "Primitives/Common/TextEncoding.h"
#include "Primitives/File/Directory.h"
#include "Primitives/File/FileHelpersOS.h"
#include "Primitives/File/VolumeName.h"

using NmError::CmError;
using NmError::CmSystemError;

namespace NmFile {
namespace {

// Spaces, tabs, line feeds and backslashes are written as a backslash and three octal digits.
std::string Unescape(const std::string& text) {
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        // At least three characters must follow the backslash, otherwise it is copied as it
        // stands. For "\040" the sum is 0 * 64 + 4 * 8 + 0 = 32, which is a space.
        if (text[i] == '\\' && text.size() - i > 3) {
            result += static_cast<char>((text[i + 1] - '0') * 64 + (text[i + 2] - '0') * 8 + (text[i + 3] - '0'));
            i += 3;
        } else {
            result += text[i];
        }
    }
    return result;
}

std::vector<SmMount> ReadMounts() {
    // If the file cannot be opened, the text is empty and so is the list. Callers then use their
    // fallbacks.
    std::ifstream file("/proc/self/mountinfo");
    return ParseMounts(std::string(std::istreambuf_iterator<char>(file), {}));
}

bool IsRemovable(const std::string& device) {
    // A partition has no such file, but the folder above it is that of its disk.
    for (const char* place : {"/removable", "/../removable"}) {
        char answer = '0';
        // The first file that yields a character decides. A device without either file, such as
        // that of a virtual file system, counts as not removable.
        if (std::ifstream("/sys/dev/block/" + device + place) >> answer) return answer == '1';
    }
    return false;
}

SmMount MountOf(const std::string& path, const char* failure = "Unable to retrieve the full length of the path") {
    struct statx info;
    // Without flags, statx follows links, so a link yields the mount of its target.
    if (::statx(AT_FDCWD, SystemPath(path).c_str(), 0, STATX_BASIC_STATS | STATX_MNT_ID, &info) != 0)
        NM_THROW(CmSystemError, failure);
    for (const SmMount& each : ReadMounts())
        if ((info.stx_mask & STATX_MNT_ID) != 0 && each.id == info.stx_mnt_id) return each;
    // An older kernel does not report the mount, but it does report the device.
    SmMount mount;
    // Major 8 and minor 1 give "8:1", the same form as in the mount table. This part also runs if
    // the id is not in the table. The type and source stay empty.
    mount.device = std::to_string(info.stx_dev_major) + ":" + std::to_string(info.stx_dev_minor);
    mount.point = "/";
    return mount;
}

}  // namespace

std::vector<SmMount> ParseMounts(const std::string& text) {
    // 36 35 98:0 /folder /mount/point rw,noatime shared:1 - ext4 /dev/root rw
    std::vector<SmMount> mounts;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        std::istringstream fields(line);
        fields.imbue(std::locale::classic());  // The host's locale might take the blanks for part of a number.
        SmMount mount;
        std::string skipped;
        // The sample line gives id 36, device "98:0" and point "/mount/point". The parent's id and
        // the folder inside the file system are skipped.
        fields >> mount.id >> skipped >> mount.device >> skipped >> mount.point;
        // The number of optional fields such as "shared:1" varies, so the type can be located only
        // by the lone "-" before it.
        while (fields >> skipped && skipped != "-") {
        }
        // A line without the separator, or with nothing after it, is left out of the result.
        if (!(fields >> mount.type)) continue;
        fields >> mount.source;
        // Decode only after splitting. A decoded space would otherwise cut the field in two.
        mount.point = Unescape(mount.point);
        mount.source = Unescape(mount.source);
        mounts.push_back(mount);
    }
    return mounts;
}

std::uint32_t KindOfMount(const SmMount& mount) {
    const auto isOneOf = [&](std::initializer_list<const char*> types) {
        return std::find(types.begin(), types.end(), mount.type) != types.end();
    };
    // The root comes first, so it counts as fixed even if it is a network or memory file system.
    if (mount.point == "/") return SmMountKind::Fixed;
    if (isOneOf({"nfs", "nfs4", "cifs", "smb3", "smbfs", "ceph", "9p", "afs", "glusterfs", "fuse.glusterfs",
                 "fuse.sshfs", "fuse.s3fs"}))
        return SmMountKind::Remote;
    if (isOneOf({"tmpfs", "ramfs"})) return SmMountKind::Memory;
    if (isOneOf({"iso9660", "udf"})) return SmMountKind::CdRom;
    if (mount.type == "squashfs") return SmMountKind::None;  // A mounted software package.
    // Some of these types name a pool or a tag instead of a device as their source, so the source
    // alone would not show that they hold files on a disk.
    const bool onDisk = mount.source.starts_with("/dev/") || isOneOf({"overlay", "btrfs", "zfs", "virtiofs"});
    return onDisk ? SmMountKind::Fixed : SmMountKind::None;
}

std::list<CmDirectory> CmDirectory::GetRoots(std::uint32_t kinds) {
    // The set sorts the points and drops duplicates, which occur when several file systems are
    // mounted over the same folder.
    std::set<std::string> points;
    for (const SmMount& mount : ReadMounts()) {
        std::uint32_t kind = KindOfMount(mount);
        if (kind == SmMountKind::Fixed && mount.point != "/" && IsRemovable(mount.device))
            kind = SmMountKind::Removable;
        // Do not access remote mounts, since that blocks if the server is down. Only local mounts can be single files.
        if ((kind & kinds) != 0 &&
            (kind == SmMountKind::Remote || GetStateOfDirectory(mount.point) == SmDirectoryState::Directory))
            points.insert(mount.point);
    }
    // The root is listed even if the table could not be read or its entry did not pass the tests
    // above.
    if ((kinds & SmMountKind::Fixed) != 0) points.insert("/");
    return std::list<CmDirectory>(points.begin(), points.end());
}

std::wstring CmDirectory::GetVolumeName(const std::string& path) {
    try {
        // The volume name is the device number, such as "8:1", and not a label.
        return NmCommon::Utf8ToWide(MountOf(path).device);
    } catch (const CmError& cause) {
        NM_THROW(CmFileError, "Error getting volume name of directory '" + path + "'!", CmFileError::GetVolumeName,
                 cause);
    }
}

std::wstring VolNameFind::GetVolumeName(const std::wstring& path) {
    // Unlike in CmDirectory::GetVolumeName, an error from MountOf reaches the caller unwrapped.
    return NmCommon::Utf8ToWide(MountOf(NmCommon::WideToUtf8(path)).device);
}

std::wstring VolNameFind::WrapGetVolumePathName(const std::wstring& path) {
    return NmCommon::Utf8ToWide(MountOf(NmCommon::WideToUtf8(path)).point);
}

std::wstring VolNameFind::WrapQueryDosDevice(const std::wstring& mountPoint) {
    const std::string path = NmCommon::WideToUtf8(mountPoint);
    return NmCommon::Utf8ToWide(MountOf(path, "Unable to retrieve information about MS-DOS device").source);
}

// Reports a failed path query as a result code instead of throwing. The volume name is set only if
// the result is 0.
std::uint32_t VolNameFind::WrapGetVolumeNameForVolumeMountPoint(const std::wstring& mountPoint,
                                                                std::wstring& volumeName) {
    constexpr std::uint32_t pathNotFound = 3, noMountPoint = 4390;
    const std::string path = NmCommon::WideToUtf8(mountPoint);
    try {
        const SmMount mount = MountOf(path);
        std::error_code ignored;
        // The path must be the mount point itself. A folder below it lies on the same mount but
        // gives noMountPoint, and so does a comparison that fails.
        if (!std::filesystem::equivalent(mount.point, SystemPath(path), ignored)) return noMountPoint;
        volumeName = NmCommon::Utf8ToWide(mount.device);
        return 0;
    } catch (const CmSystemError&) {
        return pathNotFound;
    }
}

}  // namespace NmFile
