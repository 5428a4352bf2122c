/*
 * Tests the notifier as a whole, from events in the back end to the messages that a browser would
 * decrypt. `openNotifier` sets up a real database, a subscribed device and a fake push service,
 * and tests then drive it with `play`, `restart` or events of their own. What was sent is read
 * from `messages` or, in short, from `heard`. The clock is faked only once the device has
 * subscribed, so days pass at a call.
 */
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import type { PendingApproval } from '#common/approvals/approval.ts'
import type { ShowPushMessage, WebPushMessage } from '#common/remote-access/web-push.ts'
import type { ExposedAttention } from '#common/session/attention.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { ProgramStatusRecord } from '#common/terminal/program-status.ts'
import { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { createBrowserKeys } from '#test/kit/push-service.ts'
import { issueRemoteSessionToken } from '../http/remote-session-token.ts'
import { createPushNotifier } from './push-notifier.ts'
import { encryptWebPushPayload } from './web-push-encryption.ts'

afterEach(() => void vi.useRealTimers())

const day = 24 * 60 * 60_000

/** Opens a notifier with one browser, and a clock that the test sets. */
async function openNotifier({ deviceTtlMs = 90 * day, endpoint = 'https://push.example/1' } = {}) {
  const folder = temporaryFolder()
  const db = openAppDatabase(join(folder.path, 'app.db'))
  const events = new BackendEventEmitter()
  // The browser's side of the subscription. Messages are checked after real encryption and
  // decryption, not as they were handed to the sender.
  const { keys, decrypt } = createBrowserKeys()
  const messages: WebPushMessage[] = []
  // What tests change while the notifier runs. The options below read it at each call, so a change
  // counts at once.
  const world = { isAttended: false, isOnline: true, approvals: [] as PendingApproval[] }
  const answerPermission = vi.fn<(...args: unknown[]) => Promise<'answered'>>(async () => 'answered')
  const resolve = vi.fn<(...args: unknown[]) => Promise<{ status: 'denied' }>>(async () => ({ status: 'denied' }))
  const options: Parameters<typeof createPushNotifier>[0] = {
    db,
    events,
    logger: createRecordingLogger().logger,
    async fetch(_address, init) {
      // Throws before the message is recorded, so `messages` holds only what the push service
      // accepted.
      if (!world.isOnline) throw new TypeError('fetch failed')
      messages.push(JSON.parse(String(decrypt(init!.body as Buffer))) as WebPushMessage)
      return new Response(null, { status: 201 })
    },
    agent: { listSessions: () => [], findSessionRecord: () => undefined, answerPermission },
    approvals: { listPending: () => world.approvals, resolve },
    readLastReply: async () => 'It works.',
    // The status has no headline, so the first state that a test reports is a change from
    // undefined.
    listTerminals: () => [{ id: 'sh', taskId: 'a b', label: 'Shell', programStatus: {} } as never],
    getTunnelState: () => ({ status: 'off' }),
    isDesktopAttended: () => world.isAttended,
  }
  const push = createPushNotifier(options)
  // The notifier stops before its database closes, and the folder goes last.
  onTestFinished(() => {
    push.stop()
    db.close()
    folder.remove()
  })
  // Starts before there is a device, so the texts are loaded by `subscribe`.
  await push.start(Promise.resolve())
  const { sessionId } = issueRemoteSessionToken(db, { role: 'owner', ttlMs: deviceTtlMs })
  await push.subscribe(sessionId, { endpoint, keys }, 'https://own.example')
  // The hourly look for expired devices already runs on the real clock by now. So advancing the
  // fake one doesn't set it off, and running all timers comes to an end.
  vi.useFakeTimers()

  /** Starts the next back end, which finds the sessions with these changes. */
  async function restart(...changes: Partial<SessionRecord>[]) {
    // Stopping first leaves the notices on the devices, as the end of a back end does. The
    // database and its subscription carry over to the next one.
    push.stop()
    const found = changes.map((change) => ({ ...session, ...change }) as SessionRecord)
    // Only `changes` are listed as sessions. One that was played before and isn't named here
    // counts as deleted.
    const next = createPushNotifier({ ...options, agent: { ...options.agent, listSessions: () => found } })
    await next.start(Promise.resolve())
    // Lets the sending that the start has set off finish before the messages are looked at.
    await vi.advanceTimersByTimeAsync(0)
    next.stop()
  }

  // The space in the task's ID shows whether links are escaped. The empty repository ID matches
  // none, so notices name only the agent.
  const session = { id: 's', taskId: 'a b', label: 'Chat', adapterName: 'Agent', repoId: '', worktreeId: '' }
  async function play(...changes: Partial<SessionRecord>[]) {
    for (const change of changes) {
      events.emit('state-changed', { ...session, ...change } as SessionRecord)
      // Each change is sent out completely before the next one, so the order of messages is
      // certain.
      await vi.advanceTimersByTimeAsync(0)
    }
  }
  // Reduces each message to its title, or to 'withdraw', in the order of sending.
  const heard = () => messages.map((message) => (message.kind === 'show' ? message.title : 'withdraw'))
  return {
    push,
    db,
    events,
    world,
    play,
    restart,
    heard,
    messages: messages as ShowPushMessage[],
    answerPermission,
    resolve,
  }
}

/**
 * Both ways of allowing are offered, so tests can tell that a button picks the single one.
 */
const options = ['allow_always', 'allow_once', 'reject_once'].map((kind) => ({ optionId: kind, name: kind, kind }))
/**
 * Whatever is in `more` replaces the defaults, so a second request needs only another `requestId`.
 */
function asking(more: object = {}): Partial<SessionRecord> {
  const request = { kind: 'permission', source: 'acp', requestId: 'r', title: 'Run', detail: 'ls', options, ...more }
  return { state: 'waiting', pendingRequests: [request as ExposedAttention] }
}
const [running, idle, unread] = [{ state: 'running' }, { state: 'idle' }, { state: 'unread' }] as const
/**
 * The two states that a session goes through when its agent is put to sleep. It stays unseen in
 * both, so its notice must stay as well.
 */
const sleeping: Partial<SessionRecord>[] = [
  { state: 'terminated', stopping: true, unseen: true },
  { state: 'disconnected', lastState: 'unread', unseen: true },
]
const failed = { state: 'errored', lastError: { code: 'x', message: 'Broken' } } as const
const limit = (kind: 'deciding' | 'moved') => ({
  ...failed,
  limitOutcome: { kind, limitAt: 0, at: 0, fromAccountId: null },
})
/**
 * The outcome of an earlier limit that is still on the session after the person has sent something
 * new.
 */
const over = { limitOutcome: limit('moved').limitOutcome, lastSentAt: '2026-01-01' }
/**
 * At rest, but with a task still running in the background, so the turn isn't over yet.
 */
const held = { ...idle, backgroundTasks: [{ taskId: 'b', description: '' }] }
const needs = 'Needs your permission'

// Each row has a name, the states that one session goes through, and the exact messages expected.
// In 'one request after another', for example, the first request is told, the second one withdraws
// it and is told itself, and running withdraws that too, which makes four messages.
test.each<[string, Partial<SessionRecord>[], string[]]>([
  ['first seen at rest or errored', [failed, idle], []],
  ['first seen waiting, and told once', [asking(), asking()], [needs]],
  ['a request that outlived a restart', [asking({ restored: true })], []],
  ['a failure that outlived a restart', [{ state: 'spawning', lastState: 'errored' }, failed], []],
  ['an agent that cannot start', [{ state: 'spawning' }, failed], ['Failed']],
  [
    'one request after another',
    [asking(), asking({ requestId: 'r2' }), running],
    [needs, 'withdraw', needs, 'withdraw'],
  ],
  ['waiting for nobody knows what', [running, { state: 'waiting' }], ['Waits for you']],
  ['a turn that is read later', [running, unread, idle], ['Done', 'withdraw']],
  ['a turn that is unread when its agent is put to sleep', [running, unread, ...sleeping], ['Done']],
  [
    'one that is read while its agent sleeps',
    [running, unread, ...sleeping, { state: 'disconnected' }],
    ['Done', 'withdraw'],
  ],
  ['a cancelled turn', [running, { ...idle, lastStopReason: 'cancelled' }], []],
  ['a quiet landing', [running, { ...idle, quietLanding: true }], []],
  ['work beside the turn', [running, held, unread], ['Done']],
  ['marked unread by hand', [idle, unread], []],
  ['one failure, announced twice', [running, failed, failed], ['Failed']],
  ['a failure that the person answers', [running, failed, { state: 'errored' }, running], ['Failed']],
  [
    'a failure that is tried again',
    [
      running,
      { ...failed, turnRetry: { phase: 'pending', attempt: 1, maxAttempts: 2, nextRetryAt: '' } },
      { state: 'errored' },
      running,
    ],
    [],
  ],
  ['a limit with a way on', [running, limit('deciding'), limit('moved')], []],
  [
    'a failure after a limit with a way on',
    [running, limit('deciding'), { ...running, ...over }, { ...failed, ...over }],
    ['Failed'],
  ],
  ['a limit without one', [running, limit('deciding'), limit('deciding'), failed], ['Failed']],
  [
    'a retry that the person stopped',
    [running, { ...failed, turnRetryEnded: { reason: 'stopped', tries: 1, at: '' } }],
    [],
  ],
  ['stopped while waiting', [asking(), { ...asking(), stopping: true }], [needs, 'withdraw']],
  ['without a task', [{ ...asking(), taskId: undefined }], []],
])('%s', async (_name, changes, expected) => {
  const { play, heard } = await openNotifier()
  await play(...changes)
  expect(heard()).toEqual(expected)
})

test('whoever answers at the desktop is not rung up, and a switched-off kind never rings', async () => {
  const { play, heard, world, db } = await openNotifier()
  world.isAttended = true
  // The first request is over within its 60 seconds of waiting, so it is dropped unsent and needs
  // no withdrawal. The second is left waiting.
  await play(asking(), running, asking({ requestId: 'r2' }))
  expect(heard()).toEqual([])
  // Ends the wait of the second request, which is sent now.
  await vi.runAllTimersAsync()
  db.setSetting('notifications.replies.desktop', 'false')
  await play(running, unread)
  await vi.runAllTimersAsync()
  // Running withdraws the second request. The finished turn would add 'Done' if replies weren't
  // switched off.
  expect(heard()).toEqual([needs, 'withdraw'])
})

test('Safari gets something to show in place of a withdrawn notice', async () => {
  // Nothing but the endpoint differs from the other tests, so that is what brings about the
  // replacement.
  const { play, messages } = await openNotifier({ endpoint: 'https://web.push.apple.com/1' })
  await play(asking(), running)
  expect(messages[1]).toMatchObject({ kind: 'withdraw', replacement: { title: needs } })
})

// The first three details can't be shown faithfully in a short line: one has 203 characters, one
// has a second line, and one has a character that reverses the direction of text. The last request
// has to be answered in the terminal.
test.each([
  { detail: `ls ${'x'.repeat(200)}` },
  { detail: 'ls\nrm -rf ~' },
  { detail: 'ls \u202E' },
  { answerInTerminal: true },
])('a permission with %o has no buttons', async (more) => {
  const { play, messages } = await openNotifier()
  await play(asking(more))
  // One message without a key: the notice is still sent, just without a way to answer from it.
  expect(messages.map(({ answerKey }) => answerKey)).toEqual([undefined])
})

test('a key allows once, only as it was minted, and ends with its time or its device', async () => {
  const { push, play, messages, answerPermission } = await openNotifier({ deviceTtlMs: day / 2 })
  await play(asking())
  const { answerKey: key = '', target, body } = messages[0]!
  // The link has the escaped task, the session and the request, on the origin where the device
  // subscribed.
  expect([target.url, body]).toEqual(['https://own.example/#/task-detail/a%20b?session=s&request=r', 'Run: ls\nAgent'])
  const [claims, signature] = key.split('.')
  // Five altered keys: cut short by a character, without claims, without a signature, without the
  // dot, and with other claims under the same signature.
  for (const forged of [key.slice(0, -1), `.${signature}`, `${claims}.`, claims!, `e30.${signature}`]) {
    expect(await push.answer(forged, 'approve')).toBe('refused')
  }
  expect(await push.answer(key, 'approve')).toBe('answered')
  // Half a day ends the session of the device, while the key itself is still good. Hence 'refused'
  // and not 'expired'.
  vi.advanceTimersByTime(day / 2)
  expect(await push.answer(key, 'approve')).toBe('refused')
  // After a whole day the key has run out too. That is found first, before the device is looked
  // up.
  vi.advanceTimersByTime(day / 2)
  expect(await push.answer(key, 'approve')).toBe('expired')
  // Of all these attempts, one reached the agent, and it allowed a single time although allowing
  // for good was offered.
  expect(answerPermission.mock.calls).toEqual([['s', 'r', 'allow_once']])
})

test('a phone that only ever answers notices stays paired', async () => {
  const { push, play, messages, db } = await openNotifier()
  vi.advanceTimersByTime(60 * day)
  await play(asking())
  expect(await push.answer(messages[0]!.answerKey!, 'approve')).toBe('answered')
  // Makes 120 days since pairing, more than the 90 that a session lasts. The device is still
  // listed only because the answer on day 60 renewed it.
  vi.advanceTimersByTime(60 * day)
  expect(db.listPushSubscriptions(new Date().toISOString())).toHaveLength(1)
})

test('what was answered while no back end ran leaves the devices with the next one', async () => {
  const { play, restart, messages } = await openNotifier()
  for (const id of ['answered', 'open', 'deleted']) await play({ ...asking(), id })
  // Taking the messages out leaves only those of the restart for the check below.
  const [answered, , deleted] = messages.splice(0).map(({ tag }) => tag)
  // One request was answered, one is still open, and the third session is missing altogether.
  await restart({ id: 'answered', state: 'idle' }, { ...asking({ restored: true }), id: 'open' })
  // The open request causes no message: its notice is neither withdrawn nor sent a second time.
  expect(messages).toMatchObject([{ kind: 'withdraw', tag: deleted }, { kind: 'withdraw', tag: answered }]) // prettier-ignore
})

test('a notice that was answered while the network was away leaves the devices with the next one', async () => {
  const { play, restart, messages, world, heard } = await openNotifier()
  // The withdrawal is tried again on two occasions: when the same back end sends its next notice,
  // and when another back end starts.
  for (const end of [() => play({ ...asking(), id: 'later' }), () => restart()]) {
    await play(asking())
    const [{ tag }] = messages.splice(0) as [ShowPushMessage]
    world.isOnline = false
    await play(running)
    // The withdrawal was tried and failed, so it was not recorded.
    expect(heard()).toEqual([])
    world.isOnline = true
    await end()
    // Looks for the one withdrawal among others, as the notice for 'later' is sent in the first
    // round and withdrawn in the second.
    expect(messages.splice(0)).toContainEqual(expect.objectContaining({ kind: 'withdraw', tag }))
  }
})

test('a device that nobody has used for long hears once that it gets no more notices', async () => {
  const { play, restart, heard, messages } = await openNotifier()
  // One day more than the session lasts.
  vi.advanceTimersByTime(91 * day)
  await play(asking())
  expect(heard()).toEqual([])
  await restart()
  // The first restart tells the device and deletes its subscription, so the second finds nobody to
  // tell.
  await restart()
  expect(heard()).toEqual(['This device is no longer paired'])
  expect(messages[0]!.target.url).toBe('https://own.example/')
})

test('a destructive approval can only be denied from its notice', async () => {
  const { push, play, messages, world, events, resolve, heard } = await openNotifier()
  const facts = { kind: 'github-issue-delete' }
  const approval = { id: 'x', status: 'pending', ...facts, facts, summary: 'Delete', requesterTaskId: 't' }
  // The approval appears, is announced again unchanged, and is then being carried out. That must
  // give one notice and one withdrawal.
  for (const approvals of [[approval], [approval], [{ ...approval, status: 'running' }]]) {
    world.approvals = approvals as PendingApproval[]
    // The list of changes is empty on purpose: the notices follow from the list of pending
    // approvals, not from the event.
    events.emit('approvals-changed', { changes: [] })
  }
  // A session at rest sends nothing. Playing it just gives the messages time to go out.
  await play(idle)
  expect(heard()).toEqual(['Needs your approval for a destructive change', 'withdraw'])
  expect(messages[0]).toMatchObject({ tag: 'appr:x', icon: 'shield-alert', actions: [{ action: 'deny' }] })
  // Leaving out the button isn't enough. The key itself must refuse to approve, and the queue must
  // not hear of it.
  expect(await push.answer(messages[0]!.answerKey!, 'approve')).toBe('refused')
  expect(await push.answer(messages[0]!.answerKey!, 'deny')).toBe('answered')
  expect(resolve.mock.calls).toEqual([['x', 'deny']])
})

test('a program is told of once its terminal has been quiet, and no longer when it goes on', async () => {
  const { events, heard, messages } = await openNotifier()
  async function report(state: string, thenWaitMs: number) {
    // The kind matters only for the blocked state, where it chooses the text about signing in.
    const headline = { id: '', state, kind: 'auth', app: 'deploy' } as ProgramStatusRecord
    events.emit('terminal-program-status-changed', { terminalId: 'sh', summary: { headline }, version: 1 })
    await vi.advanceTimersByTimeAsync(thenWaitMs)
  }
  await report('working', 1_000)
  // Done one second after work began, so the notice would wait another 9 seconds. Work goes on
  // after one, and the notice is dropped when it falls due.
  await report('done', 1_000)
  await report('working', 60_000)
  // The work before it lasted 60 seconds, longer than the quiet period of 10, so this is sent at
  // once.
  await report('blocked', 1_000)
  // Withdraws the block immediately. Its own notice waits 9 seconds, since the block began just
  // one second earlier.
  await report('error', 60_000)
  expect(heard()).toEqual(['Needs you to sign in', 'withdraw', 'Failed'])
  expect(messages[0]).toMatchObject({ tag: 'term:sh', body: 'deploy in Shell' })
})

test('the largest payload makes 4096 bytes that a browser can read', () => {
  const { keys, decrypt } = createBrowserKeys()
  // The encoding adds 103 bytes: a header of 86 (salt 16, record size 4, key length 1, public key
  // 65), a delimiter of 1 and an authentication tag of 16. So 3993 and 103 make 4096.
  const payload = Buffer.alloc(3993, 'x')
  const body = encryptWebPushPayload(payload, keys.p256dh, keys.auth)
  expect([body.length, decrypt(body).equals(payload)]).toEqual([4096, true])
  // One byte more is rejected when it is encrypted, before anything would be sent.
  expect(() => encryptWebPushPayload(Buffer.alloc(3994), keys.p256dh, keys.auth)).toThrow('exceeds 3993 bytes')
})
