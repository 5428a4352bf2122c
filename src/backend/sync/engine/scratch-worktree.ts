import { lstat, realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, normalize } from 'node:path'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { removeWhenFree } from '#backend/foundation/files/remove-when-free.ts'
import { splitNul } from '#backend/git/parsers/split-nul.ts'
import { ownCheckoutSettings, parallelCheckout } from '#backend/git/providers/worktrees/parallel-checkout.ts'
import { settleFiles } from '#backend/git/providers/worktrees/settle-files.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { scratchWorktreesFolder } from '#backend/repos/library/git-library.ts'
import { branchFileName } from '#backend/repos/network/sync-lock.ts'
import { inWorktree, orNull, resolveRef, type OpOptions } from './git-port.ts'
import { withoutHooks } from './history-steps.ts'
import { SyncError } from './sync-error.ts'

export interface ScratchOptions extends OpOptions {
  /** In place of the folder in the common git directory. */
  worktreeDir?: string
}

export async function resolveScratchRoot(
  port: SyncGitPort,
  { worktreeDir }: Pick<ScratchOptions, 'worktreeDir'> = {},
): Promise<string> {
  if (worktreeDir === undefined) return scratchRootIn(await port.findCommonGitDir())
  if (isAbsolute(worktreeDir)) return worktreeDir
  throw new SyncError(
    'INVALID_OPTIONS',
    `worktreeDir must be an absolute path, got '${worktreeDir}'. It is used verbatim, both to create the worktree and as OpOptions.worktreePath for every op the isolation scopes, so a relative one resolves against whatever working directory each of those happens to run in.`,
  )
}

export const scratchRootIn = (commonDir: string): string => join(commonDir, scratchWorktreesFolder)

/** One folder per branch, so that a second sync of the same branch meets the first. */
export const scratchPathOf = (root: string, branch: string): string => join(root, branchFileName(branch))

export interface ScratchWorktree {
  path: string
  /** Where the branch was. */
  tip: string
  /** Arguments for git, which commits there as the same person as where the branch is checked out. */
  identity: readonly string[]
}

/**
 * Leaves out what Git LFS keeps: the scratch worktree has only what git has. Nobody opens it there, and it may take
 * gigabytes, or a download that fails.
 */
const skipLargeFiles = (port: SyncGitPort): SyncGitPort => ({
  ...port,
  exec: (args, options) => port.exec(args, { ...options, env: { GIT_LFS_SKIP_SMUDGE: '1', ...options?.env } }),
})

export function inScratchWorktree(
  port: SyncGitPort,
  { path, identity }: Pick<ScratchWorktree, 'path' | 'identity'>,
): SyncGitPort {
  const scratch = skipLargeFiles(inWorktree(port, path))
  return { ...scratch, exec: (args, options) => scratch.exec([...identity, ...args], options) }
}

export async function createScratchWorktree(
  port: SyncGitPort,
  branch: string,
  options: ScratchOptions,
): Promise<ScratchWorktree> {
  const { signal } = options
  const path = scratchPathOf(await resolveScratchRoot(port, options), branch)
  if (await unlessMissing(lstat(path)))
    throw new SyncError(
      'WORKTREE_PATH_OCCUPIED',
      `The scratch worktree path for this sync is already occupied: ${path}. A run that was interrupted may have left it behind, or another sync of the same branch may be using it right now. Neither is safe to take over unasked — establish which it is, then clear a leftover with removeSyncWorktree.`,
    )
  const [tip, tuning, own] = await Promise.all([
    resolveRef(port, headsPrefix + branch, { signal }),
    readCheckoutTuning(port, { signal }),
    readIdentityOf(port, branch, { signal }),
  ])
  try {
    // With `--force`, git forgets an earlier worktree of this path whose folder is gone.
    const add = [...withoutHooks, ...tuning, 'worktree', 'add', '--force', '--detach', path, tip]
    await skipLargeFiles(port).exec(add, { signal })
    const [usual] = await Promise.all([
      readIdentity(inWorktree(port, path), { signal }),
      assertScopedToWorktree(port, path, { signal }),
    ])
    const identity = splitNul(own === usual ? '' : own).flatMap((entry) => ['-c', entry.replace('\n', '=')])
    await settleFiles(path, inScratchWorktree(port, { path, identity }), { signal })
    return { path, tip, identity }
  } catch (err) {
    await removeSyncWorktree(port, path, options).catch(() => {})
    throw err
  }
}

const identitySettings = '^(user|author|committer|gpg)\\.|^commit\\.gpgsign$'

const readIdentity = async (port: SyncGitPort, options: OpOptions): Promise<string> =>
  (await orNull(port.exec(['config', '--null', '--get-regexp', identitySettings], options))) ?? ''

/** A branch may have an identity of its own, and so may the worktree where it is checked out. */
async function readIdentityOf(port: SyncGitPort, branch: string, options: OpOptions): Promise<string> {
  const checkout = (await port.listWorktrees(options)).find(
    ({ branchName, prunable }) => branchName === branch && !prunable,
  )
  return checkout ? readIdentity(inWorktree(port, checkout.path), options) : ''
}

async function readCheckoutTuning(port: SyncGitPort, options: OpOptions): Promise<string[]> {
  // Git fails where it finds none.
  const own = await port.exec(['config', '--get-regexp', ownCheckoutSettings], options).catch(() => '')
  return own ? [] : parallelCheckout.flatMap(([key, value]) => ['-c', `${key}=${value}`])
}

/** Without its own `.git` file, git would take the scratch folder for a part of the person's repository. */
async function assertScopedToWorktree(port: SyncGitPort, expectedPath: string, options: OpOptions): Promise<void> {
  const topLevel = (await inWorktree(port, expectedPath).exec(['rev-parse', '--show-toplevel'], options)).trim()
  const [expected, actual] = await Promise.all([realpath(expectedPath), realpath(topLevel)])
  if (actual === expected) return
  throw new SyncError(
    'ISOLATION_SCOPE_IGNORED',
    `The port did not run a scoped op in the isolated worktree: expected ${expected}, got ${actual}. An op that cannot honour OpOptions.worktreePath must not be provided at all — leaving it out falls back to exec, which the isolation scopes itself.`,
  )
}

/** Removes a scratch worktree, whatever state a run left it in, and never any other folder. */
export async function removeSyncWorktree(port: SyncGitPort, path: string, options: ScratchOptions = {}): Promise<void> {
  const root = await resolveScratchRoot(port, { worktreeDir: options.worktreeDir })
  const real = await unlessMissing(realpath(path))
  const realRoot = await unlessMissing(realpath(root))
  const isChild = dirname(path) === normalize(root) && normalize(path) === path
  if (!isChild || (real !== undefined && real !== join(realRoot ?? root, basename(path))))
    throw new SyncError(
      'INVALID_OPTIONS',
      `'${path}' is not a scratch worktree of this package: it is not a direct child of ${root}, spelled without any traversal segment along the way, and resolving no further than that. Anything else is a working tree somebody else owns, and removing it would take their work with it.`,
    )
  const remove = () => port.exec(['worktree', 'remove', '--force', '--force', path])
  try {
    await remove()
  } catch {
    // What a killed run left may be no worktree to git any more; without its folder, git forgets the rest.
    await removeWhenFree(path)
    await remove().catch(() => {})
  }
}
