/*
 * Tests the reading of rollouts on files written to temporary homes, and the readers of single
 * facts on records built in memory. The small builders below make records in the shapes that the
 * readers expect, and `openHome` lays them out in day folders as a home would have them. Most
 * expectations rest on three things that the helpers settle: the shared timestamp, the time inside
 * a thread's id, and the ordinal of each line.
 */
import { utimesSync } from 'node:fs'
import { join } from 'node:path'
import { zstdCompressSync } from 'node:zlib'
import { expect, onTestFinished, test } from 'vitest'
import { replayTimedTranscript } from '#backend/agents/conversations/timed-replay.ts'
import { kindOf } from '#backend/agents/adapters/shared/turn-boundaries.ts'
import { readConversation, readerHere } from '#backend/agents/conversations/testing/read-conversation.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { locateChildRollouts } from './children.ts'
import { observationOf, promptCacheEventOf, touchedPathsOf, turnFactsOf } from './facts.ts'
import { dayMs, locateRollout } from './files.ts'
import { findTurnOfMessage, verifyFork } from './forks.ts'
import { readLastPrompts, readLastRateLimits, readTurnFailure } from './last-turn.ts'
import { storedThreads } from './stored-threads.ts'
import { titleFolds } from './title.ts'

const timestamp = '2026-03-01T10:00:00.000Z'
const record = (type: string, payload: object) => ({ timestamp, type, payload })
const event = (type: string, more: object = {}) => record('event_msg', { type, ...more })
const item = (type: string, more: object) => record('response_item', { type, ...more })
const completed = (type: string, more: object) => event('item_completed', { item: { type, ...more } })
/**
 * A prompt in the form of a finished item. `message` builds the response item instead, which a
 * replay shows but a title isn't made from.
 */
const typed = (text: string) => completed('UserMessage', { content: [{ type: 'text', text }] })
const message = (role: string, text: string, id?: string) => item('message', { role, id, content: [{ text }] })
/**
 * What is in `more` lands beside `primary` within `rate_limits`. The 300 minutes come back as the
 * window `five_hour`, and the reset falls 60 seconds after the record's timestamp.
 */
const limits = (used_percent: number, more: object = {}) =>
  event('token_count', {
    rate_limits: { primary: { used_percent, window_minutes: 300, resets_in_seconds: 60 }, ...more },
  })

/**
 * A home of its own for one test, removed when that test finishes. `now` moves both the ids and
 * the day folders, so a test can play long ago.
 */
function openHome(now = Date.now()) {
  const folder = temporaryFolder()
  onTestFinished(() => folder.remove())
  // The first 12 hex digits of an id are `now` in milliseconds, laid out as in a UUID of version
  // 7, and the last 12 are `n`. The same `n` thus gives the same id within a home.
  const time = now.toString(16).padStart(12, '0')
  const idOf = (n: number) => `${time.slice(0, 8)}-${time.slice(8)}-7000-8000-${String(n).padStart(12, '0')}`
  // Writes thread `n` and returns its path. `meta` is spread last, so it can replace the id and
  // the folder `/work`. A negative `daysAgo` gives a day after `now`.
  function write(n: number, meta: object, records: object[] = [], { daysAgo = 0, packed = false } = {}) {
    const day = new Date(now - daysAgo * dayMs).toISOString().slice(0, 10)
    const name = `sessions/${day.replaceAll('-', '/')}/rollout-${day}T10-00-00-${idOf(n)}.jsonl${packed ? '.zst' : ''}`
    const lines = [record('session_meta', { id: idOf(n), cwd: '/work', ...meta }), ...records]
    // Ordinals count from 0, which is the `session_meta` line. A record's own `ordinal` wins, and
    // one set to undefined is dropped by `JSON.stringify`, which leaves a line without an ordinal.
    const text = lines.map((line, ordinal) => `${JSON.stringify({ ordinal, ...line })}\n`).join('')
    writeFiles(folder.path, { [name]: packed ? zstdCompressSync(text) : text })
    return join(folder.path, name)
  }
  const store = { accountId: null, env: { CODEX_HOME: folder.path } }
  return { home: folder.path, idOf, write, store, locate: (id: string) => locateRollout(folder.path, id) }
}

test('threads are listed once, with the title of their first prompt, and child agents are not', async () => {
  const [one, other] = [openHome(), openHome()]
  // The note about the environment must not become the title, nor may the later prompt replace the
  // first. The double space and the line break come back as single spaces.
  const path = one.write(
    1,
    {},
    [message('user', '<environment_context>x'), typed('Mend  the\nbuild'), typed('Later')],
    { daysAgo: 1 },
  )
  // A `subagent` key in `source` is enough to make this a child agent, even with an empty object
  // as its value.
  one.write(2, { source: { subagent: {} } })
  one.write(3, { cwd: '/elsewhere' }, [event('user_message', { message: 'Older form' })])
  // A copy of the first thread in the other home, last changed 1000 seconds after the epoch. Both
  // files carry one session id, so only the newer file may be listed.
  utimesSync(other.write(1, { id: one.idOf(1) }), 1000, 1000)
  const stores = [other.store, one.store, one.store]

  expect(await storedThreads.listExternalSessions('/work', stores)).toMatchObject([
    { filePath: path, title: 'Mend the build' },
  ])
  // These are threads 1 and 3, as no folder is asked for here. The child is left out, and the old
  // copy lies before `sinceMs`.
  expect(
    await storedThreads.listExternalSessionsShallow(stores, { sinceMs: Date.now() - 3 * dayMs, cap: 5 }),
  ).toHaveLength(2)
  expect(await storedThreads.findExternalSession(one.idOf(3), stores)).toMatchObject({ title: 'Older form' })
  expect(await storedThreads.findExternalSession(one.idOf(3), stores, '/work')).toBeUndefined()
  // The case of an id doesn't matter, but another version digit makes it another id.
  expect([
    await one.locate(one.idOf(1).toUpperCase()),
    await one.locate(one.idOf(1).replace('-7000', '-4000')),
  ]).toEqual([path, null])
})

test('a thread of long ago is listed until many days have newer ones, and found by its id after that', async () => {
  // Even 400 days back the thread is listed at first, because the newest day folders that exist
  // are scanned, not the last 30 days of the calendar.
  const { write, idOf, store } = openHome(Date.now() - 400 * dayMs)
  const filePath = write(1, {})
  expect(await storedThreads.listExternalSessions('/work', [store])).toMatchObject([{ filePath }])
  // Thirty later days, each with a folder of its own, fill the 30 that are scanned and push the
  // first thread out. A search by id adds the candidate folders for that id, so it still finds the
  // thread.
  for (let day = 1; day <= 30; day++) write(1 + day, {}, [], { daysAgo: -day })
  const listed = await storedThreads.listExternalSessions('/work', [store])
  expect([listed.length, listed.some((thread) => thread.filePath === filePath)]).toEqual([30, false])
  expect(await storedThreads.findExternalSession(idOf(1), [store], '/work')).toMatchObject({ filePath })
})

test('a title fold goes on from its state, and from no other', () => {
  const fold = titleFolds.create()
  // This record has no title but counts as the first entry. The fold restored from the state must
  // remember that, or it would take `first_user_message` from the next record and give "Not
  // first".
  fold.accept(event('task_started'))
  const later = titleFolds.fromState(fold.toState())!
  for (const line of [{ first_user_message: 'Not first' }, typed('Typed')]) later.accept(line)
  expect([later.value(), titleFolds.fromState({ version: 1 })]).toEqual(['Typed', null])
})

test("a replay shows what was typed, patches as diffs and questions as text, and none of the program's notes", async () => {
  const patch = '*** Begin Patch\n*** Update File: a.ts\n@@\n keep\n-old\n+new\n*** End Patch'
  const questions = [{ header: 'Scope', question: 'How far?', options: [{ label: 'All', description: 'every file' }] }]
  // The developer's message and the environment note leave no trace, so the first update is "Go".
  // After it come the patch call, its output, the question call, the question as text and the
  // answer.
  const path = openHome().write(1, {}, [
    message('developer', 'Rules'),
    message('user', '<environment_context>\n</environment_context>'),
    message('user', 'Go'),
    item('custom_tool_call', { call_id: 'p', name: 'apply_patch', input: patch }),
    item('custom_tool_call_output', { call_id: 'p', output: 'plain' }),
    item('function_call', { call_id: 'q', name: 'request_user_input', arguments: JSON.stringify({ questions }) }),
    item('function_call_output', { call_id: 'q', output: [{ type: 'input_text', text: 'All' }] }),
  ])
  const { updates } = await readConversation({ adapterId: 'codex', conversationId: 'id', path })
  expect(updates).toMatchObject([
    { update: { sessionUpdate: 'user_message_chunk', content: { text: 'Go' } } },
    { update: { title: 'Edit a.ts', content: [{ path: 'a.ts', oldText: 'keep\nold\n', newText: 'keep\nnew\n' }] } },
    { update: { toolCallId: 'p', status: 'completed' } },
    { update: { toolCallId: 'q' } },
    { update: { content: { text: '**Scope**\nHow far?\n- All — every file\n\n' } } },
    { update: { content: [{ content: { text: 'All' } }] } },
  ])
  // The output "plain" is a string and not a list of `input_text` parts, so the call ends without
  // content.
  expect(updates[2]).not.toHaveProperty('update.content')
})

const at = Date.parse(timestamp)
const context = (type: string, more: object) => record('turn_context', { sandbox_policy: { type }, ...more })
/**
 * Settings as chosen by the user's side of the session, where `turn_context` tells those of a
 * turn. `more` can replace the approval policy or add a reviewer.
 */
const picked = (id: string, more = {}) =>
  record('event_msg', {
    type: 'thread_settings_applied',
    thread_settings: { active_permission_profile: { id }, approval_policy: 'on-request', ...more },
  })
/**
 * The cached tokens are part of the input: 100 with 70 cached is read as 30 of fresh input and 70
 * from the cache.
 */
const usage = { input_tokens: 100, cached_input_tokens: 70, total_tokens: 110 }

// Each row is a reader, a record and what the reader must make of it. The total of all tokens so
// far serves as a request's id, so 110 becomes "110" and 250 becomes "250". The 13 `chars` are the
// length of "Script failed". A context window of 0, limits with a `limit_id` of one model, and
// changes given as an array all yield nothing.
test.each<[(line: unknown) => unknown, object, unknown]>([
  [
    observationOf,
    context('workspace-write', { approval_policy: 'on-request' }),
    { modeId: 'workspace-write', settingsObservedAt: at },
  ],
  [
    observationOf,
    context('workspace-write', { approval_policy: 'on-request', approvals_reviewer: 'auto_review' }),
    { modeId: 'agent', settingsObservedAt: at },
  ],
  // Full access that still asks is none of the modes.
  [observationOf, picked(':danger-full-access'), null],
  [observationOf, picked(':read-only'), { modeId: 'read-only', settingsObservedAt: at }],
  [
    observationOf,
    picked(':workspace', { approvals_reviewer: 'auto_review' }),
    { modeId: 'agent', settingsObservedAt: at },
  ],
  [observationOf, context('danger-full-access', { approval_policy: 'on-request' }), null],
  [observationOf, event('token_count', { info: { last_token_usage: usage, model_context_window: 0 } }), null],
  [
    observationOf,
    limits(5),
    { rateLimits: [{ window: 'five_hour', usedPercentage: 5, resetsAt: at / 1000 + 60 }], rateLimitsObservedAt: at },
  ],
  [observationOf, limits(100, { limit_id: 'one-model' }), null],
  [touchedPathsOf, completed('FileChange', { changes: { '/a': { move_path: '/b' } } }), ['/a', '/b']],
  [touchedPathsOf, event('patch_apply_end', { changes: ['/a'] }), undefined],
  [
    promptCacheEventOf,
    event('token_count', { info: { last_token_usage: usage, total_token_usage: usage } }),
    { kind: 'request', id: '110', at: timestamp, input: 30, cacheRead: 70, cacheWrite: 0 },
  ],
  [
    turnFactsOf,
    item('function_call_output', { call_id: 'c', output: 'Script failed' }),
    { toolResults: [{ callId: 'c', chars: 13 }], toolFailure: { callId: 'c', kind: 'other' } },
  ],
  [
    turnFactsOf,
    event('token_count', {
      info: {
        total_token_usage: { total_tokens: 250 },
        last_token_usage: {
          input_tokens: 100,
          cached_input_tokens: 70,
          output_tokens: 10,
          reasoning_output_tokens: 4,
        },
      },
    }),
    { request: { id: '250', input: 30, cacheRead: 70, cacheWrite: 0, output: 10, thought: 4 } },
  ],
  [turnFactsOf, record('token_usage_record', { model: 'gpt-5.6' }), { model: { id: 'gpt-5.6', declared: 'response' } }],
])('facts of a record, case %#', (read, line, expected) => {
  expect(read(line)).toEqual(expected)
})

test('a prompt that was stopped before its answer is apart from the next one', async () => {
  const { idOf, write } = openHome()
  // The two prompts differ by one letter and no answer stands between them. Only the abort parts
  // them, and it has to appear as a `turn_complete`.
  const path = write(1, {}, [message('user', 'Mend the wal'), event('turn_aborted'), message('user', 'Mend the wall')])
  const kinds: string[] = []
  const { logger } = createRecordingLogger()
  const conversation = { adapterId: 'codex', conversationId: idOf(1), path }
  await replayTimedTranscript(readerHere(), conversation, logger, (update) => kinds.push(kindOf(update)))
  expect(kinds).toEqual(['user_message_chunk', 'turn_complete', 'user_message_chunk'])
})

test('only the last turn tells a failure and the limits', async () => {
  const { home, idOf, write } = openHome()
  const failed = (text: string) =>
    event('task_complete', { error: { message: text, codex_error_info: { http_failed: {} } } })
  // The settings event after the failure starts no turn, so failure and limits still hold. In the
  // second file `task_started` follows them and voids both.
  write(1, {}, [event('task_started'), limits(100), failed('Refused'), event('thread_settings_applied')])
  write(2, {}, [limits(100), failed('Refused'), event('task_started')])
  // A message of blanks alone is no failure.
  write(3, {}, [failed('  ')])
  // The fourth thread has no file. It gives a `lastStep` of -1 instead of a rejected promise.
  expect(await Promise.all([1, 2, 3, 4].map((n) => readTurnFailure(home, idOf(n))))).toMatchObject([
    { failure: 'Refused', failureAt: at, data: { codexErrorInfo: 'http_failed' } },
    { failure: null },
    { failure: null },
    { lastStep: -1 },
  ])
  expect(await Promise.all([1, 2].map((n) => readLastRateLimits(home, idOf(n))))).toMatchObject([
    [{ usedPercentage: 100 }],
    [],
  ])
})

test('the prompts of the last turn are known once it, or its agent, has ended', async () => {
  const { home, idOf, write } = openHome()
  const said = (text: string) => item('message', { role: 'user', content: [{ type: 'input_text', text }] })
  // A whole turn ahead of the last one, whose prompt must not show up in the result.
  const before = [event('task_started'), said('Before'), event('task_complete')]
  // The text `<image>` matches the pattern of program notes, so this message has no typed text,
  // and neither has the abort note after it. The two together add one empty text to "First".
  const image = item('message', { role: 'user', content: [{ text: '<image>' }, { type: 'input_image' }] })
  const last = [event('task_started'), said('First'), image, said('<turn_aborted>\n</turn_aborted>')]
  write(1, {}, [...before, ...last, event('turn_aborted')])
  write(2, {}, [...before, ...last])
  // Thread 1 has ended by itself and is known either way. Thread 2 is still open, so its prompts
  // are known only if the agent has ended. Thread 3 has no file and stays null.
  const read = (hasAgentEnded: boolean) =>
    Promise.all([1, 2, 3].map((n) => readLastPrompts(home, idOf(n), { hasAgentEnded })))
  expect(await Promise.all([false, true].map(read))).toEqual([
    [['First', ''], null, null],
    [['First', ''], ['First', ''], null],
  ])
})

// `base` is the thread forked from and `end` the ordinal at which its history stops, itself
// excluded. In thread 1 the requested message has ordinal 3. An end of 4 therefore keeps just that
// turn, 5 takes in "More", and 6 also the next `task_started`.
test.each([
  { name: 'ends with the turn', base: 1, end: 4, reason: undefined },
  {
    name: 'took input after the message',
    base: 1,
    end: 5,
    reason: 'the fork kept input sent after the requested message',
  },
  {
    name: 'took the next turn',
    base: 1,
    end: 6,
    reason: 'the fork does not end in the turn holding the requested message',
  },
  { name: 'comes from a fork without turns', base: 2, end: 9, reason: undefined },
  { name: 'comes from itself', base: 9, end: 9, reason: 'the fork source transcripts do not form a chain' },
  { name: 'comes from records without ordinals', base: 3, end: 9, reason: 'the fork transcript could not be read' },
  { name: 'comes from nowhere', base: 4, end: 9, reason: 'the fork source transcript was not found' },
])('a fork that $name', async ({ base, end, reason }) => {
  const { idOf, write, locate } = openHome()
  const from = (n: number, ordinal: number) => ({
    history_base: { thread_id: idOf(n), end_ordinal_exclusive: ordinal },
  })
  write(1, {}, [
    event('task_started', { turn_id: 'turn' }),
    typed('One'),
    message('assistant', 'Done', 'm'),
    typed('More'),
    event('task_started'),
  ])
  // A fork with no turns of its own, so a search has to go on into thread 1.
  write(2, from(1, 4))
  // The file exists, but its second line has no ordinal to compare with `end`.
  write(3, {}, [{ ...event('task_started'), ordinal: undefined }])
  write(9, from(base, end))
  expect(await verifyFork({ forkId: idOf(9), cwd: '/work', messageId: 'm' }, locate)).toEqual({ ok: !reason, reason })
  // The message is in thread 1 and not in thread 2, so the turn is found by following
  // `history_base`.
  expect(await findTurnOfMessage(idOf(2), 'm', '/work', locate)).toBe('turn')
})

test('children and grandchildren are found, each in its newest file', async () => {
  const { idOf, write } = openHome()
  // The parent's record of the spawn. It is the source of `spawnedAt` and `parentCallId`, which
  // the child's own file doesn't tell.
  const spawn = event('item_completed', {
    started_at_ms: 7,
    item: { type: 'SubAgentActivity', kind: 'started', id: 'call', agent_thread_id: idOf(2) },
  })
  const root = write(1, {}, [spawn], { daysAgo: 2 })
  const child = { parent_thread_id: idOf(1), agent_role: 'explorer' }
  // Thread 2 gets two files, a plain one made old and a compressed one written now. The newer must
  // win, though it is the packed one.
  utimesSync(write(2, child), 1000, 1000)
  const packed = write(2, child, [], { packed: true })
  write(3, { parent_thread_id: idOf(2) })
  // Its parent, thread 8, isn't in the tree of thread 1, so it must not be listed.
  write(4, { parent_thread_id: idOf(8) })
  const cached: string[] = []
  // A cache that never has an answer and notes which paths are put in.
  const links = { get: () => undefined, set: (path: string) => void cached.push(path) }
  expect(await locateChildRollouts(idOf(1), root, { links })).toMatchObject([
    { filePath: packed, type: 'explorer', spawnedAt: 7, parentCallId: 'call' },
    { runKey: idOf(3), parentRunKey: idOf(2), callKeyPrefix: `${idOf(1)}:subagent:${idOf(3)}:` },
  ])
  expect(cached).toEqual([packed])
})
