/*
 * Takes up agents that kept running under an Orbiter after the last back end ended. A single run
 * at a time, kept in the room's memory, hands the candidates to a few workers. For each session a
 * worker first asks whether the Orbiter has ended, and reattaches to it as a chat or a terminal
 * only if that does not settle the matter. Failures to identify an Orbiter are kept in memory, and
 * the earliest due time among them sets a timer for another run.
 */
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { ReconnectResult } from '#common/session/session-requests.ts'
import { runsInTerminal } from '../records/resumable.ts'
import { resumeHandleOf } from '../records/stored-conversation.ts'
import { hasUnconfirmedStop } from '../records/stored-error.ts'
import { joinReconnect } from '../registry/join-reconnect.ts'
import { endAwaiting, markAwaitingReattach } from './awaiting-reattach.ts'
import { forgetReattachHistory, noteIdentityFailure } from './identity-failures.ts'
import type { RecoveryRoom } from './recovery-room.ts'
import { isIdentityUnknown, noteOrbiterFailure, retireChatOrbiter, retireTerminalOrbiter } from './retire-orbiter.ts'
import { endArchivedOrbiters } from './unattached-orbiters.ts'

/** How many agents are taken up at once. */
const workers = 4

/**
 * Finds the agents that outlived the last back end. Calls during a run share it; false once the back end shuts down. No
 * agent is taken up, or gets a prompt, before `ready` resolves.
 */
export async function recoverOrbiterSessions(room: RecoveryRoom, ready?: Promise<unknown>): Promise<boolean> {
  const { db, memory, operations, orbiters } = room
  if (!orbiters || operations.isShuttingDown) return false
  // A call during a run gets the same promise, so its own `ready` has no effect.
  if (!memory.recoveryRun) {
    const candidates = db.listRecoverableOrbiterSessionIds(orbiters.installId)
    if (!memory.hasLookedForAgents) {
      markAwaitingReattach(room, candidates)
      void endArchivedOrbiters(room)
    }
    memory.hasLookedForAgents = true
    // Clearing the field lets a later call start afresh. If `ready` rejects, nothing is taken up
    // and the callers get that rejection.
    memory.recoveryRun = Promise.resolve(ready)
      .then(() => run(room, candidates))
      .finally(() => (memory.recoveryRun = undefined))
  }
  return memory.recoveryRun
}

async function run(room: RecoveryRoom, candidates: string[]): Promise<boolean> {
  const { memory, operations, stopping } = room
  // A failure of a session that is no candidate any more would otherwise keep setting times for
  // rechecks.
  for (const [id] of memory.identityFailures) {
    if (!candidates.includes(id)) forgetReattachHistory(room, id)
  }
  // The workers share this one iterator, so each id is handed out once and a slow session holds up
  // only its own worker.
  const waiting = candidates.values()
  const work = async () => {
    for (const id of waiting) {
      if (operations.isShuttingDown) return
      await recover(room, id)
    }
  }
  await Promise.all(Array.from({ length: workers }, work))
  if (operations.isShuttingDown) return false
  await stopping.sweepUnconfirmedStops(new Set(candidates))
  scheduleRecheck(room)
  return true
}

/** Takes up the agent of one session. Never fails, because the others are still to be found. */
async function recover(room: RecoveryRoom, id: string): Promise<void> {
  const { db, hostAgents, live, logger, memory, operations, orbiters, starting } = room
  const row = db.getSessionMetadata(id)
  const record = orbiters?.getExisting(id)
  const failure = memory.identityFailures.get(id)
  // Rest holds for one incarnation only: a new Orbiter of the same session is looked at again.
  const isResting = failure?.incarnationId === record?.incarnationId && failure?.phase === 'rest'
  const isDue = !record?.hostBridge || hostAgents.isCheckDue(id)
  // Whoever is faster than this search takes the agent up first.
  if (!row || !record || live.has(id) || operations.isDeleted(id) || isResting || !isDue) return endAwaiting(room, id)
  try {
    const isTerminal = runsInTerminal(room, row)
    const outcome = await (isTerminal ? retireTerminalOrbiter : retireChatOrbiter)(room, row)
    // Read again, because the session may have been deleted or given an error during the wait. An
    // undefined outcome is not an end, so reattaching is still tried.
    const current = db.getSessionMetadata(id)
    const isOver = outcome === 'retired' || outcome === 'absent' || !current || hasUnconfirmedStop(current)
    if (isOver || live.has(id) || operations.isShuttingDown) return
    await joinReconnect(room, id, () =>
      isTerminal ? reattachTerminal(room, current) : starting.reattachChatToOrbiter(id),
    )
    forgetReattachHistory(room, id)
  } catch (err) {
    if (operations.isShuttingDown || operations.isDeleted(id)) return
    await noteOrbiterFailure(room, row, err)
    // Behind a host bridge the next look is timed by `hostAgents`, so no identity failure is
    // counted here.
    if (isIdentityUnknown(err) && !record.hostBridge) noteIdentityFailure(room, id, record.incarnationId, err)
    else logger.warn('orbiter recovery failed; agent was not restarted', { sessionId: id, err })
  } finally {
    endAwaiting(room, id)
  }
}

async function reattachTerminal({ starting }: RecoveryRoom, row: SessionMetadata): Promise<ReconnectResult> {
  await starting.launchTerminal({
    sessionId: row.id,
    request: { ...row, preset: undefined },
    kind: 'orbiter-reattach',
    resumeHandle: resumeHandleOf(row),
    overrides: row.overrides,
  })
  return { sessionId: row.id }
}

/** Sets the time for the next look at Orbiters whose identity or host agent could not be told. */
function scheduleRecheck(room: RecoveryRoom): void {
  const { background, hostAgents, logger, memory } = room
  // Failures without `dueAt` add nothing. With failures due at 12,000 and 15,000, no host check
  // and the clock at 10,000, the timer waits 2,000 ms.
  const failures = [...memory.identityFailures].flatMap(([, failure]) => ('dueAt' in failure ? [failure.dueAt] : []))
  const dueAt = Math.min(...failures, hostAgents.nextCheckAt())
  if (dueAt === Infinity) return
  const timer = setTimeout(
    () => {
      recoverOrbiterSessions(room).catch((err: unknown) => logger.warn('orbiter recovery failed', { err }))
    },
    Math.max(0, dueAt - Date.now()),
  ).unref()
  background.defer(() => clearTimeout(timer))
}
