import { hash } from 'node:crypto'
import { realpath } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { isZeroSha } from '#common/git/revisions.ts'
import type { WorktreeEntry } from '#common/git/worktrees.ts'
import type { GitWorktree } from '#backend/git/records/worktree.ts'
import { locationKey, normalizeLocation } from '#backend/storage/tables/location-keys.ts'

/**
 * Makes a worktree's id from its path as git lists it. Stored rows, tasks and tools key on this: it must never be
 * computed differently.
 */
export const worktreeIdOf = (repoId: string, path: string): string =>
  hash('sha256', `${repoId}\0${locationKey(path)}`).slice(0, 24)

export const toWorktreeEntry = (
  repoId: string,
  { path, branchName, sha, isDefault, type }: GitWorktree,
): WorktreeEntry => ({
  id: worktreeIdOf(repoId, path),
  repoId,
  path: normalizeLocation(path),
  branch: branchName ?? null,
  head: sha && !isZeroSha(sha) ? sha : '',
  isMainWorktree: isDefault,
  bare: type === 'bare',
})

/** Names a place, alike for every way there, also through links and when the place itself is gone. */
export const canonicalKey = async (path: string): Promise<string> => locationKey(await realPathSoFar(path))

export const isSamePlace = async (one: string, other: string): Promise<boolean> =>
  one === other || (await canonicalKey(one)) === (await canonicalKey(other))

const realPathSoFar = (path: string): Promise<string> =>
  realpath(path).catch(async () =>
    dirname(path) === path ? path : join(await realPathSoFar(dirname(path)), basename(path)),
  )

export async function findAtPath<Listed extends { path: string }>(
  listed: readonly Listed[],
  path: string,
): Promise<Listed | undefined> {
  const spelled = listed.find((entry) => locationKey(entry.path) === locationKey(path))
  if (spelled) return spelled
  const [key, ...keys] = await Promise.all([{ path }, ...listed].map((entry) => canonicalKey(entry.path)))
  return listed[keys.indexOf(key!)]
}
