import type { LogEntry } from '#backend/storage/session-log/message-chunks.ts'
import type { PromptHoldDetail } from '#common/session/updates.ts'
import { Gate } from '../gate.ts'
import { scheduleNext } from './prompt-dispatch.ts'
import { announceQueued } from './prompt-queue.ts'
import type { QueuedPromptEntry } from './queued-prompt.ts'
import type { RestoredSession } from '../session-launch.ts'
import type { ChatSession } from '../state.ts'
import { currentHold } from '../turn/usage-limits.ts'
import { resolveRelay } from '../work/subagent-relay.ts'

/** Takes over the prompts that waited when the last object of the session ended. */
export function restoreQueue(session: ChatSession, queuedPrompts: RestoredSession['queuedPrompts'] = []): void {
  const held = heldPromptsOf(session.persistedUpdates)
  session.pendingPrompts = queuedPrompts.map((prompt): QueuedPromptEntry => {
    const { promptId, origin, quotaHold } = prompt
    const notSent = held.get(promptId)
    return {
      ...prompt,
      // No agent is started for an account that is signed out.
      status: notSent && !notSent.untilSignIn ? 'held' : 'pending',
      ...(notSent && { notSent }),
      queueRow: true,
      ...(quotaHold && { awaitingOwnQuotaCheck: true }),
      ...(origin?.kind === 'subagent' && { relay: {} }),
    }
  })
  const firstHeld = session.pendingPrompts.find(({ status }) => status === 'held')
  if (firstHeld) {
    session.heldGate = new Gate()
    session.heldRestoreId = firstHeld.notSent?.restoreId
  }
  const hold = session.pendingPrompts.find(({ quotaHold }) => quotaHold)?.quotaHold
  const isOver = hold?.releaseAt != null && hold.releaseAt <= Date.now()
  // A limit may end before its time. Nobody would open the gate for one that ended while the session didn't run.
  if (hold && !isOver && currentHold(session)) session.quotaHoldState = { gate: new Gate(), value: hold }
}

/** Schedules the restored prompts, behind a turn that may still run. */
export function scheduleRestored(session: ChatSession): void {
  // Whatever came since has somebody who waits for it, and its own place on the chain.
  for (const entry of session.pendingPrompts) {
    if (entry.status === 'pending' && entry.notSent) {
      entry.notSent = undefined
      announceQueued(session, entry)
    }
    if (entry.earlyDelivery) continue
    if (entry.relay) void resolveRelay(session, entry).then(() => scheduleNext(session))
    else scheduleNext(session)
  }
}

/**
 * Finds the stored prompts that were held, and why. Their rows don't say so, but the log does, as long as it tells
 * nothing of them since.
 */
export function heldPromptsOf(updates: readonly LogEntry[]): Map<string, PromptHoldDetail> {
  const held = new Map<string, PromptHoldDetail>()
  for (const { update } of updates) {
    if (update.type === 'prompts_held') for (const id of update.promptIds) held.set(id, update.detail)
    else if (update.type === 'user_prompt' && update.promptId) held.delete(update.promptId)
    else if (update.type === 'prompt_dropped' || update.type === 'prompt_queued') held.delete(update.promptId)
  }
  return held
}
