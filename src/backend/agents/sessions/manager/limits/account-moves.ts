import { isBusy } from '#common/session/state.ts'
import { traceOperation } from '#backend/foundation/logging/trace-operation.ts'
import type { LimitCutoff } from '#backend/storage/tables/session-facts.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import type { StoredPendingPrompt } from '#common/session/pending-prompts.ts'
import type { SessionNotice } from '#common/session/updates.ts'
import { runsInTerminal } from '../records/resumable.ts'
import { replaceAgent } from '../registry/replace-agent.ts'
import type { StopWatch } from '../registry/session-operations.ts'
import { assertNoUnsentWords } from '../registry/unsent-words.ts'
import { SessionBusyError, SessionNotFoundError } from '../session-errors.ts'
import { checkAccountMove } from './account-check.ts'
import { accountHoldOf } from './account-hold.ts'
import { cutOffPromptOf, handContinuationToTerminal } from './cut-off-work.ts'
import type { LimitsRoom } from './limits-room.ts'

export interface AccountMoveOptions {
  /** `automatic` after a usage limit; everything else is somebody's decision. */
  trigger?: string
  /** After the move, the agent takes up the work that was cut off. */
  resumeWork?: boolean
  /** Stops a session that is at work; without it, such a session is not moved. */
  stopLiveWork?: boolean
  /** A session that is busy only with prompts that wait for a usage limit counts as idle. */
  holdParkedIsIdle?: boolean
  /** The session is moved only while it still has this account. */
  fromAccountId?: string | null
  /** The last back end had begun with the move, and may have done most of it. */
  isResumed?: boolean
}

interface BegunMove {
  sessionId: string
  accountId: string | null
  options: AccountMoveOptions
}

export interface AccountMoveResult {
  sessionId: string
  releasedHeldPrompts: number
  resumedWork: boolean
}

/** Goes on with a conversation under another account of the same agent. */
export async function continueSessionAs(
  room: LimitsRoom,
  id: string,
  accountId: string | null,
  options: AccountMoveOptions = {},
): Promise<AccountMoveResult> {
  const { db, operations } = room
  const row = db.getSessionMetadata(id)
  if (!row) throw new SessionNotFoundError(id)
  const stops = operations.watchStops(id)
  try {
    return await moveSession(room, id, await checkAccountMove(room, row, accountId), { ...options, stops })
  } finally {
    stops.release()
  }
}

/** Finishes the moves that were cut off by the end of the last back end. */
export async function resumeAccountMoves(room: LimitsRoom): Promise<void> {
  const { db, logger, operations } = room
  const resume = async ({ sessionId, accountId, options }: BegunMove, begunId: string) => {
    try {
      await continueSessionAs(room, sessionId, accountId, { ...options, isResumed: true })
    } catch (err) {
      logger.warn('an account move that was cut off could not go on', { sessionId, err })
      if (!operations.isShuttingDown && !db.isClosed()) db.endBegunWork(begunId)
    }
  }
  await Promise.all(db.listCutOffWork<BegunMove>('account-move').map(({ id, details }) => resume(details, id)))
}

/** Moves a session to an account that was found fit. */
export async function moveSession(
  room: LimitsRoom,
  id: string,
  accountId: string | null,
  options: AccountMoveOptions & { stops: StopWatch },
): Promise<AccountMoveResult> {
  const { trigger = 'user', resumeWork = false, stopLiveWork = false, holdParkedIsIdle, stops } = options
  const { db, launching, logger, operations, stream, track } = room
  const begunId = `account-move ${id}`
  const kept = { trigger, resumeWork, stopLiveWork, holdParkedIsIdle }
  db.noteBegunWork('account-move', begunId, { sessionId: id, accountId, options: kept } satisfies BegunMove)
  try {
    const moved = await traceOperation(logger, 'continue-as', { sessionId: id, stopLiveWork }, (trace) => {
      const gatePassed = trace.measure('move.gate-wait')
      return replaceAgent(operations, id, 'move', async () => {
        gatePassed()
        const reconnected = trace.measure('move.await-reconnect')
        // Never for a reconnect that was only asked for: it stands behind this move.
        await operations.unlessItWaits(id, operations.whenSettled(id, ['reconnect']))
        reconnected()
        operations.begin(id, 'account-move', { accountId })
        return takeOver(room, id, accountId, { ...options, trigger })
      })
    })
    if (!moved) return { sessionId: id, releasedHeldPrompts: 0, resumedWork: false }
    const { releasedHeldPrompts, cutoff, row, carriesWork } = moved
    if (releasedHeldPrompts > 0) await launching.quotaHolds.releaseSession(id, 'account_moved')
    const mayResume = resumeWork && cutoff !== undefined && !stops.stopped()
    const resumedWork = carriesWork || (mayResume && (await resumeCutOffWork(room, row, cutoff)))
    track?.('sessionAccountMoved', { adapterId: row.adapterId, trigger, resumedWork })
    return { sessionId: id, releasedHeldPrompts, resumedWork }
  } finally {
    operations.drop(id, 'account-move')
    stream.reportHeldEnd(id)
    if (!operations.isShuttingDown && !db.isClosed()) db.endBegunWork(begunId)
  }
}

interface TakenOver {
  row: SessionMetadata
  /** How many prompts no longer wait for a usage limit. */
  releasedHeldPrompts: number
  /** The work that the agent may still have to take up again. */
  cutoff?: LimitCutoff
  /** The new agent has gone on with that work at once. */
  carriesWork?: boolean
}

/**
 * Ends the agent and starts it again under the other account, with the queue that it had. Undefined when the session
 * stayed.
 */
async function takeOver(
  room: LimitsRoom,
  id: string,
  accountId: string | null,
  options: AccountMoveOptions & { trigger: string; stops: StopWatch },
): Promise<TakenOver | undefined> {
  const { trigger, resumeWork, stopLiveWork, holdParkedIsIdle = false, isResumed, stops } = options
  const { db, live, reconnecting } = room
  const row = db.getSessionMetadata(id)
  if (!row) throw new SessionNotFoundError(id)
  const { accountId: fromAccountId, limitCutoff: cutoff } = row
  const entry = live.get(id)
  if (entry && accountId === fromAccountId) return isResumed ? { row, releasedHeldPrompts: 0, cutoff } : undefined
  if (options.fromAccountId !== undefined && options.fromAccountId !== fromAccountId) return undefined
  if (!stopLiveWork && isAtWork(room, id, holdParkedIsIdle)) throw new SessionBusyError()
  // Nobody may be there to answer when a usage limit moves it.
  if (!stopLiveWork && trigger !== 'automatic') assertNoUnsentWords(room, id)
  if (!(await reconnecting.endAgent(id, stops))) return undefined

  const move = { fromAccountId, toAccountId: accountId, trigger }
  const queue = db.getSessionPendingPrompts(id)
  const held = queue.filter(({ quotaHold }) => quotaHold)
  // A move that failed may have left it in the queue.
  const work = cutoff && { ...cutoff, requeued: cutoff.requeued || queue.some((prompt) => prompt.limitContinue) }
  const firstPrompt = resumeWork && work && !runsInTerminal(room, row) ? cutOffPromptOf(work) : undefined
  db.transaction(() => {
    db.updateSessionMetadata(id, {
      accountId,
      lastAccountMove: { ...move, at: Date.now(), ...(cutoff && { limitAt: cutoff.at }) },
    })
    // The limit that they wait for is that of the other account.
    if (held.length > 0) {
      db.replaceSessionPendingPrompts(
        id,
        queue.map((prompt) => ({ ...prompt, quotaHold: undefined })),
      )
    }
  })
  try {
    await reconnecting.reconnectNow(id, undefined, { stops, firstPrompt })
  } catch (err) {
    putBack(room, row, queue)
    throw err
  }
  if (accountId !== fromAccountId) {
    recordAccountMoveRow(room, row.adapterId, id, { kind: 'account_moved', ...move })
    room.accounts.noteMove({ adapterId: row.adapterId, sessionId: id, ...move })
  }
  if (!firstPrompt) return { row, releasedHeldPrompts: held.length, cutoff: work }
  db.setSessionLimitCutoff(id, null)
  return { row, releasedHeldPrompts: held.length, carriesWork: true }
}

/** Returns a session that the other account could not take. Its prompts wait for the limit of its own account again. */
function putBack(room: LimitsRoom, row: SessionMetadata, queue: readonly StoredPendingPrompt[]): void {
  const { db, live } = room
  const { id, accountId, lastAccountMove = null } = row
  const holds = new Map(queue.map(({ promptId, quotaHold }) => [promptId, quotaHold]))
  db.transaction(() => {
    db.updateSessionMetadata(id, { accountId, lastAccountMove })
    const waiting = db.getSessionPendingPrompts(id)
    db.replaceSessionPendingPrompts(
      id,
      waiting.map((prompt) => ({ ...prompt, quotaHold: holds.get(prompt.promptId) })),
    )
  })
  const hold = accountHoldOf(room, row)
  // The object of the failed start has the queue too, and stores it again.
  if (hold) live.acp.get(id)?.applyQuotaHold(hold)
}

function isAtWork({ live }: LimitsRoom, id: string, holdParkedIsIdle: boolean): boolean {
  const state = live.get(id)?.session.state
  const chat = live.acp.get(id)
  if (chat?.hasBackgroundWork()) return true
  const isOnlyHeld = state === 'running' && chat?.quotaHoldState != null && !chat.inFlightPrompt
  return state !== undefined && isBusy(state) && !(holdParkedIsIdle && isOnlyHeld)
}

/** Has the new agent take up the work that was cut off, and notes that, so that the next move doesn't do so again. */
async function resumeCutOffWork(room: LimitsRoom, row: SessionMetadata, cutoff: LimitCutoff): Promise<boolean> {
  const { db, delivery, logger } = room
  const { id } = row
  try {
    const prompt = cutOffPromptOf(cutoff)
    const isInTerminal = runsInTerminal(room, row)
    if (!isInTerminal && prompt) await delivery.sendPrompt(id, prompt)
    const isResumed = isInTerminal ? (await handContinuationToTerminal(room, id)) === 'delivered' : Boolean(prompt)
    if (isResumed || cutoff.requeued) db.setSessionLimitCutoff(id, null)
    return isResumed
  } catch (err) {
    logger.warn('continue-as: the cut-off work was not picked up', { sessionId: id, err })
    return false
  }
}

type AccountMoveNotice = Extract<SessionNotice, { kind: 'account_moved' }>

/** Adds the move to the session's transcript, if it has one. */
export function recordAccountMoveRow(room: LimitsRoom, adapterId: string, id: string, notice: AccountMoveNotice): void {
  const { db, live, logger, stream } = room
  if (!live.acp.has(id) && !db.hasSessionUpdates(id)) return
  try {
    const message = accountMoveMessage(room, adapterId, notice)
    stream.recordUpdates(id, [{ type: 'status', state: 'idle', message, notice }])
  } catch (err) {
    logger.warn('account move row not stored', { sessionId: id, err })
  }
}

function accountMoveMessage(
  { accounts }: LimitsRoom,
  adapterId: string,
  { fromAccountId, toAccountId, trigger }: AccountMoveNotice,
): string {
  const known = accounts.list(adapterId)
  const labelOf = (accountId: string | null) => known.find(({ id }) => id === accountId)?.label
  const [from, to] = [labelOf(fromAccountId), labelOf(toAccountId)]
  const message = !to ? 'Switched accounts' : from ? `Switched from ${from} to ${to}` : `Switched to ${to}`
  return trigger === 'automatic' ? `${message} after a usage limit.` : `${message}.`
}
