/*
 * Drives chat sessions against a scripted agent to check what becomes of queued prompts: whether
 * they are held, merged, sent, put into a running turn or kept for the end of a usage limit. The
 * tests compare the queue, the transcript and the requests that the agent received. Sessions
 * created from the same back end share its database, so creating a second one after `terminate({
 * retainQueue: true })` plays a restart. Where a turn has to be still running, its script waits
 * for a short time or for a file that the test writes later.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { noQuotaHolds } from '#backend/agents/launch/testing/quiet-accounts.ts'
import type { QuotaHold } from '#common/session/pending-prompts.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { promptOf } from '#test/kit/scripted-agent.ts'
import type { AcpAgentSession } from '../agent-session.ts'
import { mergeParkedQueue } from './prompt-merge.ts'
import { holdBatch } from './prompt-queue.ts'
import type { QueuedPromptEntry } from './queued-prompt.ts'
import type { ChatSessionCallbacks } from '../session-callbacks.ts'
import type { ChatSessionServices } from '../session-services.ts'
import { openBackEnd, settled, transcriptOf } from '../testing/test-session.ts'

/** How Claude Code tells both of a plan that is used up and of too many requests. */
const refusedForQuota = { errorKind: 'rate_limit' }

/**
 * Holds prompts directly, without a failed dispatch. The detail lacks `untilNextPrompt`, so the
 * person's next prompt doesn't send them again by itself.
 */
const hold = (session: AcpAgentSession, ...entries: QueuedPromptEntry[]) =>
  holdBatch(session, entries, { message: 'No' })

test('prompts that were not sent wait for the user, also over a restart', async () => {
  const { create, adapter, database, log } = openBackEnd()
  const first = create()
  // No agent is initialized yet, so all three prompts stay in the queue and can be held together.
  for (const text of ['say one', 'say two']) first.sendPrompt(text, { promptId: text })
  const wake = first.sendPrompt('', { inboxWake: true })
  hold(first, ...first.pendingPrompts)
  // A wake isn't kept for the user: its delivery ends as not dispatched, and only two of the three
  // prompts are counted as held.
  await expect(wake.delivery).resolves.toEqual({ dispatched: false })
  // Nobody was told of the wake, so nobody is told of its end.
  expect(transcriptOf(log())).toEqual(['queued: say one', 'queued: say two', 'held: 2'])
  const restoreId = first.heldRestoreId!
  await first.terminate({ retainQueue: true })

  const second = create()
  await second.initialize(adapter)
  second.sendPrompt('say three', { promptId: 'say three' })
  // Sending only starts in a later microtask, so the new prompt is still pending here. The two old
  // ones stay held, under the restore id that came over the restart.
  expect(second.pendingPrompts.map(({ status }) => status)).toEqual(['held', 'held', 'pending'])
  expect(second.heldRestoreId).toBe(restoreId)

  // There must be no await between sending and holding, or the agent might already have got this
  // prompt.
  hold(second, second.pendingPrompts[2]!)
  const discard = (id: string, promptIds: string[]) => () => second.retireHeldPrompts(id, promptIds, () => {})
  // The batch held last comes first. A confirmation has to name the current restore id and the
  // prompts in exactly this order; the old id and the reversed list both fail, and the three
  // stored prompts stay untouched.
  const ids = ['say three', 'say one', 'say two']
  expect(discard(restoreId, ids)).toThrow('Held prompt batch changed before confirmation')
  expect(discard(second.heldRestoreId!, ids.toReversed())).toThrow('changed before confirmation')
  expect(database.getSessionPendingPrompts('session')).toHaveLength(3)
  second.resendHeldPrompts(second.heldRestoreId!)
  await waitUntil(() => transcriptOf(log()).includes('ended: end_turn'), { what: 'the answer' })
  // Sent again, the three go as one prompt, joined by blank lines in the order in which they were
  // held.
  expect(transcriptOf(log())).toContain('user: say three\n\nsay one\n\nsay two')

  second.sendPrompt('say four', { promptId: 'four' })
  hold(second, ...second.pendingPrompts)
  // The session hands over the rows that record the removal, and the caller has to store them.
  // Without the loop, the transcript would not end with the drop.
  second.retireHeldPrompts(second.heldRestoreId!, ['four'], (rows) => {
    for (const { update, at } of rows) database.appendSessionUpdate('session', update, at)
  })
  expect(transcriptOf(log()).at(-1)).toBe('dropped: removed')
  expect(second.hasParkedPrompts()).toBe(false)
})

test('a prompt that was not sent waits for the user, and no longer once it is to be sent again', async () => {
  const { create } = openBackEnd()
  const first = create()
  first.sendPrompt('say one')
  hold(first, ...first.pendingPrompts)
  // The end of a quota hold must not release a prompt that is held for another reason; the next
  // session still finds it held.
  first.applyQuotaHold({ releaseAt: null })
  first.releaseQuotaHold()
  await first.terminate({ retainQueue: true })
  const second = create()
  expect(second.pendingPrompts).toMatchObject([{ status: 'held' }])
  // This session never gets an agent, so the prompt can't leave the queue. What the third session
  // reads is therefore the stored change from held to pending.
  second.resendHeldPrompts(second.heldRestoreId!)
  await second.terminate({ retainQueue: true })
  expect(create().pendingPrompts).toMatchObject([{ status: 'pending' }])
})

// The number counts the first prompt too, so 1 means that it goes alone. The first entry is always
// the head of the batch.
test.each<[name: string, prompts: Partial<QueuedPromptEntry>[], together: number]>([
  ['prompts of one person go together', [{}, {}, {}], 3],
  ['a command goes alone', [{ text: '/plan it' }, {}], 1],
  ['nothing goes past a command', [{}, { text: '/plan it' }, {}], 1],
  ['an automatic retry goes alone', [{}, { turnRetry: { attempt: 1 } }], 1],
  ['who describes itself otherwise is still the same', [session('a', 'delegate'), session('a', 'reviewer')], 2],
  ['another session is somebody else', [session('a'), session('b')], 1],
  ['what still has to be checked waits', [{}, { awaitingOwnQuotaCheck: true }, {}], 2],
  ['what is for after the turn goes with the rest of the next', [{}, { afterTurn: true }], 2],
])('%s', (_name, prompts, together) => {
  const session = openBackEnd().create()
  // With a list of commands, a slash word is a command only if its name is in the list. That makes
  // '/plan it' one, by the name 'plan'.
  session.availableCommands = [{ name: 'plan', description: '' }]
  session.pendingPrompts = prompts.map((prompt, index) => ({
    promptId: String(index),
    text: 'text',
    status: 'pending',
    ...prompt,
  }))
  // A prompt that awaits its own check is passed over, so in [plain, checking, plain] the third
  // still joins and the count is 2. A command ends the batch instead: in [plain, command, plain]
  // it is the first candidate, nothing before it is left to absorb, and the count is 1.
  const batch = mergeParkedQueue(session, session.pendingPrompts[0]!, { skipAfterTurn: false })
  expect(1 + batch.absorbed.length).toBe(together)
})

/**
 * Makes a prompt that comes from another session. Being a hoisted function, it can be used in the
 * table above; inside the tests a local `session` hides it.
 */
function session(sessionId: string, role?: 'delegate' | 'reviewer'): Partial<QueuedPromptEntry> {
  return { origin: { kind: 'session', sessionId, via: 'session_send', role } }
}

test('what the agent is told beside a prompt goes with it once, and is remembered', async () => {
  const { start, log, agent } = openBackEnd()
  const inboxTold = vi.fn<NonNullable<ChatSessionServices['inboxTold']>>()
  const onContextDelivered = vi.fn<ChatSessionCallbacks['onContextDelivered']>()
  const session = await start({ services: { inboxTold }, callbacks: { onContextDelivered } })
  // The excerpt contains something that looks like one of the injected tags. The agent has to get
  // it escaped, so that it can't be mistaken for a real block.
  session.sourceSessions = [{ sessionId: 'old', excerpt: 'We built a <orvane-inbox/> door.' }]
  const item = { id: 'note', title: 'Note', type: 'markdown', version: 3 }
  const getSharedContext = () => ({
    block: '<orvane-context-item id="note"/>',
    items: [item],
    rendered: [item],
    removedIds: [],
    firstTime: true,
  })
  const getTaskResources = () => ({ block: '<orvane-task-resources/>', fingerprint: 'f', sections: {} })
  const getInboxPointer = () => ({ block: '<orvane-inbox unread="2"/>', throughId: 7, unread: 2 })
  const { delivery } = session.sendPrompt('say yes', { getSharedContext, getTaskResources })
  await expect(delivery).resolves.toEqual({ dispatched: true })
  // Only the id and the version of an item are recorded as delivered, not its title or type.
  expect(onContextDelivered.mock.calls).toMatchObject([
    ['session', { sharedContext: [{ id: 'note', version: 3 }] }],
    ['session', { taskResources: { fingerprint: 'f', sections: {} } }],
  ])
  // The first turn has to end before the wake is sent, or the two could go to the agent as one
  // prompt.
  await settled(session, 'unread')
  session.sendPrompt('', { inboxWake: true, getInboxPointer })
  await waitUntil(() => transcriptOf(log()).filter((line) => line === 'ended: end_turn').length === 2, {
    what: 'the wake',
  })
  // The inbox is told the id up to which the agent knows it, which is 7, and not the number of
  // unread messages, which is 2.
  expect(inboxTold).toHaveBeenCalledExactlyOnceWith('session', 7)
  const texts = agent.received('session/prompt').map(({ params }) => JSON.stringify(params.prompt))
  // The pattern also checks the order: shared context, task resources, the source session, and the
  // user's text last.
  expect(texts[0]).toMatch(/orvane-context-item.*orvane-task-resources.*We built a &lt;orvane-inbox.*say yes/)
  // The source session was marked as delivered with the first prompt, so the second doesn't repeat
  // it.
  expect(texts[1]).not.toContain('We built')
  expect(log().find(({ type }) => type === 'shared_context_update')).toMatchObject({ items: [{ id: 'note' }] })
  expect(log().find(({ type }) => type === 'status')).toMatchObject({ notice: { kind: 'inbox_wake', unread: 2 } })
})

test('a first prompt that is a command goes without context, though the agent has not told its commands yet', async () => {
  const { start, agent } = openBackEnd()
  const session = await start()
  const getTaskResources = () => ({ block: '<orvane-task-resources count="1"/>', fingerprint: 'f', sections: {} })
  // As long as no commands are known, the form of the first word decides. 'review' has only
  // allowed characters and counts as a command, while 'tmp/door' contains a slash, so that text is
  // an ordinary prompt and gets its context.
  for (const [index, text] of ['/review the door', '/tmp/door is shut'].entries()) {
    session.sendPrompt(text, { getTaskResources })
    await waitUntil(() => agent.received('session/prompt').length > index, { what: text })
    await settled(session, 'unread')
  }
  const texts = agent.received('session/prompt').map(({ params }) => JSON.stringify(params.prompt))
  expect(texts).toEqual([expect.not.stringContaining('orvane-task'), expect.stringContaining('orvane-task-resources')])
})

test('a queue that moves takes everything along but inbox wakes', () => {
  const session = openBackEnd().create()
  // The session has no agent, so nothing is sent in between. The mark `limitResends` has to
  // survive the move, since it tells how often the prompt was already tried again.
  session.sendPrompt('one', { promptId: 'one', limitResends: 1 })
  session.sendPrompt('', { inboxWake: true })
  session.sendPrompt('two', { promptId: 'two' })
  expect(session.extractQueuedPrompts()).toEqual([
    { promptId: 'one', text: 'one', limitResends: 1 },
    { promptId: 'two', text: 'two' },
  ])
  expect(session.hasParkedPrompts()).toBe(false)
})

test('a session rests when what waited behind its turn is taken back', async () => {
  const { start, log } = openBackEnd()
  const session = await start()
  session.sendPrompt(promptOf({ do: 'wait', ms: 100 }))
  await settled(session, 'running')
  // The context is asked for while the prompt is being prepared, so this takes the prompt back at
  // the moment when it has left the check of the queue but has not been sent. The dispatch must
  // notice that, find nothing else and bring the session to rest.
  const getSharedContext = () => void session.dropPrompt('never', 'removed')
  session.sendPrompt('say never', { promptId: 'never', getSharedContext })
  await settled(session, 'unread')
  expect(transcriptOf(log()).slice(-2)).toEqual(['ended: end_turn', 'dropped: removed'])
})

test('what a person writes while the agent starts for its inbox stands in the conversation', async () => {
  const { create, adapter, log } = openBackEnd()
  const session = create()
  // The wake is the head of the batch and the written prompt is absorbed into it. Their joined
  // text is just 'say yes', since empty texts are left out, and the batch must then no longer
  // count as a mere wake, or the transcript would lack it.
  session.sendPrompt('', { inboxWake: true })
  session.sendPrompt('say yes')
  await session.initialize(adapter)
  await settled(session, 'unread')
  expect(transcriptOf(log())).toContain('user: say yes')
})

test('a file that is gone is missed aloud, also when its prompt goes into a running turn', async () => {
  const { start, log, folder } = openBackEnd({ script: { initialize: { _meta: { steering: { supported: true } } } } })
  const session = await start()
  // The turn hangs after its first words, so it never ends by itself and the next prompt can only
  // be delivered into it.
  session.sendPrompt(promptOf({ do: 'say', text: 'Begin.' }, { do: 'hang' }))
  await waitUntil(() => transcriptOf(log()).includes('agent: Begin.'), { what: 'the turn to begin' })
  // This file is never written, so reading it fails when the prompt is handed over.
  const attachments = [{ name: 'plan.png', mimeType: 'image/png', path: join(folder, 'plan.png') }]
  await session.sendPrompt('say more', { attachments }).delivery
  expect(log()).toContainEqual(
    expect.objectContaining({ notice: { kind: 'attachment_missing_at_send', name: 'plan.png' } }),
  )
})

test.each([
  { name: 'keeps its mode for the turn waits for the next one', holdsForTurn: true, said: 'user: say more' },
  { name: 'changes its mode at once goes into the turn', holdsForTurn: false, said: 'steered: say more' },
])('a prompt that follows a new mode to an agent that $name', async ({ holdsForTurn, said }) => {
  const modes = { currentModeId: 'free', availableModes: ['free', 'careful'].map((id) => ({ id, name: id })) }
  const { start, log, folder } = openBackEnd({
    adapter: { modeLevels: { launchAs: {}, modes: {}, holdsForTurn } },
    script: { initialize: { _meta: { steering: { supported: true } } }, session: { modes } },
  })
  const session = await start()
  const told = join(folder, 'told')
  // The turn lasts until the test writes the file, which leaves time to change the mode and send a
  // prompt while it runs.
  session.sendPrompt(promptOf({ do: 'wait-for-file', path: told }))
  await settled(session, 'running')
  await session.setMode('careful')
  const { delivery } = session.sendPrompt('say more')
  // Where the mode is held for the turn, the delivery comes only after that turn, which itself
  // waits for the file written below. Awaiting it here would never end.
  if (!holdsForTurn) await delivery
  writeFileSync(told, '')
  await settled(session, 'unread')
  expect(transcriptOf(log())).toContain(said)
})

test.each([
  { name: 'that had not begun', steps: [], next: { limitResends: 1 } },
  { name: 'in the middle', steps: [{ do: 'say', text: 'Half ' }], next: { limitContinue: true } },
] as const)('a turn $name goes on after a usage limit before what was written behind it', async ({ steps, next }) => {
  // `holdFor` reads this variable at every call, so the test can bring the limit in while a turn
  // is running.
  let limit: QuotaHold | null = null
  const { start } = openBackEnd()
  const session = await start({ services: { quotaHolds: { ...noQuotaHolds, holdFor: () => limit } } })
  session.sendPrompt(
    promptOf(...steps, { do: 'wait', ms: 100 }, { do: 'fail', message: 'usage limit', data: refusedForQuota }),
  )
  await settled(session, 'running')
  session.sendPrompt('then this')
  // Set only now, because a limit that exists earlier would hold the prompts before any turn
  // begins.
  limit = { releaseAt: null }
  await waitUntil(() => session.pendingPrompts.length === 2, { what: 'the turn that was cut off' })
  // A turn without output is sent again as it was and counted in `limitResends`; one that had said
  // 'Half ' gets a prompt to continue. Either goes before 'then this', although that was queued
  // earlier.
  expect(session.pendingPrompts).toMatchObject([next, { text: 'then this' }])
})

test('all that came into a turn that had not begun waits for the end of a usage limit', async () => {
  let limit: QuotaHold | null = null
  const { start, folder } = openBackEnd({ script: { initialize: { _meta: { steering: { supported: true } } } } })
  const session = await start({ services: { quotaHolds: { ...noQuotaHolds, holdFor: () => limit } } })
  const told = join(folder, 'told')
  const text = promptOf(
    { do: 'wait-for-file', path: told },
    { do: 'fail', message: 'usage limit', data: refusedForQuota },
  )
  const origin = { kind: 'session', sessionId: 'other', via: 'session_send' } as const
  session.sendPrompt(text)
  await settled(session, 'running')
  // Both deliveries are awaited, so the two prompts are inside the running turn before the limit
  // ends it.
  await session.sendPrompt('then this').delivery
  await session.sendPrompt('and that', { origin }).delivery
  limit = { releaseAt: null }
  writeFileSync(told, '')
  await settled(session, 'errored')
  // What the same person sent is joined to the text of the turn, while the prompt of the other
  // session keeps its origin and stays an entry of its own.
  expect(session.pendingPrompts).toMatchObject([
    { text: `${text}\n\nthen this`, limitResends: 1 },
    { text: 'and that', origin },
  ])
})

test('a look at the inbox that a usage limit cut off goes on as work does', async () => {
  let limit: QuotaHold | null = null
  const woken = [
    { do: 'wait', ms: 100 } as const,
    { do: 'fail', message: 'usage limit', data: refusedForQuota } as const,
  ]
  const { start } = openBackEnd({ script: { woken } })
  const session = await start({ services: { quotaHolds: { ...noQuotaHolds, holdFor: () => limit } } })
  const getInboxPointer = () => ({ block: '<orvane-inbox unread="2"/>', throughId: 7, unread: 2 })
  session.sendPrompt('', { inboxWake: true, getInboxPointer })
  await settled(session, 'running')
  limit = { releaseAt: null }
  await settled(session, 'errored')
  // The agent had said nothing, yet the wake is continued and not sent again with `limitResends`,
  // unlike a written prompt.
  expect(session.pendingPrompts).toMatchObject([{ limitContinue: true }])
})

test('what a usage limit cuts off goes on when the limit is over', async () => {
  let limit: QuotaHold | null = null
  const quotaHolds = { ...noQuotaHolds, holdFor: () => limit }
  const onLimitTurnSettled = vi.fn<NonNullable<ChatSessionCallbacks['onLimitTurnSettled']>>()
  const onQuotaHoldChange = vi.fn<NonNullable<ChatSessionCallbacks['onQuotaHoldChange']>>()
  const { start, log, agent } = openBackEnd({ script: { prompts: { Continue: [{ do: 'say', text: 'Going on.' }] } } })
  const session = await start({ services: { quotaHolds }, callbacks: { onLimitTurnSettled, onQuotaHoldChange } })

  session.sendPrompt(
    promptOf({ do: 'wait', ms: 100 }, { do: 'fail', message: 'You have hit your usage limit', data: refusedForQuota }),
  )
  await settled(session, 'running')
  limit = { releaseAt: null }
  await settled(session, 'errored')
  const [, cutoff] = onLimitTurnSettled.mock.calls[0]!
  expect(cutoff).toMatchObject({ requeued: true, producedOutput: false, continuation: false, accountId: null })
  expect(session.pendingPrompts).toMatchObject([{ limitResends: 1, quotaHold: limit }])
  expect(session.inboxWakeAfterFailure()).toBe('closed')
  session.applyQuotaHold({ releaseAt: null })
  // The hold already exists when it is applied again, so no second change is announced.
  expect(onQuotaHoldChange).toHaveBeenCalledTimes(1)

  // Nobody knows whether the account can work again, and the prompt has failed often enough.
  session.pendingPrompts[0]!.limitResends = 2
  session.releaseQuotaHold({ onReset: true })
  expect(session.quotaHoldState).not.toBeNull()
  session.releaseQuotaHold()
  // The hold was lifted by hand, but the account still can't work.
  await waitUntil(() => session.quotaHoldState !== null, { what: 'the check before the prompt' })
  // The check before the dispatch found the limit still there and held the prompt again, so the
  // agent has seen nothing but the first request.
  expect(agent.received('session/prompt')).toHaveLength(1)
  limit = null
  // The old text would make the agent fail once more; the new one gets an answer.
  session.pendingPrompts[0]!.text = 'say better now'
  session.releaseQuotaHold({ reason: 'account_moved' })
  await settled(session, 'unread')
  expect(transcriptOf(log())).toContain('agent: better now')
  expect(onQuotaHoldChange.mock.calls.map(([, , change]) => change)).toContainEqual({
    change: 'released',
    cause: 'account_moved',
  })

  session.sendPrompt(
    promptOf(
      { do: 'say', text: 'Half ' },
      { do: 'wait', ms: 100 },
      { do: 'fail', message: 'quota', data: refusedForQuota },
    ),
  )
  await settled(session, 'running')
  // A minute lies far beyond the length of the test, so the hold ends by the explicit release and
  // not by its own time.
  limit = { releaseAt: Date.now() + 60_000 }
  await settled(session, 'errored')
  expect(session.pendingPrompts).toMatchObject([{ limitContinue: true }])
  limit = null
  session.releaseQuotaHold({ onReset: true })
  await settled(session, 'unread')
  // The continuation shows as a status and not as a message of the user, and its entry leaves the
  // queue as delivered before the agent answers.
  expect(transcriptOf(log()).slice(-4)).toEqual([
    'status: limit_continue',
    'dropped: delivered',
    'agent: Going on.',
    'ended: end_turn',
  ])
})

test.each([
  {
    name: 'takes it stays',
    answers: undefined,
    fates: ['delivered', 'delivered'],
    sent: 'steered: say one\n\nsay two',
  },
  {
    name: 'does not take it leaves alone',
    answers: { '_session/steering': { result: { outcome: 'promptRequired' } } },
    fates: ['removed'],
    sent: 'user: say two',
  },
])('a prompt that is taken back on its way to an agent that $name', async ({ answers, fates, sent }) => {
  const script = { initialize: { _meta: { steering: { supported: true } } }, answers }
  const { start, log, folder } = openBackEnd({ script })
  const session = await start()
  const told = join(folder, 'told')
  // The tool asks for a permission, which keeps the turn waiting while both prompts are queued.
  // Once it is answered they are handed over together, and the file keeps the turn open for that.
  const look = { do: 'tool', call: { title: 'Look' }, permission: {} } as const
  session.sendPrompt(promptOf(look, { do: 'wait-for-file', path: told }))
  await settled(session, 'waiting')
  for (const text of ['say one', 'say two']) session.sendPrompt(text, { promptId: text })
  const connection = session.connection!
  const request = connection.request.bind(connection)
  // Takes 'say one' back right after the request has gone out and before its answer arrives. An
  // agent that accepts has both prompts by then, so both count as delivered. One that asks for a
  // prompt of its own took neither: 'say one' is removed, and 'say two' follows alone.
  connection.request = (...message) => {
    const answer = request(...message)
    session.dropPrompt('say one', 'removed')
    return answer
  }
  session.resolvePermission(session.toRecord().pendingRequests![0]!.requestId, 'allow')
  const dropped = () => transcriptOf(log()).filter((line) => line.startsWith('dropped'))
  await waitUntil(() => dropped().length > 0, { what: 'the answer' })
  // The turn may end only after the answer to the handover has been dealt with, or the prompts
  // would be sent as a new turn anyway.
  writeFileSync(told, '')
  await settled(session, 'unread')
  expect(dropped()).toEqual(fates.map((fate) => `dropped: ${fate}`))
  const sentLines = transcriptOf(log()).filter((line) => /^(user|steered): say/.test(line))
  expect(sentLines).toEqual([sent])
})

test('the first prompt that is refused for want of a sign-in holds the others back, until the next agent starts', async () => {
  const refuse = { do: 'fail', code: -32000, message: 'Your login has expired' } as const
  const { create, agent, adapter, log } = openBackEnd({ script: { prompts: { refused: [refuse] } } })
  const first = create()
  await first.initialize(adapter)
  // Each prompt comes from a different automation run; the cast spares the test a complete origin.
  const origins = ['a', 'b', 'c'].map((item) => ({ kind: 'automation', runId: item, item }) as never)
  for (const origin of origins) first.sendPrompt('refused', { origin })
  await waitUntil(() => first.state === 'errored', { what: 'the refusal' })
  expect(first.lastError?.code).toBe('auth_failed')
  // The one refusal is enough to hold all three prompts, and the other two cause no request of
  // their own.
  expect(agent.received('session/prompt')).toHaveLength(1)
  expect(first.pendingPrompts.map(({ status }) => status)).toEqual(['held', 'held', 'held'])
  await first.terminate({ retainQueue: true })

  const second = create()
  await second.initialize(adapter)
  // The agent's requests are counted over both sessions, so 2 means a single new try after the
  // restart.
  await waitUntil(() => agent.received('session/prompt').length === 2, { what: 'the next try' })
  await waitUntil(() => second.state === 'errored', { what: 'the refusal' })
  // That try carried all three texts as one prompt, which is why the second hold counts 1 where
  // the first counted 3.
  expect(second.pendingPrompts).toMatchObject([{ status: 'held', text: 'refused\n\nrefused\n\nrefused' }])
  expect(transcriptOf(log()).filter((line) => line.startsWith('held: '))).toEqual(['held: 3', 'held: 1'])
})
