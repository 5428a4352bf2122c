import type { SyncOperation } from '#common/git/branch-sync.ts'
import type { Replay } from '#backend/git/providers/landed/types.ts'
import { refuseOptionLike } from '#backend/git/process/safe-arguments.ts'
import { headsPrefix } from '#backend/git/records/ref-names.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { splitNul } from '#backend/git/parsers/split-nul.ts'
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
  /** The target's ref, where `target` is its commit. A rebase leaves out what the ref once held, and has in another form. */
  targetRef?: string
  isolation: Isolation
  handler: ConflictHandler
  emit: (event: ConflictEvent) => void
  signal?: AbortSignal
  /** Replayed in place of the branch; only where the branch itself is never written. */
  source?: string
  /** How a rebase recognizes the commits that it leaves out because the target has them as others. */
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
  const { operation, target, targetName, isolation, handler, emit, signal, source } = options
  refuseOptionLike(source)
  if (source !== undefined && !isolation.publishesToCustomTarget)
    throw new SyncError('INVALID_OPTIONS', `Only a sync that leaves '${branch}' alone can replay another revision.`)
  const revision = source ?? headsPrefix + branch
  const [onto = '', tip = ''] = await Promise.all([target, revision].map((name) => resolveRef(port, name, { signal })))
  if (await port.mergeBaseIsAncestor(onto, tip, { signal })) return { branch, status: 'up-to-date', previousSha: tip }

  // While the worktree is filled.
  const planning = operation === 'rebase' ? planReplay(port, branch, { ...options, onto, tip }) : undefined
  planning?.catch(() => {})
  await using context = await isolation(port, branch, { signal })
  const { git, tip: previousSha } = context
  if (source !== undefined) await git.exec([...withoutHooks, 'checkout', '--quiet', '--detach', tip], { signal })
  const replay = await planning
  const initialStatus = replay
    ? await rebaseOnto(git, onto, replay.upstream, { mergeChanges: replay.mergeChanges, signal })
    : await mergeNoFastForward(git, onto, `Merge branch '${targetName}' into ${branch}`, { signal })

  const rounds = await runConflictRounds({
    git,
    driver: createStepDriver(git, operation, { signal }),
    handler,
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
  if (operation === 'rebase') await keepWhatBothHave(git, { onto, tip }, { signal })
  const newSha = await context.publish({ signal })
  return { branch, status: 'synced', previousSha, newSha, publishedTo: context.publishedTo, ...reports }
}

async function planReplay(
  port: SyncGitPort,
  branch: string,
  { onto, tip, target, targetRef = target, squashMode, signal }: SyncBranchOptions & { onto: string; tip: string },
): Promise<Replay> {
  const bySubject =
    squashMode === 'squash' ? null : await detectLandedPrefix(port, branch, onto, squashMode, signal, tip)
  return port.planReplay(tip, onto, { ref: targetRef, done: bySubject?.prefixTip, signal })
}

/** What the branch had reverted, and got back from its target by a merge, the rebase reverts again: it replays no merges. */
async function keepWhatBothHave(
  git: SyncGitPort,
  { onto, tip }: { onto: string; tip: string },
  options: OpOptions,
): Promise<void> {
  // In bytes, whatever the names are encoded in.
  const compare = async (from: string, to: string) =>
    splitNul(await git.exec(['diff-tree', '-r', '-z', '--no-renames', from, to], { ...options, encoding: 'latin1' }))
  const changes = await compare(onto, 'HEAD')
  const disputed = new Set(changes.length > 0 ? await compare(onto, tip) : [])
  const entries: string[] = []
  for (let at = 0; at < changes.length; at += 2) {
    const [change = '', path = ''] = changes.slice(at, at + 2)
    const [mode = '', , blob = ''] = change.slice(1).split(' ')
    // What neither has may be a new file that git has put into a folder's new place.
    if (mode !== '000000' && !disputed.has(path)) entries.push(`${mode} ${blob}\t${path}\0`)
  }
  if (entries.length === 0) return
  const stdin = Buffer.from(entries.join(''), 'latin1')
  await git.exec(['update-index', '--add', '--replace', '-z', '--index-info'], { ...options, stdin })
  await git.exec([...withoutHooks, 'commit', '--quiet', '-m', 'Keep what both branches have'], options)
}
