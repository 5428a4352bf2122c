import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { ManagerContext } from '../manager-context.ts'
import { joinReconnect, type ReconnectResult } from '../reconnect/reconnect-session.ts'
import { runsInTerminal } from '../reconnect/resumable.ts'
import { resumeHandleOf } from '../start/restored-session.ts'
import { reattachChatToOrbiter } from '../start/reattach-chat.ts'
import { sweepUnconfirmedStops } from '../stopping/unconfirmed-sweep.ts'
import { hasUnconfirmedStop } from '../stopping/unconfirmed-stops.ts'
import { endAwaiting, markAwaitingReattach } from './awaiting-reattach.ts'
import { isHostAgentCheckDue } from './host-agents.ts'
import { forgetReattachHistory, noteIdentityFailure } from './identity-failures.ts'
import { isIdentityUnknown, noteOrbiterFailure, retireChatOrbiter, retireTerminalOrbiter } from './retire-orbiter.ts'

/** So many agents are taken up at once. */
const workers = 4

/** Finds the agents that outlived the last back end. Calls during a run share it; false once the back end shuts down. */
export async function recoverOrbiterSessions(context: ManagerContext): Promise<boolean> {
  const { db, memory, orbiters } = context
  if (!orbiters || memory.isShuttingDown) return false
  if (!memory.recoveryRun) {
    const candidates = db.listRecoverableOrbiterSessionIds(orbiters.installId)
    if (!memory.hasLookedForAgents) markAwaitingReattach(context, candidates)
    memory.hasLookedForAgents = true
    memory.recoveryRun = run(context, candidates).finally(() => (memory.recoveryRun = undefined))
  }
  return memory.recoveryRun
}

async function run(context: ManagerContext, candidates: string[]): Promise<boolean> {
  const { memory } = context
  for (const id of [...memory.identityFailures.keys()].filter((known) => !candidates.includes(known))) {
    forgetReattachHistory(context, id)
  }
  const waiting = candidates.values()
  const work = async () => {
    for (const id of waiting) {
      if (memory.isShuttingDown) return
      await recover(context, id)
    }
  }
  await Promise.all(Array.from({ length: workers }, work))
  if (memory.isShuttingDown) return false
  await sweepUnconfirmedStops(context, new Set(candidates))
  scheduleRecheck(context)
  return true
}

/** Never fails: the others are still to be found. */
async function recover(context: ManagerContext, id: string): Promise<void> {
  const { db, live, logger, memory, operations, orbiters } = context
  const row = db.getSessionMetadata(id)
  const record = orbiters?.getExisting(id)
  const failure = memory.identityFailures.get(id)
  const isResting = failure?.incarnationId === record?.incarnationId && failure?.phase === 'rest'
  const isDue = !record?.hostBridge || isHostAgentCheckDue(context, id)
  // Whoever is faster than this search takes the agent up himself.
  if (!row || !record || live.has(id) || operations.isDeleted(id) || isResting || !isDue)
    return endAwaiting(context, id)
  try {
    const isTerminal = runsInTerminal(context, row)
    const outcome = await (isTerminal ? retireTerminalOrbiter : retireChatOrbiter)(context, row)
    const current = db.getSessionMetadata(id)
    const isOver = outcome === 'retired' || outcome === 'absent' || !current || hasUnconfirmedStop(current)
    if (isOver || live.has(id) || memory.isShuttingDown) return
    await joinReconnect(context, id, () =>
      isTerminal ? reattachTerminal(context, current) : reattachChatToOrbiter(context, id),
    )
    forgetReattachHistory(context, id)
  } catch (err) {
    if (memory.isShuttingDown || operations.isDeleted(id)) return
    await noteOrbiterFailure(context, row, err)
    if (isIdentityUnknown(err) && !record.hostBridge) noteIdentityFailure(context, id, record.incarnationId, err)
    else logger.warn('orbiter recovery failed; agent was not restarted', { sessionId: id, err })
  } finally {
    endAwaiting(context, id)
  }
}

async function reattachTerminal({ live, terminals }: ManagerContext, row: SessionMetadata): Promise<ReconnectResult> {
  const session = await terminals.launch({
    sessionId: row.id,
    request: { ...row, preset: undefined },
    kind: 'orbiter-reattach',
    resumeHandle: resumeHandleOf(row),
    overrides: row.overrides,
  })
  live.terminal.set(row.id, session)
  return { sessionId: row.id }
}

/** For those that are owed another look. */
function scheduleRecheck(context: ManagerContext): void {
  const { background, logger, memory } = context
  const failures = memory.identityFailures.values().flatMap((failure) => ('dueAt' in failure ? [failure.dueAt] : []))
  const dueAt = Math.min(...failures, ...memory.hostAgentChecks.values())
  if (dueAt === Infinity) return
  const timer = setTimeout(
    () => {
      recoverOrbiterSessions(context).catch((err: unknown) => logger.warn('orbiter recovery failed', { err }))
    },
    Math.max(0, dueAt - Date.now()),
  ).unref()
  background.defer(() => clearTimeout(timer))
}
