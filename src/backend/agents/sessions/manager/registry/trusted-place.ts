import { repoUntrusted } from '#backend/repos/errors/git-command-error.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'

/** An agent runs what the settings of its place tell it to, as git does. The person may take their trust back at any time. */
export function assertTrusted(
  { db }: { db: Pick<AppDatabase, 'getFsResource' | 'getRepos'> },
  { repoId = '' }: { repoId?: string },
): void {
  const repo = db.getRepos().find(({ id }) => id === repoId)
  const place = repo ?? db.getFsResource(repoId)
  if (!place || place.trusted) return
  throw repoUntrusted({ path: place.path, locations: [{ kind: repo ? 'repo' : 'folder', id: place.id }] })
}
