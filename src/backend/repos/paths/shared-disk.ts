import { statfsSync } from 'node:fs'

/** As Linux numbers them: NFS, SMB in three versions, 9P, FUSE, Ceph and AFS in two. */
const sharedFileSystems = new Set([
  0x6969, 0x517b, 0xff534d42, 0xfe534d42, 0x01021997, 0x65735546, 0x00c36400, 0x5346414f, 0x6b414653,
])

/** Whether others may change a folder without the system telling of it: another machine, or Windows around WSL. */
export function isOnSharedDisk(folder: string): boolean {
  if (process.platform === 'linux') return sharedFileSystems.has(statfsSync(folder).type)
  // Disks of one's own may lie there, too.
  if (process.platform === 'darwin') return folder.startsWith('/Volumes/')
  return /^[\\/]{2}/.test(folder)
}
