import { randomUUID } from 'node:crypto'
import type { PendingPromptRow } from '#common/session/pending-prompts.ts'
import type {
  PromptDroppedUpdate,
  PromptHoldDetail,
  PromptQueuedUpdate,
  SessionUpdate,
} from '#common/session/updates.ts'
import { Gate } from '../gate.ts'
import type { EarlyDelivery, QueuedPromptEntry, TransferredPrompt } from './queued-prompt.ts'
import { emitUpdate, publishState, runEffect } from '../stream.ts'
import type { ChatSession } from '../state.ts'

/** The queue of prompts: what waits, what became of it, and what of it is stored. `prompt-dispatch.ts` sends them. */

export const isParked = ({ status }: QueuedPromptEntry) => status === 'pending' || status === 'held'
/** Whether a prompt is still to be sent, and nobody has begun to. */
export const isWaiting = (session: ChatSession, entry: QueuedPromptEntry) =>
  entry.status === 'pending' && session.pendingPrompts.includes(entry)
export const parkedPrompts = (session: ChatSession) => session.pendingPrompts.filter(isParked)

/**
 * Announces a queued prompt. One that was held back is announced again only when it is to be sent: `heldPromptsOf`
 * relies on that.
 */
export function announceQueued(session: ChatSession, entry: QueuedPromptEntry): void {
  if (entry.inboxWake || (entry.status === 'held' && entry.queueRow)) return
  entry.queueRow = true
  emitUpdate(session, queuedUpdate(entry))
}

function queuedUpdate(entry: QueuedPromptEntry): PromptQueuedUpdate {
  const { promptId, text, attachments, origin, quotaHold, limitContinue, turnRetry, afterTurn } = entry
  return {
    type: 'prompt_queued',
    promptId,
    text,
    ...(attachments && { attachments }),
    ...(origin && { origin }),
    ...(quotaHold && { quotaHold }),
    ...(limitContinue && { limitContinue }),
    ...(turnRetry && { turnRetry }),
    ...(afterTurn && { waitsForTurnEnd: true }),
  }
}

/** Takes a parked prompt out of the queue for good. */
export function dropEntry(session: ChatSession, entry: QueuedPromptEntry, reason: string): void {
  if (!isParked(entry)) return
  if (entry.quotaHold) {
    const cause = reason === 'delivered' ? 'delivered' : 'dropped'
    runEffect(session, () =>
      session.callbacks.onQuotaHoldChange(session.id, entry.promptId, { change: 'released', cause }),
    )
  }
  entry.status = 'dropped'
  entry.dropReason = reason
  entry.handOver = undefined
  leaveQueue(session, entry)
  session.transport.persistRecovery()
  if (!entry.inboxWake) emitUpdate(session, { type: 'prompt_dropped', promptId: entry.promptId, reason })
  if (reason !== 'delivered') settleDelivery(session, entry, { dispatched: false })
  openHeldGateWhenFree(session)
}

/** Takes back a parked prompt. False when it is no longer in the queue. */
export function takeBackPrompt(session: ChatSession, promptId: string, reason: string): boolean {
  const entry = parkedPrompts(session).find((parked) => parked.promptId === promptId)
  // The agent may have it already, which only its answer tells.
  if (entry?.handOver) entry.handOver.dropReason = reason
  else if (entry) dropEntry(session, entry, reason)
  return entry !== undefined
}

export function leaveQueue(session: ChatSession, entry: QueuedPromptEntry): void {
  session.pendingPrompts = session.pendingPrompts.filter((other) => other !== entry)
}

/** Tells the sender what became of a prompt, once that is stored. */
export function settleDelivery(session: ChatSession, entry: QueuedPromptEntry, delivery: EarlyDelivery): void {
  runEffect(session, () => entry.earlyDelivery?.resolve(delivery))
}

/** Tells the senders of prompts that stay behind that this session doesn't send them. */
export function releaseSenders(session: ChatSession): void {
  for (const entry of parkedPrompts(session)) entry.earlyDelivery?.resolve({ dispatched: false })
}

/**
 * Makes a prompt as if it had never been sent: the agent never got it, though the transcript shows it. What was sent in
 * its place becomes its content.
 */
export const asUnsent = (entry: QueuedPromptEntry): QueuedPromptEntry =>
  Object.assign(entry, entry.merged, { merged: undefined, queueRow: false })

/** Holds prompts whose sending has failed. They wait in front of the queue until the user sends or discards them. */
export function holdBatch(session: ChatSession, batch: readonly QueuedPromptEntry[], detail: PromptHoldDetail): void {
  const [head] = batch
  const isEmptyWake = ({ inboxWake, text, attachments }: QueuedPromptEntry) =>
    inboxWake && text === '' && !attachments?.length
  for (const entry of batch.filter(isEmptyWake)) {
    if (entry !== head) settleDelivery(session, entry, { dispatched: false })
    dropEntry(session, entry, 'error')
  }
  const held = batch.filter((entry) => !isEmptyWake(entry))
  if (held.length === 0) return

  session.pendingPrompts = [...held, ...session.pendingPrompts.filter((entry) => !held.includes(entry))]
  session.heldGate ??= new Gate()
  session.heldRestoreId = randomUUID()
  const fullDetail = { ...detail, restoreId: session.heldRestoreId }
  for (const entry of held) {
    entry.status = 'held'
    entry.dropReason = undefined
    entry.notSent = fullDetail
    entry.inboxWake = false
    if (!entry.queueRow) announceQueued(session, entry)
    if (entry !== head) settleDelivery(session, entry, { dispatched: false })
  }
  emitUpdate(session, { type: 'prompts_held', promptIds: held.map(({ promptId }) => promptId), detail: fullDetail })
  session.transport.persistRecovery()
  publishState(session)
}

const heldPrompts = (session: ChatSession) => session.pendingPrompts.filter(({ status }) => status === 'held')

function requireHeldBatch(session: ChatSession, restoreId: string, promptIds?: readonly string[]): QueuedPromptEntry[] {
  const held = heldPrompts(session)
  const isSame =
    held.length > 0 &&
    session.heldRestoreId === restoreId &&
    (!promptIds ||
      (promptIds.length === held.length && held.every(({ promptId }, index) => promptId === promptIds[index])))
  if (!isSame) throw new Error('Held prompt batch changed before confirmation')
  return held
}

/** Discards a held batch for the user. `store` writes the rows that tell of it before anything else happens. */
export function retireHeldPrompts(
  session: ChatSession,
  restoreId: string,
  promptIds: readonly string[],
  store: (rows: { update: PromptDroppedUpdate; at: string }[]) => void,
): void {
  const held = requireHeldBatch(session, restoreId, promptIds)
  session.updates.flush()
  const at = new Date().toISOString()
  const rows = held.map(({ promptId }) => ({
    update: { type: 'prompt_dropped', promptId, reason: 'removed' } satisfies PromptDroppedUpdate,
    at,
  }))
  store(rows)
  for (const entry of held) {
    entry.status = 'dropped'
    entry.dropReason = 'removed'
    leaveQueue(session, entry)
    settleDelivery(session, entry, { dispatched: false })
  }
  session.transport.persistRecovery()
  publishStored(session, rows)
  openHeldGateWhenFree(session)
  publishState(session)
}

/** Announces entries that are in the stored log already. */
export function publishStored(session: ChatSession, rows: readonly { update: SessionUpdate; at: string }[]): void {
  // Text that was still gathered isn't stored, and goes first.
  session.updates.flush()
  session.publishesStored = true
  try {
    for (const { update, at } of rows) session.updates.emitVerbatim(update, at)
  } finally {
    session.publishesStored = false
  }
}

/** Makes a held batch ready to be sent again; the caller then lets the queue go on. */
export function reviveHeldPrompts(session: ChatSession, restoreId: string): QueuedPromptEntry[] {
  const held = requireHeldBatch(session, restoreId)
  for (const entry of held) {
    entry.status = 'pending'
    entry.notSent = undefined
    announceQueued(session, entry)
  }
  openHeldGateWhenFree(session)
  session.transport.persistRecovery()
  publishState(session)
  return held
}

function openHeldGateWhenFree(session: ChatSession): void {
  if (!session.heldGate || heldPrompts(session).length > 0) return
  session.heldGate.open()
  session.heldGate = undefined
  session.heldRestoreId = undefined
}

/** Takes out the whole queue, to hand it to another session. */
export function extractQueuedPrompts(session: ChatSession): TransferredPrompt[] {
  if (session.orbiterRecoveryInvalidated) throw session.orbiterRecoveryInvalidated
  const parked = parkedPrompts(session)
  releaseSenders(session)
  const transferred = pendingPromptRows(session).map(({ position: _position, ...prompt }) => prompt)
  for (const entry of parked) {
    entry.status = 'transferred'
    leaveQueue(session, entry)
  }
  openHeldGateWhenFree(session)
  publishState(session)
  return transferred
}

/** The queue as it is stored. Inbox wakes are left out: whoever sent them does so again. */
export function pendingPromptRows(session: ChatSession): PendingPromptRow[] {
  return parkedPrompts(session)
    .filter(({ inboxWake }) => !inboxWake)
    .map((entry, position) => {
      const { promptId, text, attachments, quotaHold, origin, limitResends, turnRetry } = entry
      return {
        promptId,
        position,
        text,
        ...(attachments && { attachments }),
        ...(quotaHold && { quotaHold }),
        ...(origin && { origin }),
        ...(limitResends !== undefined && { limitResends }),
        ...(entry.limitContinue && { limitContinue: true as const }),
        ...(entry.limitResent && { limitResent: true as const }),
        ...(entry.afterTurn && { afterTurn: true as const }),
        ...(turnRetry && { turnRetry: { attempt: turnRetry.attempt } }),
      }
    })
}
