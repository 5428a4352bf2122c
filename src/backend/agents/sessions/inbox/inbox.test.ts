/*
 * Drives the inbox service against a test database, with a mocked port in place of the sessions,
 * and checks when a session is woken, what the sender is told of it and what is stored. Most tests
 * follow one path: an appended item asks the port for the session's status, may send a pointer,
 * and is owed until the agent is told of it. What a session does comes in as reported state
 * changes, which can themselves set off a wake. Wakes settle asynchronously, so a zero-length
 * sleep between steps often decides which phase the next step meets. A second inbox opened on the
 * same database plays a restart.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { SessionState } from '#common/session/state.ts'
import type { InboxWakePort, InboxWakeStatus } from '#backend/agents/sessions/manager/ports/session-inbox.ts'
import { createUnattendedQueue } from '#backend/agents/unattended/unattended-queue.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openTestDatabase } from '#backend/storage/tables/testing/test-database.ts'
import type { InboxLimits } from './inbox-limits.ts'
import { createInboxService, InboxRecipientMissingError, type NewInboxMessage } from './inbox-service.ts'
import type { InboxPayload } from './payloads.ts'

/** A database in which `parent` has started `child`. */
function storeSessions(...others: string[]) {
  const fixture = openTestDatabase()
  onTestFinished(() => fixture[Symbol.dispose]())
  fixture.addSessions('parent', 'child', 'other', ...others)
  const started = { fromId: 'parent', toId: 'child', creatorId: 'parent', sessionId: 'parent', addedBy: 'agent' }
  // This row makes the parent the starter of the child; the last test relies on it when it looks
  // in the parent's inbox for news of the child.
  fixture.database.sessionRelationships.insert({ ...started, kind: 'delegate', reason: null })
  return fixture.database
}

/** An inbox whose sessions do as they are told. */
function openInbox(limits: Partial<InboxLimits> = {}, database = storeSessions(), maxAgents?: number) {
  const { logger } = createRecordingLogger()
  const events = new BackendEventEmitter({ logger })
  const unattended = createUnattendedQueue({ maxAgents, background: new AbortController().signal })
  const service = createInboxService({ database, events, logger, limits, started: Promise.resolve(), unattended })
  onTestFinished(() => service.dispose())
  const statuses = new Map<string, InboxWakeStatus>()
  const sendPointer = vi.fn<InboxWakePort['sendPointer']>(async () => 'dispatched')
  // The port answers idle for any session without an entry in the map, so tests set only the
  // exceptions. That answer is separate from the state reported through `become`: changing one
  // leaves the other as it was.
  service.bindAgent({ status: (id) => statuses.get(id) ?? 'idle', sendPointer, announce: () => {} })
  const { inbox } = service
  const send = (to: string, message: Partial<NewInboxMessage> & { text?: string } = {}) =>
    inbox.append({
      recipientSessionId: to,
      fromSessionId: 'other',
      fromTaskId: null,
      payload: { kind: 'message', text: 'Hi' },
      wake: true,
      ...message,
    })
  const become = (id: string, state: SessionState) => inbox.stateChanged(id, { state, landedQuietly: false })
  return { ...service, database, events, statuses, sendPointer, send, become }
}

test('an idle session is woken at once, and once for all that comes while it is', async () => {
  const { send, sendPointer, inbox, become, database } = openInbox()
  // Holding this promise open keeps the first pointer in its sending phase, which is why the
  // second message is queued behind it rather than woken for.
  const pointer = Promise.withResolvers<string>()
  sendPointer.mockReturnValueOnce(pointer.promise)
  expect([send('parent').wake, send('parent').wake]).toEqual(['woken', 'pointer-queued'])
  // The agent is told of both, and nothing is owed any more.
  const { throughId, unread, block } = inbox.pointerFor('parent')!
  expect([unread, block]).toEqual([2, expect.stringContaining('2 items wait')])
  // Telling the agent while the pointer is still being sent settles that pointer, so its outcome
  // below starts no further wake for the second message.
  inbox.told('parent', throughId)
  pointer.resolve('dispatched')
  await sleep(0)
  become('parent', 'running')
  // The items must be read before the turn ends. A turn that ends with told items still unread
  // makes them owed again, and the rest would then send a second pointer.
  inbox.markRead(
    'parent',
    database.listInboxItems('parent').map(({ id }) => id),
  )
  become('parent', 'idle')
  expect(sendPointer).toHaveBeenCalledTimes(1)
  expect([inbox.pointerFor('parent'), inbox.newsCount('parent')]).toEqual([undefined, 0])
  // The events are listed newest first, hence the reversal. The second arrival stands after the
  // sending because it came while the first pointer was on its way.
  expect(
    database
      .listInboxWakeEvents('parent')
      .map(({ event }) => event)
      .toReversed(),
  ).toEqual(['arrived', 'sent', 'arrived', 'told'])
})

test('what came while a wake was on its way is seen to after it', async () => {
  const { send, sendPointer } = openInbox()
  send('parent')
  send('parent')
  // By now the first sending has ended as dispatched. The second arrival had marked it for another
  // look, and both items are still untold, so a second pointer goes out. Nothing arrives during
  // that one, so the count stays at two.
  await sleep(0)
  // The first came through without a word of whether the agent was told.
  expect(sendPointer).toHaveBeenCalledTimes(2)
})

test.each<{ status: InboxWakeStatus; outcome: string; sentAtRest: number }>([
  { status: 'busy', outcome: 'pointer-queued', sentAtRest: 1 },
  { status: 'dormant', outcome: 'dormant', sentAtRest: 1 },
  { status: 'external', outcome: 'not-woken', sentAtRest: 1 },
])('an item for a session that is $status: $outcome', ({ status, outcome, sentAtRest }) => {
  const { statuses, send, sendPointer, become } = openInbox()
  // With a turn known to be running, a busy answer arranges no timed retry; the end of the turn is
  // what tries again.
  become('parent', 'running')
  statuses.set('parent', status)
  expect(send('parent').wake).toBe(outcome)
  expect(send('parent', { wake: false }).wake).toBe('not-woken')
  expect(sendPointer).not.toHaveBeenCalled()
  // The port has to answer idle before the rest is reported, because the wake is attempted within
  // that very call.
  statuses.set('parent', 'idle')
  become('parent', 'unread')
  expect(sendPointer).toHaveBeenCalledTimes(sentAtRest)
})

test('nobody is woken by what it said itself', () => {
  const { send, sendPointer } = openInbox()
  // An item from the session itself is stored in a wake class of its own, which is not counted
  // among the owed ones, so a later rest would not wake for it either.
  expect(send('parent', { fromSessionId: 'parent' }).wake).toBe('suppressed')
  expect(sendPointer).not.toHaveBeenCalled()
})

test('a wake that does not come through is tried again', async () => {
  const { send, sendPointer } = openInbox({ retryDelaysMs: [1, 1] })
  // The skipped outcome uses up the first delay and the rejection, treated as a failure, the
  // second. The third call gets the default dispatched answer; had it failed too, no delay would
  // be left for another timed try.
  sendPointer.mockResolvedValueOnce('skipped').mockRejectedValueOnce(new Error('gone'))
  send('parent')
  await vi.waitFor(() => expect(sendPointer).toHaveBeenCalledTimes(3))
})

test('a pointer that waits in the agent’s queue counts as told when a turn begins, and is sent again when none does', async () => {
  const { send, sendPointer, become, inbox } = openInbox({ turnGraceMs: 200, retryDelaysMs: [1] })
  // Released means that the agent's queue holds the pointer. If no turn begins within 200 ms of
  // the sending, the pointer expires and is sent again 1 ms later, which gives the second call.
  sendPointer.mockResolvedValue('released')
  send('parent')
  // The short polling interval notices the second call early, while most of its own 200 ms of
  // grace is left for the turn below.
  await vi.waitFor(() => expect(sendPointer).toHaveBeenCalledTimes(2), { interval: 5 })
  expect(inbox.pointerFor('parent')).toBeDefined()
  // This lets the second pointer move on to awaiting its turn. Were it still being sent, the
  // running state would merely be noted, and the agent would count as told only after the sending.
  await sleep(0)
  become('parent', 'running')
  expect(inbox.pointerFor('parent')).toBeUndefined()
})

test('an agent that leaves its inbox unread is told a second time, and not a third', async () => {
  const { send, sendPointer, become, inbox } = openInbox()
  // The agent is told during the call itself, before the sending has ended. The first turn then
  // ends with the item unread, which makes it owed once more; the second ends with the item
  // already marked as retold, so the later turns send nothing.
  sendPointer.mockImplementation(async (id) => {
    inbox.told(id, inbox.pointerFor(id)!.throughId)
    return 'dispatched'
  })
  send('parent')
  for (let turn = 0; turn < 4; turn++) {
    await sleep(0)
    become('parent', 'running')
    become('parent', 'idle')
  }
  expect(sendPointer).toHaveBeenCalledTimes(2)
})

test('two agents can’t wake each other without end, until the user lets them', async () => {
  const { send, sendPointer, database, inbox } = openInbox({ wakesPerSender: 2 })
  await sleep(0)
  const outcomes: string[] = []
  for (let count = 0; count < 4; count++) {
    outcomes.push(send('parent').wake)
    // Without this pause the next message would meet a pointer still being sent and come back as
    // queued, without being counted against the sender.
    await sleep(0)
  }
  // Two wakes use up the allowance of 2. The third message is refused and starts the pause; the
  // fourth finds the pause already in force.
  expect(outcomes).toEqual(['woken', 'woken', 'paused', 'paused'])
  expect(database.getSessionMetadata('parent')?.inboxWakesPausedAt).toBeDefined()
  // Resuming clears both the pause and the counted wakes and tries at once, which makes the third
  // call.
  inbox.resumeWakes('parent')
  expect([sendPointer.mock.calls.length, database.getSessionMetadata('parent')?.inboxWakesPausedAt]).toEqual([
    3,
    undefined,
  ])
})

test('an agent that the user has stopped goes on for nobody else before they write to it, also after a restart', async () => {
  const before = openInbox()
  before.statuses.set('parent', 'busy')
  before.become('parent', 'running')
  before.send('parent')
  before.inbox.noteStopped('parent')
  before.dispose()

  // The new inbox starts with no wakes counted, so what holds the parent back is the stop stored
  // in the session's metadata.
  const { send, sendPointer, become, inbox, database } = openInbox({}, before.database)
  await sleep(0)
  const isPaused = () => database.getSessionMetadata('parent')?.inboxWakesPausedAt !== undefined
  expect([send('parent').wake, isPaused(), sendPointer.mock.calls.length]).toEqual(['paused', true, 0])

  // The user's turn lifts the stop and the pause but sends nothing itself. The one wake comes when
  // the parent rests below, and it covers both waiting messages.
  inbox.notePersonTurn('parent')
  expect(isPaused()).toBe(false)
  become('parent', 'running')
  become('parent', 'idle')
  expect(sendPointer).toHaveBeenCalledOnce()

  await sleep(0)
  inbox.noteStopped('parent')
  // A null sender is exempt from the wake allowance, so the refusal of the plain message below is
  // due to the stop alone. An approval is the user's own decision and passes both the stop and the
  // pause.
  const sendAsSystem = (payload: InboxPayload) => send('parent', { fromSessionId: null, payload }).wake
  expect(sendAsSystem({ kind: 'message', text: 'A check of your pull request has failed.' })).toBe('paused')
  const approval = { approvalId: 'a', status: 'approved', action: 'task-archive', summary: 'Archive the task' } as const
  expect(sendAsSystem({ kind: 'approval', ...approval })).toBe('woken')
})

test('of many that have news at once, no more are woken than may work, and the others in their turn', async () => {
  const names = Array.from({ length: 16 }, (_, at) => `agent-${at}`)
  const database = storeSessions(...names)
  const first = openInbox({}, database, 3)
  const { send, sendPointer, become, inbox } = first
  const atWork = new Set<string>()
  let most = 0
  sendPointer.mockImplementation(async (id) => {
    atWork.add(id)
    most = Math.max(most, atWork.size)
    become(id, 'running')
    return 'dispatched'
  })
  const rest = (id: string) => {
    // Telling comes before the rest, or the rest would find the item still owed and wake the same
    // agent again. The agent also leaves the set first, so that a wake which its rest lets through
    // is not counted on top of it.
    inbox.told(id, inbox.pointerFor(id)!.throughId)
    atWork.delete(id)
    become(id, 'idle')
  }
  await sleep(0)
  // The other 13 are idle as well but get no place, so their wakes wait in line and their senders
  // hear that the pointer is queued.
  expect(names.map((name) => send(name).wake).filter((outcome) => outcome === 'woken')).toHaveLength(3)
  // One that waits for another keeps nobody from being woken, nor does one that asks the user.
  const stop = new AbortController()
  atWork.delete('agent-0')
  void inbox.waitForItems('agent-0', { timeoutMs: 60_000, fromSessionId: 'parent', signal: stop.signal })
  await vi.waitFor(() => expect(sendPointer).toHaveBeenCalledTimes(4))
  stop.abort()
  await sleep(0)
  // Four are now at work, but the maximum is taken only when a wake is sent. It can stay at 3 only
  // if the next agent waits until two have rested: the first rest leaves three, the second leaves
  // two.
  atWork.add('agent-0')
  while (atWork.size > 0) {
    rest([...atWork][0]!)
    await sleep(0)
  }
  expect([sendPointer.mock.calls.map(([id]) => id), most]).toEqual([names, 3])

  send('parent')
  await vi.waitFor(() => expect(atWork).toEqual(new Set(['parent'])))
  first.dispose()
  const next = openInbox({}, database, 1)
  next.become('parent', 'running')
  // The port calls the child idle; it is queued because the parent's running turn, which this
  // inbox did not start, fills the single place.
  expect(next.send('child').wake).toBe('pointer-queued')
  next.become('parent', 'idle')
  await vi.waitFor(() => expect(next.sendPointer).toHaveBeenCalledWith('child'))
})

test('what comes while wakes pause is told when the pause is over', async () => {
  const { send, sendPointer, database, inbox } = openInbox({ wakesPerSender: 1, wakeWindowMs: 150 })
  await sleep(0)
  send('parent')
  await sleep(0)
  expect(send('parent').wake).toBe('paused')
  // The agent has looked into its inbox since, because the user wrote to it.
  inbox.told('parent', inbox.pointerFor('parent')!.throughId)
  inbox.markRead(
    'parent',
    database.listInboxItems('parent').map(({ id }) => id),
  )
  // Telling the agent has cancelled the timer that the second message had set. This arrival sets a
  // new one for what is left of the 150 ms, after which the first wake no longer counts and the
  // pointer goes out.
  expect(send('parent').wake).toBe('paused')
  await vi.waitFor(() => expect(sendPointer).toHaveBeenCalledTimes(2))
})

test('a message to a session that is gone fails', () => {
  const { send } = openInbox()
  expect(() => send('nobody')).toThrow(InboxRecipientMissingError)
})

test('an agent can wait for what it expects', async () => {
  const { inbox, send } = openInbox()
  const wait = (options: object) => inbox.waitForItems('parent', { timeoutMs: 1000, ...options })
  expect(await wait({ timeoutMs: 0 })).toBe('timed-out')
  expect(await wait({ signal: AbortSignal.abort() })).toBe('cancelled')
  const stop = new AbortController()
  // These waits run side by side on one inbox. The third is awaited first so that its timeout has
  // passed before the message comes, and that one message then ends both of the others.
  const waiting = [
    wait({ fromSessionId: 'child' }),
    wait({ drain: stop.signal }),
    wait({ kinds: ['report'], timeoutMs: 1 }),
  ]
  expect(await waiting[2]).toBe('timed-out')
  send('parent', { fromSessionId: 'child' })
  expect(await Promise.all(waiting)).toEqual(['available', 'available', 'timed-out'])
  expect(await wait({ fromSessionId: 'child' })).toBe('available')
  // The child's message is still unread but does not match this sender, so the wait stays open
  // until the drain signal ends it. Draining gives `interrupted`, whereas the plain signal above
  // gives `cancelled`.
  const other = wait({ fromSessionId: 'nobody', drain: stop.signal })
  stop.abort()
  expect(await other).toBe('interrupted')
})

/**
 * A session state is reported for the child, an object is sent by the child to its starter as a
 * payload, and the remaining words are acted out one by one in the loop below.
 */
type Step =
  | SessionState
  | InboxPayload
  | ('prompt' | 'order' | 'message' | 'ask' | 'answer' | 'delegate' | 'helper done' | 'restart')

// The expected items are those in the parent's inbox, with an exclamation mark where the item asks
// for a wake. In the first course the child rests twice: the first rest gives `idle!`, the second
// a plain `idle`, because nothing new was asked of it in between. A rest as `unread` is listed as
// `idle` too.
test.each<{ name: string; course: Step[]; items: string[] }>([
  {
    name: 'comes to rest without a word wakes its starter once',
    course: ['running', 'idle', 'running', 'idle'],
    items: ['idle!', 'idle'],
  },
  {
    name: 'has reported wakes nobody by coming to rest',
    course: ['running', { kind: 'report', status: 'done' }, 'unread', 'idle', 'unread'],
    items: ['report', 'idle', 'idle'],
  },
  {
    name: 'only tells of its progress still wakes',
    course: ['running', { kind: 'report', status: 'progress' }, 'idle'],
    items: ['report', 'idle!'],
  },
  {
    name: 'the user works with wakes nobody, also when Orvane restarts meanwhile',
    course: ['prompt', 'running', 'restart', 'running', 'unread'],
    items: ['idle'],
  },
  {
    name: 'got something new to do is heard again',
    course: ['running', 'idle', 'order', 'running', 'idle'],
    items: ['idle!', 'idle!'],
  },
  {
    name: 'goes on with a message wakes its starter once its work is done',
    course: ['running', 'message', 'unread', 'running', 'unread'],
    items: ['idle!'],
  },
  {
    name: 'rests until the user has approved something wakes its starter again once its work is done',
    course: ['running', 'ask', 'unread', 'answer', 'running', 'unread', 'running', 'unread'],
    items: ['idle!', 'idle!', 'idle'],
  },
  {
    name: 'rests until its own helpers are done wakes its starter once for that, and again once its work is done',
    course: [
      ...(['running', 'delegate', 'unread', 'running', 'unread'] as const),
      ...(['helper done', 'running', 'unread', 'running', 'unread'] as const),
    ],
    items: ['idle!', 'idle', 'idle!', 'idle'],
  },
  {
    name: 'ends or fails wakes its starter',
    course: ['running', 'errored', 'terminated', 'spawning'],
    items: ['failed!', 'stopped!'],
  },
])('a child that $name', ({ course, items }) => {
  let opened = openInbox()
  const { database } = opened
  opened.become('child', 'idle')
  // The steps run without a pause between them, so a wake sent to the child stays in its sending
  // phase to the end of the course. In the course with a message, the second rest therefore sends
  // no new wake and is told to the starter.
  for (const step of course) {
    // Taken afresh at each step, because a restart replaces the opened inbox while the database
    // stays.
    const { become, events, inbox, send, statuses } = opened
    if (step === 'restart') {
      opened.dispose()
      opened = openInbox({}, database)
    } else if (typeof step === 'object') send('parent', { fromSessionId: 'child', payload: step, wake: false })
    else if (step === 'order') inbox.starterSent('parent', 'child')
    else if (step === 'message') {
      // The child must look busy while the message arrives, so that it is left owed. With the
      // status back at idle, the next rest wakes the child at once, and its starter hears nothing
      // of that rest.
      statuses.set('child', 'busy')
      send('child')
      statuses.delete('child')
    } else if (step === 'ask') {
      // An approval that the child has asked for and that is still open marks its rest as a wait
      // for the user; once it is settled, the next rest wakes the starter again.
      const asked = { args: null, preconditions: null, facts: null, summary: '', createdAt: '2026-01-01T00:00:00.000Z' }
      const requester = { requesterSessionId: 'child', requesterTaskId: null }
      database.insertApproval({ id: 'a', kind: 'session-archive', ...requester, ...asked })
    } else if (step === 'delegate') {
      const started = { fromId: 'child', toId: 'other', creatorId: 'child', sessionId: 'child', addedBy: 'agent' }
      database.sessionRelationships.insert({ ...started, kind: 'delegate', reason: null })
    } else if (step === 'helper done') become('other', 'unread')
    else if (step === 'answer') database.settleApproval('a', 'approved', null, '2026-01-01T00:00:00.000Z')
    else if (step === 'prompt') {
      const update = { type: 'user_prompt', text: 'Hi' } as const
      events.emit('session-update', { sessionId: 'child', epoch: 'e', seq: 1, at: null, update })
    } else become('child', step)
  }
  const told = database.listInboxItems('parent').map(({ payload, kind, wake }) => {
    // State news is shown by its state, such as `failed`, and anything else by its kind. Reports
    // carry no mark here because the loop sends them without asking for a wake.
    const { state = kind } = payload as { state?: string }
    return `${state}${wake === 1 ? '!' : ''}`
  })
  expect(told).toEqual(items)
})
