import { isProfileId } from '#common/settings/profile-id.ts'

/** Below the home folder of a machine, each profile's server has a folder of its own. */
const serverFolder = /^\.orvane-server(?:-[a-z\d-]+)?-profiles\/([^/]+)$/

export const remoteDirNameForServer = (serverId: string): string => `.orvane-server-profiles/${serverId}`

/** The id in the name of a server's folder; undefined when that belongs to no profile. */
export function serverIdOfFolder(dirName: string): string | undefined {
  const id = serverFolder.exec(dirName)?.[1]
  return isProfileId(id) ? id : undefined
}
