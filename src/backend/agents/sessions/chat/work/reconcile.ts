import { isBusy } from '#common/session/state.ts'
import type { ChatSession } from '../state.ts'
import { settleUndispatched } from '../turn/turn-settlement.ts'
import type { OutputChecker, OutputLiveness } from '../watchdog/output-liveness.ts'
import { hasLiveDeferredWork, settleToolCall, syncShellClaims, syncSubagentActivity } from './deferred-work.ts'
import { reapSilentSubagentRuns } from './subagent-runs.ts'
import { withWorkSettled } from './work-settlement.ts'

/** The output files by which the end of background work can be noticed. */
export function probeableOutputPaths({ backgroundWork }: ChatSession): string[] {
  return [...backgroundWork.values()].flatMap(({ outputPath }) => outputPath ?? [])
}

interface Watch {
  now: number
  /** Since when the machine is awake: while it sleeps, no work gives a sign of life. */
  awakeSince: number
}

const silenceSince = (signAt: number, { now, awakeSince }: Watch) => now - Math.max(signAt, awakeSince)

/** Lets go of work that has ended without a word, so that nothing keeps the session busy for ever. */
export async function reconcileDeferredWork(session: ChatSession, checker: OutputChecker, watch: Watch): Promise<void> {
  const { now, awakeSince } = watch
  syncSubagentActivity(session, now)
  reapSilentSubagentRuns(session, now, awakeSince)
  releaseSilentHostTurn(session, watch)
  landIfFree(session)
  if (!hasLiveDeferredWork(session) && session.backgroundWork.size === 0) return
  if (session.pendingPromptCount > 0) keepAlive(session, now)
  else reapSilentSubagents(session, watch)
  await checkBackgroundWork(session, checker, watch)
}

function releaseSilentHostTurn(session: ChatSession, watch: Watch): void {
  const { hostTurn, limits, logger, id: sessionId } = session
  const busySince = hostTurn.busySince()
  if (busySince === null) return
  if (silenceSince(Math.max(busySince, session.lastReceivedAt ?? 0), watch) < limits.hostTurnSilenceMs) return
  logger.info('releasing a host continuation that went silent', { sessionId })
  hostTurn.release()
}

function landIfFree(session: ChatSession): void {
  const isFree = session.pendingPromptCount === 0 && session.pendingAttention.size === 0
  if (!isFree || !isBusy(session.state) || hasLiveDeferredWork(session)) return
  session.transport.runSettlement(() => settleUndispatched(session))
}

/**
 * Takes all work for alive, because the agent is at work on a prompt or has one ahead: whoever helps it may well wait
 * for it.
 */
function keepAlive({ subagentLastSeenAt, backgroundWork }: ChatSession, now: number): void {
  for (const toolCallId of subagentLastSeenAt.keys()) subagentLastSeenAt.set(toolCallId, now)
  for (const work of backgroundWork.values()) work.backstopSince = now
}

function reapSilentSubagents(session: ChatSession, watch: Watch): void {
  const { subagentLastSeenAt, heldSubagentTasks, limits, logger } = session
  const silent = [...subagentLastSeenAt].filter(([, seenAt]) => silenceSince(seenAt, watch) >= limits.subagentSilenceMs)
  if (silent.length === 0) return
  withWorkSettled(session, () => {
    for (const [toolCallId] of silent) {
      logger.warn('reaping a subagent that went silent past the turn', { toolCallId })
      subagentLastSeenAt.delete(toolCallId)
      for (const [taskId, held] of heldSubagentTasks) if (held === toolCallId) heldSubagentTasks.delete(taskId)
      settleToolCall(session, toolCallId, 'failed', { isSubagent: true })
    }
  })
}

async function checkBackgroundWork(session: ChatSession, checker: OutputChecker, watch: Watch): Promise<void> {
  const { backgroundWork, tracker, limits } = session
  for (const [toolCallId, work] of backgroundWork) {
    const status: OutputLiveness = work.outputPath ? await checker.check(work.outputPath) : 'unknown'
    // Meanwhile it may have ended, or the session with it.
    if (backgroundWork.get(toolCallId) !== work || status === 'live') continue
    const { backgroundTaskId, backstopSince } = work
    const isKept =
      tracker.censusLists(backgroundTaskId) || silenceSince(backstopSince, watch) < limits.backgroundBackstopMs
    if (status === 'unknown' && isKept) continue
    withWorkSettled(session, () => {
      backgroundWork.delete(toolCallId)
      if (status === 'done') tracker.taskEnded(backgroundTaskId)
      else tracker.reapShell(backgroundTaskId)
      syncShellClaims(session)
      settleToolCall(session, toolCallId, status === 'done' ? 'completed' : 'failed')
    })
  }
}
