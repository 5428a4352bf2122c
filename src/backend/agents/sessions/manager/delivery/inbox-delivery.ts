import { CodedError } from '#common/server/coded-error.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { effectiveStrategy } from '#backend/agents/adapters/strategies.ts'
import type { ManagerContext } from '../manager-context.ts'
import { later, mayGoOn } from '../ownership.ts'
import { isResumable } from '../reconnect/resumable.ts'
import { handToChat } from './hand-to-chat.ts'
import { sendPrompt } from './send-prompt.ts'

/** An empty prompt that makes the agent look at its inbox. */
export async function deliverInboxPointer(context: ManagerContext, id: string): Promise<string> {
  const { live, memory, operations } = context
  // Where the session stands is known only once its stop or its start is over.
  while (memory.sleepingStops.has(id) || operations.has(id, 'spawn')) {
    if (memory.inboxDeliveries.has(id)) return 'skipped'
    const isAsleep = memory.sleepingStops.has(id)
    memory.inboxDeliveries.add(id)
    try {
      await operations.whenSettled(id, [isAsleep ? 'stop' : 'spawn'])
    } finally {
      memory.inboxDeliveries.delete(id)
    }
    if (isAsleep && memory.sleepingStops.has(id)) return 'skipped'
  }
  const terminal = live.terminal.get(id)
  if (terminal) return terminal.wakeForInbox()
  const chat = live.acp.get(id)
  return chat ? wakeLiveChat(context, chat) : deliverToStoredSession(context, id)
}

const obstacles = ['restart', 'stop'] as const

function canBeWoken(session: AcpAgentSession): boolean {
  const state = session.inboxWakeState()
  return session.hasWorkspaceMcp() && (state === 'closed' ? session.inboxWakeAfterFailure() : state) === 'idle'
}

async function wakeLiveChat(context: ManagerContext, session: AcpAgentSession): Promise<'dispatched' | 'skipped'> {
  const { launching, memory } = context
  const { id, adapterId, accountId } = session
  const isFree = () => mayGoOn(context, id, session, obstacles) && canBeWoken(session)
  if (!isFree() || memory.inboxDeliveries.has(id)) return 'skipped'
  memory.inboxDeliveries.add(id)
  let delivery
  try {
    if (accountId !== null) await launching.accounts.awaitReady(adapterId, accountId)
    if (!isFree()) return 'skipped'
    delivery = handToChat(context, session, '', { inboxOnly: true }).delivery
  } finally {
    memory.inboxDeliveries.delete(id)
  }
  return (await delivery).dispatched ? 'dispatched' : 'skipped'
}

/** A session that was stopped on purpose is not started for its inbox. */
export function canWakeStored(context: ManagerContext, id: string): boolean {
  const row = context.db.getSessionMetadata(id)
  return row !== undefined && row.lastState !== 'terminated' && isResumable(context, row) && readsInbox(context, id)
}

async function deliverToStoredSession(context: ManagerContext, id: string): Promise<'dispatched' | 'skipped'> {
  const { memory } = context
  if (!canWakeStored(context, id) || memory.inboxDeliveries.has(id)) return 'skipped'
  memory.inboxDeliveries.add(id)
  let outcome: string | undefined
  try {
    await sendPrompt(context, id, '', [], undefined, { inboxOnly: true, onInboxOutcome: (told) => (outcome = told) })
  } finally {
    memory.inboxDeliveries.delete(id)
  }
  return outcome === 'sent' ? 'dispatched' : 'skipped'
}

function readsInbox({ db, inbox, launching }: ManagerContext, id: string): boolean {
  const row = db.getSessionMetadata(id)
  const adapter = row && launching.getAdapterMap().get(row.adapterId)
  return (
    row !== undefined && adapter !== undefined && inbox.readsInbox(adapter, effectiveStrategy(adapter, row.strategy))
  )
}

/** The person wants the agent to look into its inbox now. Answers what became of that. */
export async function readInboxNow(context: ManagerContext, id: string): Promise<string> {
  const { db, inbox, live, memory } = context
  if (inbox.unreadCount(id) === 0) return 'nothing-unread'
  const isUnderWay = memory.inboxReads.has(id) || memory.inboxDeliveries.has(id) || live.get(id)?.inboxWakeInFlight()
  if (isUnderWay) return 'already-on-its-way'
  if (db.getSessionMetadata(id) && !readsInbox(context, id)) {
    throw new CodedError('inbox_unreadable', 'This agent can’t read its inbox the way it runs now.', {
      kind: 'conflict',
    })
  }
  let outcome = 'nothing-unread'
  memory.inboxReads.add(id)
  try {
    inbox.rearm(id)
    const onInboxOutcome = (told: string) => void (outcome = told)
    await sendPrompt(context, id, '', [], undefined, { composer: true, inboxOnly: true, onInboxOutcome })
    return outcome
  } finally {
    memory.inboxReads.delete(id)
    later(context, id, () => inbox.recheckOwedWake(id))
  }
}
