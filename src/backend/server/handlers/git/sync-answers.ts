/*
 * Cuts what the engine knows about a sync down to what pages are told. A finished run becomes an
 * answer, in which errors about single files turn into reasons; a status embeds such an answer
 * when it has a failed run. Both go through `pickPush` for the outcome of pushing.
 */
import type { SyncPush, SyncRunAnswer, SyncRunSummary, SyncStatus, UnresolvedFile } from '#common/git/branch-sync.ts'

interface SyncError {
  phase: string
  file?: string
  code?: string
  message: string
}

/** What pages are told about a finished run, which is a part of what the engine knows. */
export interface FinishedSyncRun
  extends
    SyncPush,
    Pick<SyncRunAnswer, 'status' | 'applied' | 'operation' | 'resolutions' | 'stoppedAt' | 'resultSha'> {
  onto: string
  refs: { backup?: string }
  summary: { confidence: number }
  errors: readonly SyncError[]
  runSummary?: SyncRunSummary
}

/**
 * The first error, of whatever phase, gives the reason for the whole run, while `unresolvedFiles`
 * is left out when no error concerns a file.
 */
export function toSyncRunResult(run: FinishedSyncRun): SyncRunAnswer {
  const { status, applied, operation, resolutions, stoppedAt, resultSha, errors } = run
  const unresolvedFiles = errors.flatMap(toUnresolvedFiles)
  // A run that ended otherwise names neither commit, even if it has a `resultSha`.
  const hasResult = (status === 'prepared' || status === 'synced') && resultSha
  return {
    status,
    applied,
    operation,
    target: run.onto,
    errorReason: errors[0]?.message,
    ...(unresolvedFiles.length > 0 && { unresolvedFiles }),
    resolutions,
    confidence: run.summary.confidence,
    stoppedAt,
    summary: run.runSummary,
    ...(hasResult && { resultSha, previousSha: run.refs.backup }),
    ...pickPush(run),
  }
}

/**
 * Answers a list of none or one, for `flatMap` to drop or keep.
 */
function toUnresolvedFiles({ phase, file, code, message }: SyncError): UnresolvedFile[] {
  if (phase !== 'resolution' || !file) return []
  if (code === 'parse-failed') return [{ file, reason: 'unreadable' }]
  // The message counts as a reason only without a code: `unmergeable` with the code `other` ends
  // up as `unresolved`, with the message as detail.
  if (!code && (message === 'unmergeable' || message === 'no-markers')) return [{ file, reason: message }]
  return [{ file, reason: 'unresolved', detail: message }]
}

/** The part of the engine's status that pages get. */
export const toSyncStatus = ({
  failure,
  ...status
}: Omit<SyncStatus, 'target' | 'failedRun'> & {
  target?: string | null
  failure?: { result: FinishedSyncRun; head: string }
}): SyncStatus => ({
  ...(failure && { failedRun: { answer: toSyncRunResult(failure.result), head: failure.head } }),
  locked: status.locked,
  branch: status.branch,
  hasBackup: status.hasBackup,
  hasResolved: status.hasResolved,
  state: status.state,
  applied: status.applied,
  targetStale: status.targetStale,
  targetAhead: status.targetAhead,
  hasSupersededUndo: status.hasSupersededUndo,
  ai: status.ai,
  resultSha: status.resultSha,
  previousSha: status.previousSha,
  target: status.target ?? null,
  review: status.review,
  operation: status.operation,
  upstreamInPreSyncHistory: status.upstreamInPreSyncHistory,
  ...pickPush(status),
})

/**
 * Unset fields are left out rather than sent as undefined. `pushAfterUpdate` is compared with
 * undefined because `false` is an answer, too.
 */
const pickPush = ({ pushAfterUpdate, pushOutcome, pushError }: SyncPush): SyncPush => ({
  ...(pushAfterUpdate !== undefined && { pushAfterUpdate }),
  ...(pushOutcome && { pushOutcome }),
  ...(pushError && { pushError }),
})
