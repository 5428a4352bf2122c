import type { SyncOperation } from '#common/git/branch-sync.ts'
import { pathspecInput, refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { splitNul } from '#backend/repos/facade/untracked-in-the-way.ts'
import { runConflictRounds, type ConflictEvent, type ConflictHandler, type UnresolvedPath } from './conflict-rounds.ts'
import { resolveRef, type OpOptions } from './git-port.ts'
import { createStepDriver, mergeNoFastForward, rebaseOnto, withoutHooks } from './history-steps.ts'
import type { Isolation } from './isolation.ts'
import { detectLandedPrefix, type SquashMode } from './landed-prefix.ts'
import type { SyncResult } from './publish.ts'
import { SyncError } from './sync-error.ts'

export interface SyncBranchOptions {
  operation: SyncOperation
  /** A commit, or a ref that holds one. */
  target: string
  /** The target's name, for the message of a merge. */
  targetName: string
  /** The target's ref, where it has in another form what it held when the branch left it. A rebase leaves that out. */
  rewrittenTarget?: string
  /** What a merge would make of a branch with merge commits. A rebase keeps what somebody has changed in those. */
  mergedTree?: string
  isolation: Isolation
  handler: ConflictHandler
  emit: (event: ConflictEvent) => void
  signal?: AbortSignal
  /** Replayed in place of the branch; only where the branch itself is never written. */
  source?: string
  /** Which of the branch's commits a rebase leaves out because the target has them in another form. */
  squashMode: SquashMode
}

export interface SyncBranchResult extends SyncResult {
  /** Why the conflicts of a `conflicted` sync were left. */
  reason?: string
  unresolved?: UnresolvedPath[]
  conflictReports?: unknown[]
}

/** Replays a branch onto its target, or merges that in, in a scratch worktree, and publishes what comes out. */
export async function syncBranch(
  port: SyncGitPort,
  branch: string,
  options: SyncBranchOptions,
): Promise<SyncBranchResult> {
  const { operation, target, targetName, rewrittenTarget, mergedTree, isolation, handler, emit, signal, source } =
    options
  refuseOptionLike(source)
  if (source !== undefined && !isolation.publishesToCustomTarget)
    throw new SyncError('INVALID_OPTIONS', `Only a sync that leaves '${branch}' alone can replay another revision.`)
  const revision = source ?? headsPrefix + branch
  const [onto = '', tip = ''] = await Promise.all([target, revision].map((name) => resolveRef(port, name, { signal })))
  if (await port.mergeBaseIsAncestor(onto, tip, { signal })) return { branch, status: 'up-to-date', previousSha: tip }

  // While the worktree is filled. It answers null for any failure but the caller's abort, which the isolation meets too.
  const landing =
    operation === 'rebase' && !rewrittenTarget
      ? detectLandedPrefix(port, branch, onto, options.squashMode, signal, tip)
      : null
  landing?.catch(() => {})
  await using context = await isolation(port, branch, { signal })
  const { git, tip: previousSha } = context
  if (source !== undefined) await git.exec([...withoutHooks, 'checkout', '--quiet', '--detach', tip], { signal })
  const upstream = rewrittenTarget ?? (await landing)?.prefixTip
  const initialStatus =
    operation === 'rebase'
      ? await rebaseOnto(git, onto, upstream, { forkPoint: rewrittenTarget !== undefined, signal })
      : await mergeNoFastForward(git, onto, `Merge branch '${targetName}' into ${branch}`, { signal })

  const decided = new Set<string>()
  const rounds = await runConflictRounds({
    git,
    driver: createStepDriver(git, operation, { signal }),
    handler: {
      handleConflicts(round) {
        for (const file of round.files) decided.add(file)
        return handler.handleConflicts(round)
      },
    },
    context: { operation },
    emit,
    signal,
    theirsRef: operation === 'rebase' ? 'REBASE_HEAD' : 'MERGE_HEAD',
    // The worktree goes, and the stopped operation with it.
    abortOnFailure: false,
    initialStatus,
  })
  const reports = rounds.conflictReports && { conflictReports: rounds.conflictReports }
  if (!rounds.ok) {
    const { reason, unresolved } = rounds
    return { branch, status: 'conflicted', previousSha, reason, ...(unresolved && { unresolved }), ...reports }
  }
  if (mergedTree) await keepMergeChanges(git, mergedTree, { merges: `${onto}..${tip}`, decided }, { signal })
  const newSha = await context.publish({ signal })
  return { branch, status: 'synced', previousSha, newSha, publishedTo: context.publishedTo, ...reports }
}

/** A rebase replays no merge commit. What only those have brought comes last, but for files that were decided anew. */
async function keepMergeChanges(
  git: SyncGitPort,
  mergedTree: string,
  { merges, decided }: { merges: string; decided: ReadonlySet<string> },
  options: OpOptions,
): Promise<void> {
  const names = ['-z', '--no-renames', '--name-only']
  const differing = splitNul(await git.exec(['diff-tree', '-r', ...names, 'HEAD', mergedTree], options))
  if (differing.length === 0) return
  // Others differ where a merge would bring back what the branch has reverted.
  const log = ['log', '--merges', '--remerge-diff', '--format=', ...names, merges, '--']
  const changedByMerges = new Set(splitNul(await git.exec(log, options)))
  const paths = differing.filter((path) => changedByMerges.has(path) && !decided.has(path))
  if (paths.length === 0) return
  const { args, stdin } = pathspecInput(paths)
  const restore = ['restore', '--staged', '--ignore-skip-worktree-bits', `--source=${mergedTree}`]
  await git.exec([...restore, ...args], { ...options, stdin })
  await git.exec([...withoutHooks, 'commit', '--quiet', '-m', 'Keep what was changed in merge commits'], options)
}
