import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { parseJson, recordOf } from '#common/json/read.ts'
import type { ProfileRecord } from '#contract/desktop-channels/profiles.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

type Owner = Pick<ProfileRecord, 'id' | 'folderName'>

const claimFileName = '.orvane-profile.json'
const folderPrefix = 'orvane-'
const sharedFolder = (home: string) => join(home, '.orvane', 'profiles')

/** Whose mark a folder has. `free`: nobody's, or the folder isn't there. */
function readClaim(path: string, profileId: string): 'ours' | 'foreign' | 'free' {
  try {
    const claim = recordOf(parseJson(readFileSync(join(path, claimFileName), 'utf8')))
    return claim?.profileId === profileId ? 'ours' : 'foreign'
  } catch {
    return 'free'
  }
}

/** The folder in which a profile's tasks get theirs. Null is the default profile, whose folder needs no claim. */
export function claimProfileTaskFolder(
  base: string,
  profile: Owner | null,
  logger: Pick<ScopedLogger, 'warn'>,
): string {
  if (!profile) return join(base, 'orvane')
  const path = join(base, folderPrefix + profile.folderName)
  if (readClaim(path, profile.id) !== 'free') return path
  try {
    mkdirSync(path, { recursive: true })
    writeFileSync(join(path, claimFileName), `${JSON.stringify({ profileId: profile.id })}\n`, { flag: 'wx' })
  } catch (err) {
    logger.warn("unable to claim the profile's task folder; using it unclaimed", { profileId: profile.id, path, err })
  }
  return path
}

/** Whether a path lies in the folder of any profile. */
export const isInTaskFolder = (base: string, path: string): boolean => relative(base, path).startsWith(folderPrefix)

/** Names under which a person or another installation has something already. */
export function listTakenFolderNames(home: string): string[] {
  const namesIn = (folder: string) => {
    try {
      return readdirSync(folder)
    } catch {
      return []
    }
  }
  const inHome = namesIn(home).filter((name) => name.startsWith(folderPrefix))
  return [...inHome.map((name) => name.slice(folderPrefix.length)), ...namesIn(sharedFolder(home))]
}

/** The folders of a profile in the home folder, and none that another one, or nobody, has marked. */
export function listProfileFolders(home: string, { id, folderName }: Owner): string[] {
  const own = join(home, folderPrefix + folderName)
  const shared = join(sharedFolder(home), folderName)
  return [
    ...(readClaim(own, id) === 'ours' ? [own] : []),
    ...(existsSync(shared) && readClaim(shared, id) !== 'foreign' ? [shared] : []),
  ]
}
