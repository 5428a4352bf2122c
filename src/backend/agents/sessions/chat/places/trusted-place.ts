import { repoUntrusted } from '#backend/repos/errors/git-command-error.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

interface Places {
  db: Pick<AppDatabase, 'getFsResource' | 'getRepos'>
}

function findUntrusted({ db }: Places, repoId = '') {
  const repo = db.getRepos().find(({ id }) => id === repoId)
  const place = repo ?? db.getFsResource(repoId)
  return place && !place.trusted
    ? ({ path: place.path, kind: repo ? 'repo' : 'folder', id: place.id } as const)
    : undefined
}

export const isInTrustedPlace = (places: Places, { repoId }: { repoId?: string }): boolean =>
  findUntrusted(places, repoId) === undefined

/** An agent runs what the settings of its place tell it to, as git does. The person may take their trust back at any time. */
export function assertTrusted(places: Places, { repoId }: { repoId?: string }): void {
  const untrusted = findUntrusted(places, repoId)
  if (!untrusted) return
  const { path, kind, id } = untrusted
  throw repoUntrusted({ path, locations: [{ kind, id }] })
}
