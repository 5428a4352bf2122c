import { isFolder } from '#backend/foundation/files/is-folder.ts'
import type { RepoUntrustedData } from '#common/git/error-codes.ts'
import { repoUntrusted } from '#backend/repos/errors/git-command-error.ts'
import type { PlaceTrust } from '#backend/repos/provenance/provenance.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

interface Places {
  db: Pick<AppDatabase, 'getFsResource' | 'getRepos'>
}

function findUntrusted({ db }: Places, repoId = ''): RepoUntrustedData | undefined {
  // Orvane's own folders, in which agents work without a repository.
  if (repoId === '') return undefined
  const repo = db.getRepos().find(({ id }) => id === repoId)
  const place = repo ?? db.getFsResource(repoId)
  // It may have left the catalogue, and the trust in it with it.
  if (!place) return { locations: [] }
  const { path, trusted, id } = place
  return trusted ? undefined : { path, locations: [{ kind: repo ? 'repo' : 'folder', id }] }
}

/** Whether its repository or folder is trusted. Whose code lies there is asked when an agent is to start. */
export const isInTrustedPlace = (places: Places, { repoId }: { repoId?: string }): boolean =>
  findUntrusted(places, repoId) === undefined

/** An agent runs what the settings of its place tell it to, as git does. The person may take their trust back at any time. */
export function assertTrusted(places: Places, { repoId }: { repoId?: string }): void {
  const untrusted = findUntrusted(places, repoId)
  if (untrusted) throw repoUntrusted(untrusted)
}

interface StartingPlace {
  repoId?: string
  taskId?: string | null
  worktreePath?: string
}

/** Before an agent starts: it reads the settings of all the places that it is given, and must find their files whole. */
export async function openPlacesForAgent(
  room: Places & {
    places: { additionalDirectories(taskId: string, worktreePath: string): string[] }
    placeTrust: Pick<PlaceTrust, 'assertMayRun'>
    finishCheckout: (path: string) => Promise<void>
  },
  place: StartingPlace,
): Promise<void> {
  const { taskId, worktreePath = '' } = place
  assertTrusted(room, place)
  const further = taskId ? room.places.additionalDirectories(taskId, worktreePath) : []
  // Of a folder that is gone, the start itself says so, and how to get it back.
  const folders = [worktreePath, ...further].filter(isFolder)
  await room.placeTrust.assertMayRun(folders)
  await Promise.all(folders.map((folder) => room.finishCheckout(folder)))
}
