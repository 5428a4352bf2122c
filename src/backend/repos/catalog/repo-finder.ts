import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'

/**
 * Makes what answers the repository of a checkout's path. One write is announced for every worktree at once, so the
 * database is read once per turn of the event loop.
 */
export function createRepoFinder(db: AppDatabase): (path: string) => RepoRecord | undefined {
  let byKey: Map<string, RepoRecord | undefined> | undefined

  function read() {
    setImmediate(() => (byKey = undefined))
    const repos = new Map(db.getRepos().map((repo) => [repo.id, repo]))
    const rows = [...db.listLiveWorktrees(), ...repos.values().map(({ id, path }) => ({ repoId: id, path }))]
    return new Map(rows.flatMap(({ repoId, path }) => (path ? [[locationKey(path), repos.get(repoId)]] : [])))
  }

  function findAmongGone(path: string) {
    const worktree = db.findWorktreeAt(path)
    return worktree && db.getRepos().find(({ id }) => id === worktree.repoId)
  }

  return (path) => (db.isClosed() ? undefined : ((byKey ??= read()).get(locationKey(path)) ?? findAmongGone(path)))
}
