/*
 * Maps the path of a checkout to worktree ids and to the tasks bound to them. Stored worktrees are
 * tried first, then repositories, whose main worktree git has to find. Both lookups compare paths
 * as written before they compare resolved ones, and two caches keep resolved paths and main
 * worktrees between calls.
 */
import { realPathSoFar } from '#backend/foundation/files/real-path-so-far.ts'
import type { GitService } from '#backend/repos/service/git-service.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { locationKey } from '#backend/storage/tables/location-keys.ts'

export interface CheckoutBinding {
  worktreeIds: string[]
  taskIds: string[]
}

const maxCached = 8192

function remember<Value>(cache: Map<string, Value>, key: string, value: Value): Value {
  // A full cache is emptied as a whole: after 8192 entries, the next one starts it anew.
  if (cache.size >= maxCached) cache.clear()
  cache.set(key, value)
  return value
}

/** Finds the worktrees that belong to the path of a checkout, and the tasks that work there. */
export function createCheckoutBindingResolver(
  db: AppDatabase,
  git: Pick<GitService, 'worktreeDiscover'>,
  canonicalize: (path: string) => string = realPathSoFar,
): (checkoutPath: string) => Promise<CheckoutBinding> {
  const canonicalPaths = new Map<string, string>()
  const mainWorktrees = new Map<string, string>()
  const canonicalKey = (path: string) =>
    canonicalPaths.get(path) ?? remember(canonicalPaths, path, locationKey(canonicalize(path)))

  async function findMainWorktree({ id, path }: { id: string; path: string }): Promise<string[]> {
    const key = `${id}\0${locationKey(path)}`
    const main = mainWorktrees.get(key) ?? (await git.worktreeDiscover(path, id)).find((one) => one.isMainWorktree)?.id
    // A repository without a main worktree gives an empty list and isn't remembered, so git is
    // asked again next time.
    return main ? [remember(mainWorktrees, key, main)] : []
  }

  return async (checkoutPath) => {
    const [asked, askedCanonical] = [locationKey(checkoutPath), locationKey(canonicalize(checkoutPath))]
    function matching<Place extends { path: string | null }>(places: Place[]): Place[] {
      const plain = places.filter(({ path }) => path && locationKey(path) === asked)
      // The stored paths are resolved only when none matches as written, which spares that work in
      // the plain case.
      return plain.length > 0 ? plain : places.filter(({ path }) => path && canonicalKey(path) === askedCanonical)
    }
    const stored = matching(db.listLiveWorktrees()).map(({ id }) => id)
    const [repo] = stored.length > 0 ? [] : matching(db.getRepos())
    const worktreeIds = repo ? await findMainWorktree(repo) : stored
    return { worktreeIds, taskIds: [...new Set(worktreeIds.flatMap((id) => db.boundTaskIds(id)))] }
  }
}
