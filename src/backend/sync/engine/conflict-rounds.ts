/*
 * Takes a rebase or merge through its conflicts: each round gives the conflicted files to a
 * handler, checks with git that none is left unmerged, and lets the driver go on to the next stop.
 * Events tell of each step, and the handler's reports are gathered into the result, whether it
 * ends well or not. The commits of the two sides are only extra help for the handler, so a round
 * goes on without them when they can't be read.
 */
import { unlessCancelled } from '#common/async/cancellation.ts'
import type { SyncOperation } from '#common/git/branch-sync.ts'
import type { SyncGitPort } from '#backend/repos/facade/sync-ports.ts'
import { listUnmergedPaths, mergeBaseOf, resolveRef, type OpOptions } from './git-port.ts'
import type { StepStatus } from './history-steps.ts'

export interface UnresolvedPath {
  path: string
  reason: string
  code?: string
}

export interface ConflictRoundContext {
  operation: SyncOperation
}

/** One stop of a rebase or merge. */
export interface ConflictRound extends ConflictRoundContext, OpOptions {
  git: SyncGitPort
  files: readonly string[]
  refs?: { ours: string; theirs: string; base?: string }
  /** What a rebase was replaying. */
  currentCommit?: { sha: string; message?: string }
}

export type ConflictAnswer = { report?: unknown } & (
  | { resolved: true }
  | { resolved: false; reason: string; unresolved?: UnresolvedPath[] }
)

/** Resolves the conflicts of a round in the worktree, and stages what it resolved. */
export interface ConflictHandler {
  handleConflicts(round: ConflictRound): Promise<ConflictAnswer>
}

export type ConflictEvent =
  | { type: 'operation:conflict-detected' | 'operation:conflict-resolved'; files: readonly string[] }
  | { type: 'operation:conflict-failed'; files: readonly string[]; reason: string; unresolved?: UnresolvedPath[] }
  | { type: 'operation:aborted'; reason: string }

export type ConflictRoundsResult = { conflictReports?: unknown[] } & (
  | { ok: true }
  | { ok: false; reason: string; unresolved?: UnresolvedPath[] }
)

export interface ConflictRoundsOptions extends OpOptions {
  git: SyncGitPort
  driver: { abort(): Promise<void>; resolveAndContinue(): Promise<StepStatus> }
  handler: ConflictHandler
  context: ConflictRoundContext
  emit: (event: ConflictEvent) => void
  /** What is being merged into the scratch HEAD. */
  theirsRef?: string
  /**
   * True unless given. With false, a failure leaves the operation stopped where it is, and ending
   * it is up to the caller.
   */
  abortOnFailure?: boolean
  initialStatus: StepStatus
}

const maxRounds = 1000

/** Hands each stop to the handler, until the operation is through or the handler gives up. */
export async function runConflictRounds(options: ConflictRoundsOptions): Promise<ConflictRoundsResult> {
  const { git, driver, handler, context, emit, signal, abortOnFailure = true, initialStatus } = options
  const reports: unknown[] = []
  const withReports = () => (reports.length > 0 ? { conflictReports: reports } : {})

  async function fail(reason: string, unresolved?: UnresolvedPath[]): Promise<ConflictRoundsResult> {
    if (abortOnFailure) {
      // Comes before the event, so that nobody hears of an abort that threw.
      await driver.abort()
      emit({ type: 'operation:aborted', reason })
    }
    return { ok: false, reason, ...(unresolved && { unresolved }), ...withReports() }
  }

  let status = initialStatus
  for (let round = 1; status.status === 'conflicted'; round++) {
    // Keeps a driver that reports conflicts forever from looping without end. Round 1000 is still
    // handled; the next one fails.
    if (round > maxRounds) return fail('exceeded max conflict-resolution rounds')
    const files = status.conflictedFiles
    emit({ type: 'operation:conflict-detected', files })
    const answer = await handler.handleConflicts({
      ...context,
      git,
      files,
      signal,
      ...(await readSides(options)),
    })
    // Tests for the key and not the value, so a report that is null or false is kept as well.
    if ('report' in answer) reports.push(answer.report)
    if (!answer.resolved) {
      const { reason, unresolved } = answer
      emit({ type: 'operation:conflict-failed', files, reason, ...(unresolved && { unresolved }) })
      return fail(reason, unresolved)
    }
    emit({ type: 'operation:conflict-resolved', files })
    // A handler may say that it is done while paths are still unmerged. Going on then would fail
    // or commit a half-resolved state, so git's own list decides.
    const remaining = await listUnmergedPaths(git, { signal })
    if (remaining.length > 0)
      return fail(
        'handler reported resolved but conflicts remain',
        remaining.map((path) => ({ path, reason: 'still-unmerged' })),
      )
    status = await driver.resolveAndContinue()
  }
  return { ok: true, ...withReports() }
}

async function readSides({
  git,
  theirsRef,
  context,
  signal,
}: ConflictRoundsOptions): Promise<Pick<ConflictRound, 'refs' | 'currentCommit'>> {
  if (!theirsRef) return {}
  const sides = await Promise.all(['HEAD', theirsRef].map((ref) => resolveRef(git, ref, { signal }))).catch(
    unlessCancelled(),
  )
  if (!sides) return {}
  const [ours = '', theirs = ''] = sides
  const base = await mergeBaseOf(git, ours, theirs, { signal }).catch(unlessCancelled())
  const refs = { ours, theirs, ...(base && { base }) }
  // A merge replays no single commit. In a rebase, `theirs` is the commit being replayed, so its
  // message goes along, if it can be read.
  if (context.operation === 'merge') return { refs }
  const message = await git.exec(['log', '-1', '--format=%B', theirs], { signal }).catch(unlessCancelled())
  return { refs, currentCommit: { sha: theirs, ...(message !== undefined && { message: message.trim() }) } }
}
