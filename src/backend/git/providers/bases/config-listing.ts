/*
 * Reads the git configuration for branches, remotes and the default branch as one NUL-separated
 * text, cached for the repository or, where needed, for a worktree.
 */
import type { CacheController } from '#common/collections/promise-cache.ts'
import { normalizePath } from '#backend/git/paths.ts'
import type { SubProviderContext } from '../context.ts'

const keys =
  '^(branch\\..*\\.(remote|merge|pushremote)|remote\\..*|init\\.defaultbranch|includeif\\..*|extensions\\.worktreeconfig)$'
/**
 * Git puts NUL between entries, so a match has to begin a key and can't come from inside a value.
 */
const perWorktreeKey = /(?:^|\0)(?:includeif\.|extensions\.worktreeconfig)/

/** One listing serves all worktrees, unless it shows configuration that can differ between them. */
export async function getAheadOfBaseConfigListing(
  { git, cache }: SubProviderContext,
  repoPath: string,
  signal?: AbortSignal,
) {
  // Git ends with 1 when no key matches, which gives an empty listing and not an error.
  const read = async (cwd: string, _: CacheController, cancellation: AbortSignal) =>
    (
      await git.run(
        { cwd, cancellation, expectedExitCodes: [1], runLocally: true },
        'config',
        '--null',
        '--get-regexp',
        keys,
      )
    ).stdout
  const shared = await cache.getAheadOfBaseConfigListing(repoPath, read, signal)
  const isMain = cache.getCommonPath(repoPath) === normalizePath(repoPath)
  if (isMain || !perWorktreeKey.test(shared)) return shared
  return cache.getAheadOfBaseConfigKey(repoPath, read, signal)
}
