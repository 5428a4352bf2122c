import type { DeepLinkIntent } from '#common/links/deep-link.ts'
import { parseDeepLink } from '#common/links/parse-deep-link.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { databaseOf, readProfileDatabase } from '../profiles/profile-data.ts'
import { profileDataFolder } from '../profiles/profile-folders.ts'
import type { Profiles } from '../profiles/profiles.ts'
import { readProfilesState } from '../profiles/state/profiles-state.ts'

interface Entity {
  id: string
  find: string
}

/** What a link names by its id, which is the same in no other profile. */
function entityOf(intent: DeepLinkIntent | undefined): Entity | undefined {
  switch (intent?.target) {
    case 'task-open':
    case 'session-new':
      return intent.taskId ? { id: intent.taskId, find: 'SELECT 1 FROM tasks WHERE id = ?' } : undefined
    case 'session-open':
      return intent.sessionId
        ? { id: intent.sessionId, find: 'SELECT 1 FROM session_metadata WHERE id = ?' }
        : undefined
    case 'note-open':
      return { id: intent.noteId, find: 'SELECT 1 FROM task_files WHERE id = ?' }
    default:
      return undefined
  }
}

/** Another profile of this computer that has what the link names; undefined when this one has it, or none. */
export function findLinkOwner(
  { root, current }: Pick<Profiles, 'root' | 'current'>,
  address: string,
  logger: ScopedLogger,
): { profileId: string | null } | undefined {
  const entity = entityOf(parseDeepLink(address)?.intent)
  if (!entity) return undefined
  const holds = (profileId: string | null) => {
    try {
      return readProfileDatabase(
        databaseOf(profileDataFolder(root, profileId)),
        (db) => db.prepare(entity.find).get(entity.id) !== undefined,
      )
    } catch (err) {
      // It was never opened, or is that of another version.
      logger.debug('a profile could not be asked for what a link names', { profileId, err })
      return false
    }
  }
  if (holds(current)) return undefined
  const others = [null, ...readProfilesState(root).profiles.map(({ id }) => id)].filter((id) => id !== current)
  const profileId = others.find(holds)
  return profileId === undefined ? undefined : { profileId }
}
