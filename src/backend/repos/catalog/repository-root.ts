import { dirname } from 'node:path'
import { queryGitDir, queryTopLevel } from '#backend/git/process/repository-queries.ts'
import { locationKey, normalizeLocation } from '#backend/storage/tables/location-keys.ts'
import { withCodedErrors } from '../facade/repository-operation.ts'
import type { GitLibrary } from '../library/git-library.ts'

const isSame = (a: string | undefined, b: string) => a !== undefined && locationKey(a) === locationKey(b)

/** The root of the worktree that holds the path, as git sees it. Fails only for a path that is not trusted. */
export async function resolveWorktreeRoot(lib: GitLibrary, path: string): Promise<string | undefined> {
  const { git } = lib.provider
  await withCodedErrors(lib, path, async () => git.assertPathTrusted(path))
  const [, top] = await queryTopLevel(git, path).catch(() => [])
  return top ? normalizeLocation(top) : undefined
}

/**
 * Finds the root of a path's repository. A linked worktree is taken back to its main worktree, where the repository has
 * one.
 */
export async function resolveRepositoryRoot(lib: GitLibrary, path: string): Promise<string | undefined> {
  const { git } = lib.provider
  const top = await resolveWorktreeRoot(lib, path)
  if (!top) return undefined
  try {
    const commonDir = (await queryGitDir(git, top))?.commonPath
    if (!commonDir) return top
    const candidate = normalizeLocation(dirname(commonDir))
    const [dirs, [, itsTop]] = await Promise.all([queryGitDir(git, candidate), queryTopLevel(git, candidate)])
    return !dirs?.commonPath && isSame(dirs?.path, commonDir) && isSame(itsTop, candidate) ? candidate : top
  } catch {
    return top
  }
}
