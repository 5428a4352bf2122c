import type { AppDatabase } from '#backend/storage/app-database.ts'
import { holdsLocation, locationKey } from '#backend/storage/tables/location-keys.ts'
import { checkoutKey, type LingeringHolds } from './lingering-holds.ts'
import type { WatchWish } from './watched-checkout.ts'

const listLiveWorktrees = (db: AppDatabase) =>
  db.listLiveWorktrees().flatMap(({ id, repoId, path }) => (path ? [{ id, repoId, path }] : []))

/** Makes what answers the innermost checkout of the catalog that holds a path, or the empty text. */
export function resolveCheckoutRoots(db: AppDatabase): (path: string) => string {
  const roots = [...db.getRepos(), ...listLiveWorktrees(db)]
    .map(({ path }) => ({ path, key: locationKey(path) }))
    .sort((a, b) => b.key.length - a.key.length)
  const find = (key: string) => roots.find((root) => holdsLocation(root.key, key))?.path
  return (path) => (path && (find(locationKey(path)) ?? find(checkoutKey(path)))) || ''
}

/**
 * Lists the paths that each repository has in use, by its id: the main path, then the worktrees that are held or that
 * an open task is bound to.
 */
export function listCheckoutsInUse(db: AppDatabase, busy: LingeringHolds): Map<string, string[]> {
  const held = new Set(busy.hot().flatMap(({ key, paths }) => [key, ...paths.map((path) => locationKey(path))]))
  const bound = db.listActiveWorktreeIds()
  const active = Map.groupBy(
    listLiveWorktrees(db).filter(({ id, path }) => bound.has(id) || held.has(locationKey(path))),
    ({ repoId }) => repoId,
  )
  return new Map(
    db
      .getRepos()
      .filter(({ id, path }) => active.has(id) || held.has(locationKey(path)))
      .map(({ id, path }) => [id, [path, ...(active.get(id) ?? []).map((worktree) => worktree.path)]]),
  )
}

/** Lists the wanted checkouts by their keys. */
export function listWantedCheckouts(
  { db, isPathTrusted }: { db: AppDatabase; isPathTrusted: (path: string) => boolean },
  inUse: Iterable<readonly string[]>,
  { busy, listed }: Record<'busy' | 'listed', LingeringHolds>,
): Map<string, WatchWish> {
  const wanted = new Map<string, WatchWish>()
  function want(key: string, paths: readonly string[], workingTree: boolean) {
    const known = wanted.get(key) ?? { paths: [], workingTree }
    const all = [...known.paths, ...paths.filter((path) => !known.paths.includes(path) && isPathTrusted(path))]
    if (all.length > 0) wanted.set(key, { paths: all, workingTree: workingTree || known.workingTree })
  }

  const isGone = (path: string) => db.findWorktreeAt(path)?.goneAt != null
  for (const paths of inUse) for (const path of paths) want(checkoutKey(path), [path], false)
  for (const { key, paths } of busy.hot()) if (wanted.has(key) || !paths.some(isGone)) want(key, paths, true)
  for (const { key, paths } of listed.hot()) if (wanted.has(key)) want(key, paths, false)
  return wanted
}
