import { realpath } from 'node:fs/promises'
import { relative, resolve } from 'node:path'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { conflictKinds } from '#common/git/status.ts'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import { readOutsideFile, writeOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { commandFailed } from '../errors/git-command-error.ts'
import { logReadConfigs } from '#backend/git/process/read-configs.ts'
import type { Replay, ReplayOptions } from '#backend/git/providers/landed/types.ts'
import type { GitWorktree } from '#backend/git/records/worktree.ts'
import { resolveWorktreeFilePath, resolveWorktreeLinkTarget } from '../files/worktree-paths.ts'
import type { ChangeOutcome, CheckoutChange } from '../checkout/checkout-change.ts'
import { splitNul } from '#backend/git/parsers/split-nul.ts'
import { workInReplica } from '../checkout/replica.ts'
import type { GitLibrary } from '../library/git-library.ts'
import type { RepositoryHandle } from '../library/repository-handle.ts'
import { createGitExecPort, runGit, type GitExecPort } from './run-git.ts'

interface InWorktree {
  signal?: AbortSignal
  /** Where to work instead of the port's repository. */
  worktreePath?: string
}

export interface SyncGitPort {
  exec(this: void, args: readonly string[], options?: Parameters<GitExecPort['exec']>[1] & InWorktree): Promise<string>
  mergeBaseIsAncestor(ancestor: string, descendant: string, options?: InWorktree): Promise<boolean>
  /** How `head` is to be rebased onto `target`, both given by their commits. */
  planReplay(head: string, target: string, options?: Omit<ReplayOptions, 'env'> & InWorktree): Promise<Replay>
  /** The newest commit of `head` up to which `target` has everything as squashed commits. */
  findSquashed(head: string, target: string, options?: InWorktree): Promise<string | undefined>
  /** Finds the real path of the git folder that the repository's worktrees share. */
  findCommonGitDir(): Promise<string>
  /** Lists the worktrees as they are now. Fails when git does. */
  listWorktrees(options?: { signal?: AbortSignal }): Promise<GitWorktree[]>
  changeCheckout(change: CheckoutChange, options?: InWorktree): Promise<ChangeOutcome>
  /** Brings a stash commit into the checkout: all of it, or nothing. */
  applyStash(sha: string, options?: InWorktree): Promise<void>
  /** With `previousSha` or `mustNotExist`, it fails and changes nothing when the ref is elsewhere. */
  updateRef(
    ref: string,
    sha: string,
    options?: InWorktree & { remove?: boolean; mustNotExist?: boolean; previousSha?: string },
  ): Promise<void>
}

/**
 * Output that can be parsed, whatever the person's settings, and a rebase that moves no branch but its own. Files with other
 * line ends than git will give them are no reason to stop. Submodules stay as they are, as in a merge: git would else throw
 * away the work in them with a reset, and refuse to move a worktree whose submodule lacks the new commit.
 */
const syncConfigs = [
  ...logReadConfigs,
  ...['rebase.updateRefs=false', 'core.safecrlf=false', 'submodule.recurse=false'].flatMap((each) => ['-c', each]),
]

/** Git may fetch what a partial clone or a large file lacks, for which it needs an `env` with credentials. */
export function createSyncGitPort(lib: GitLibrary, repoPath: string, env?: NodeJS.ProcessEnv): SyncGitPort {
  return {
    exec: (args, { worktreePath = repoPath, ...options } = {}) =>
      createGitExecPort(lib, worktreePath, syncConfigs).exec(args, { ...options, env: { ...env, ...options.env } }),

    mergeBaseIsAncestor: (ancestor, descendant, { worktreePath = repoPath, signal } = {}) =>
      lib.forRepo(worktreePath).commits.isAncestorOf(ancestor, descendant, signal),

    planReplay: (head, target, { worktreePath = repoPath, signal, ...options } = {}) =>
      lib.forRepo(worktreePath).landed.planReplay(head, target, { ...options, env }, signal),

    findSquashed: (head, target, { worktreePath = repoPath, signal } = {}) =>
      lib.forRepo(worktreePath).landed.findSquashed(head, target, signal),

    async findCommonGitDir() {
      const gitDir = await lib.provider.findCommonGitDir(repoPath)
      // Where there is none, whatever runs git next says why.
      return realpath(gitDir).catch(() => gitDir)
    },

    listWorktrees: ({ signal } = {}) => lib.forRepo(repoPath).worktrees.listWorktreesNow(signal),

    changeCheckout: (change, { worktreePath = repoPath, signal } = {}) =>
      lib.checkouts.change(worktreePath, change, { env, signal }),

    async applyStash(sha, { worktreePath = repoPath } = {}) {
      const list = ['diff-tree', '-r', '-z', '--name-only', '--no-renames', `${sha}^`, sha]
      const { stdout } = await runGit(lib, worktreePath, list, { encoding: 'latin1' })
      const applyThere = async ({ path }: RepositoryHandle) => {
        const { exec } = createSyncGitPort(lib, path, env)
        const apply = (...how: string[]) => exec(['stash', 'apply', ...how, sha])
        await apply('--index').catch(() => apply())
        // Only what the index names comes from there.
        await exec(['add', '--intent-to-add', '--force', '--', '.'])
      }
      await workInReplica(lib, lib.forRepo(worktreePath), undefined, applyThere, splitNul(stdout))
    },

    updateRef(ref, sha, { worktreePath = repoPath, signal, remove, mustNotExist, previousSha } = {}) {
      const { refs } = lib.forRepo(worktreePath)
      if (remove) return refs.deleteReference(ref, { expected: previousSha }, signal)
      return refs.updateReference(ref, sha, { expected: mustNotExist ? 'absent' : previousSha }, signal)
    },
  }
}

export interface UnmergedEntry {
  path: string
  reason: string
  /** The modes of the base, the current and the incoming version. */
  stages: Record<'stage1' | 'stage2' | 'stage3', string | null>
}

/** What resolving conflicts may do in one worktree. Paths are relative to its root. */
export interface ConflictFilePort extends GitExecPort {
  readFile(path: string, signal?: AbortSignal): Promise<string>
  writeFile(path: string, content: string, signal?: AbortSignal): Promise<void>
  unmergedEntries(signal?: AbortSignal): Promise<UnmergedEntry[]>
  mergeBase(a: string, b: string, signal?: AbortSignal): Promise<string>
  stageFiles(paths: readonly string[], signal?: AbortSignal): Promise<void>
  checkoutFile(paths: string | readonly string[], side: 'ours' | 'theirs', signal?: AbortSignal): Promise<void>
  removeFile(path: string, signal?: AbortSignal): Promise<void>
}

const maxConflictFileBytes = 64 * 1024 * 1024

export function createConflictFilePort(root: string, execPort: GitExecPort, lib: GitLibrary): ConflictFilePort {
  const repo = lib.forRepo(root)

  function inRoot(path: string): string {
    const target = resolve(root, path)
    if (!holdsPath(root, target)) throw commandFailed(`Path escapes repository root: ${path}`)
    return relative(root, target) || '.'
  }

  /** A link that was committed may lead anywhere. */
  async function fileAt(path: string, verb: 'read' | 'write', signal: AbortSignal | undefined): Promise<string> {
    throwIfCancelled(signal)
    const inside = inRoot(path)
    const realRoot = await realpath(root)
    const { target, stats } = await resolveWorktreeFilePath(realRoot, inside, verb)
    return stats?.isSymbolicLink() ? (await resolveWorktreeLinkTarget(realRoot, inside, target)).target : target
  }

  return {
    exec: (args, options) => execPort.exec(args, options),
    readFile: async (path, signal) =>
      (await readOutsideFile(await fileAt(path, 'read', signal), { maxBytes: maxConflictFileBytes })).toString(),
    writeFile: async (path, content, signal) => writeOutsideFile(await fileAt(path, 'write', signal), content),

    unmergedEntries: async (signal) =>
      (await repo.status.getConflictingFiles(signal)).map(({ path, conflictStatus, base, current, incoming }) => ({
        path,
        reason: conflictKinds[conflictStatus] ?? conflictStatus,
        stages: { stage1: base?.mode ?? null, stage2: current?.mode ?? null, stage3: incoming?.mode ?? null },
      })),

    async mergeBase(a, b, signal) {
      throwIfCancelled(signal)
      const sha = await repo.refs.getMergeBase(a, b, {}, signal)
      if (!sha) throw commandFailed(`No merge base between ${a} and ${b}`)
      return sha
    },

    async stageFiles(paths, cancellation) {
      await repo.staging.stageFiles(paths.map(inRoot), { cancellation })
    },
    checkoutFile: async (paths, side, cancellation) =>
      repo.operations.restore([paths].flat().map(inRoot), { side }, { cancellation }),
    removeFile: async (path, cancellation) => repo.staging.removeFiles([inRoot(path)], { force: true, cancellation }),
  }
}
