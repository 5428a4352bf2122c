/*
 * Wakes a session's agent for its inbox by sending a prompt with empty text. A wake first waits
 * for a running stop or start, then takes one of three ways: the live terminal, the live chat, or
 * a start of the stored session through sendPrompt. The user's own request goes through
 * readInboxNow, which reports what became of it. Both mark the session in the shared operations
 * while they work, and those marks keep a second wake from running beside the first.
 */
import { effectiveStrategy } from '#backend/agents/adapters/strategies.ts'
import type { AcpAgentSession } from '#backend/agents/sessions/chat/agent-session.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { mayStartByItself } from '../records/resumable.ts'
import { later, mayGoOn } from '../registry/ownership.ts'
import type { DeliveryRoom } from './delivery-room.ts'
import { sendPrompt } from './send-prompt.ts'

/** Sends an empty prompt that makes the agent look at its inbox. */
export async function deliverInboxPointer(room: DeliveryRoom, id: string): Promise<string> {
  const { live, operations, reconnecting } = room
  await reconnecting.replaceOutdatedAgent(id)
  // Where the session stands is known only once its stop or its start is over.
  while (operations.has(id, 'sleep') || operations.has(id, 'spawn')) {
    // Another wake already waits for this session, so this one gives way instead of sending a
    // second pointer.
    if (operations.has(id, 'inbox-delivery')) return 'skipped'
    const isAsleep = operations.has(id, 'sleep')
    operations.begin(id, 'inbox-delivery')
    try {
      await operations.whenSettled(id, [isAsleep ? 'stop' : 'spawn'])
    } finally {
      // Has to be dropped before the paths below run: they skip when they find this mark, and
      // would trip over our own.
      operations.drop(id, 'inbox-delivery')
    }
    // A session still marked as asleep after its stop has settled is given up. After a start, the
    // loop looks again instead.
    if (isAsleep && operations.has(id, 'sleep')) return 'skipped'
  }
  const terminal = live.terminal.get(id)
  if (terminal) return terminal.wakeForInbox()
  const chat = live.acp.get(id)
  return chat ? wakeLiveChat(room, chat) : deliverToStoredSession(room, id)
}

const obstacles = ['restart', 'stop'] as const

/**
 * For a closed session the state after its failure decides: 'closed' with 'idle' after the failure
 * can be woken, 'closed' with 'busy' can't.
 */
function canBeWoken(session: AcpAgentSession): boolean {
  const state = session.inboxWakeState()
  return session.hasWorkspaceMcp() && (state === 'closed' ? session.inboxWakeAfterFailure() : state) === 'idle'
}

async function wakeLiveChat(room: DeliveryRoom, session: AcpAgentSession): Promise<'dispatched' | 'skipped'> {
  const { launching, operations, prompts } = room
  const { id, adapterId, accountId } = session
  // A function, not a value, because the answer is needed twice: the session may change hands or
  // become busy while the account is awaited.
  const isFree = () => mayGoOn(room, id, session, obstacles) && canBeWoken(session)
  if (!isFree() || operations.has(id, 'inbox-delivery')) return 'skipped'
  operations.begin(id, 'inbox-delivery')
  let delivery
  try {
    if (accountId !== null) await launching.accounts.awaitReady(adapterId, accountId)
    if (!isFree()) return 'skipped'
    delivery = prompts.handToChat(session, { text: '', inboxOnly: true }).delivery
  } finally {
    // The mark covers only the handing over. Whether the prompt was dispatched is awaited after it
    // is gone.
    operations.drop(id, 'inbox-delivery')
  }
  return (await delivery).dispatched ? 'dispatched' : 'skipped'
}

/**
 * Whether a resting session may be started for its inbox: not when it was stopped on purpose, nor when its task is
 * archived.
 */
export function canWakeStored(room: DeliveryRoom, id: string): boolean {
  const row = room.db.getSessionMetadata(id)
  return row !== undefined && row.lastState !== 'terminated' && mayStartByItself(room, row) && readsInbox(room, id)
}

async function deliverToStoredSession(room: DeliveryRoom, id: string): Promise<'dispatched' | 'skipped'> {
  const { operations } = room
  if (!canWakeStored(room, id) || operations.has(id, 'inbox-delivery')) return 'skipped'
  operations.begin(id, 'inbox-delivery')
  let outcome: string | undefined
  try {
    // The outcome stays undefined unless sendPrompt reports one, and anything but 'sent' counts as
    // skipped.
    await sendPrompt(room, id, { text: '', inboxOnly: true, onInboxOutcome: (told) => (outcome = told) })
  } finally {
    operations.drop(id, 'inbox-delivery')
  }
  return outcome === 'sent' ? 'dispatched' : 'skipped'
}

function readsInbox({ db, inbox, launching }: DeliveryRoom, id: string): boolean {
  const row = db.getSessionMetadata(id)
  const adapter = row && launching.getAdapterMap().get(row.adapterId)
  return (
    row !== undefined && adapter !== undefined && inbox.readsInbox(adapter, effectiveStrategy(adapter, row.strategy))
  )
}

/** Has the agent look into its inbox now, because the person wants it. Answers what became of that. */
export async function readInboxNow(room: DeliveryRoom, id: string): Promise<string> {
  const { db, inbox, live, operations } = room
  if (inbox.unreadCount(id) === 0) return 'nothing-unread'
  const isUnderWay =
    operations.has(id, 'inbox-read') || operations.has(id, 'inbox-delivery') || live.get(id)?.inboxWakeInFlight()
  if (isUnderWay) return 'already-on-its-way'
  // An id without stored metadata passes this check and is left to sendPrompt.
  if (db.getSessionMetadata(id) && !readsInbox(room, id)) {
    throw new CodedError('inbox_unreadable', 'This agent can’t read its inbox the way it runs now.', {
      kind: 'conflict',
    })
  }
  // Also the answer when sendPrompt finishes without reporting an outcome.
  let outcome = 'nothing-unread'
  operations.begin(id, 'inbox-read')
  try {
    inbox.rearm(id)
    const onInboxOutcome = (told: string) => void (outcome = told)
    await sendPrompt(room, id, { text: '', composer: true, inboxOnly: true, onInboxOutcome })
    return outcome
  } finally {
    operations.drop(id, 'inbox-read')
    // Asked for after the mark is dropped, and after a failed send too, so that a wake still owed
    // gets another look.
    later(room, id, () => inbox.recheckOwedWake(id))
  }
}
