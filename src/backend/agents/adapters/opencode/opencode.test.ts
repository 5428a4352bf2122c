/*
 * Exercises the OpenCode adapter against real SQLite databases in a test agent's home.
 * `openOpenCode` creates a database with a few sessions that each break or keep one rule, tests
 * add messages to it in one of two table layouts, and then compare what the adapter lists,
 * replays, resumes or reports. Its write connection stays open during such a test, so reads run
 * beside a live writer. Other tests pass hook events in directly, or load the generated terminal
 * plugin as a module and turn what it sends into signals. `using` ends the databases and agents
 * with their scope.
 */
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, onTestFinished, test } from 'vitest'
import type { ResumeSource } from '#common/session/record.ts'
import { readConversation } from '#backend/agents/conversations/testing/read-conversation.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { openCodeStore } from '#test/kit/terminal-programs/opencode-store.ts'
import type { AgentAdapter } from '../agent-adapter.ts'
import { openStoredAgent } from '../testing/stored-agent.ts'
import { readChildSessionEvent } from './child-sessions.ts'
import { launchConfigEnv } from './launch-config.ts'
import { createOpenCodeAdapter } from './opencode.ts'

/**
 * Relative to the agent's home. `openOpenCode` joins it to that home, while `replay` takes it as
 * it stands.
 */
const database = '.local/share/opencode/opencode.db'

/** An OpenCode whose database is open for writing, as while it runs. */
function openOpenCode(files = {}) {
  const agent = openStoredAgent(createOpenCodeAdapter, files)
  const path = join(agent.home, database)
  mkdirSync(dirname(path), { recursive: true })
  const db = new DatabaseSync(path)
  // The columns have no types, so SQLite keeps values as they are inserted: the directory 7 of
  // `odd` stays a number and makes its row unusable. `silent` gets no message in the listing test,
  // `old` is archived, `child` has a parent, and `unnamed` still has a placeholder title. Tests
  // rely on these times, such as 30 for `s1` and 20 for `unnamed`.
  db.exec(`PRAGMA journal_mode = WAL; PRAGMA synchronous = OFF;
    CREATE TABLE session (id, directory, title, time_updated, time_archived, parent_id, cost);
    CREATE TABLE session_message (session_id, seq, type, time_created, data);
    CREATE TABLE message (id, session_id, time_created, data);
    CREATE TABLE part (id, message_id, data);
    INSERT INTO session VALUES ('s1', '/p', 'Named', 30, NULL, NULL, 0.5), ('silent', '/p', 'x', 40, NULL, NULL, 0),
      ('unnamed', '/p', 'New session - 2026-01-01T00:00:00Z', 20, NULL, NULL, 0),
      ('old', '/p', 'x', 50, 1, NULL, 0), ('child', '/p', 'x', 50, NULL, 's1', 0), ('odd', 7, 'x', 50, NULL, NULL, 0)`)
  // One counter supplies ids, sequence numbers and creation times, so whatever is added later also
  // sorts later, in either layout.
  let count = 100
  return {
    ...agent,
    db,
    path,
    addMessage(sessionId: string, data: object, ...parts: object[]) {
      // The id doubles as the creation time: the first message added gets 101 for both, and its
      // parts get 102, 103 and so on.
      const id = ++count
      db.prepare('INSERT INTO message VALUES (?, ?, ?, ?)').run(id, sessionId, id, JSON.stringify(data))
      for (const part of parts) db.prepare('INSERT INTO part VALUES (?, ?, ?)').run(++count, id, JSON.stringify(part))
    },
    // Writes the layout that keeps a message whole in one row, where `addMessage` spreads it over
    // `message` and `part`. Arguments are evaluated from left to right, so `seq` and
    // `time_created` receive the same new number.
    addWhole: (sessionId: string, type: string, data: object) =>
      db
        .prepare('INSERT INTO session_message VALUES (?, ?, ?, ?, ?)')
        .run(sessionId, ++count, type, count, JSON.stringify(data)),
    [Symbol.dispose]() {
      db.close()
      agent[Symbol.dispose]()
    },
  }
}

test('prompted root conversations are listed, whichever table holds their messages', async () => {
  using opencode = openOpenCode()
  const { adapter, env, path } = opencode
  // Only `s1` of these four may be listed. The other three are prompted too, so what keeps them
  // out is the archive mark, the parent or the numeric directory, not a lack of messages.
  for (const id of ['s1', 'old', 'child', 'odd']) opencode.addMessage(id, { role: 'user' })
  opencode.addWhole('unnamed', 'user', { text: 'Hi' })
  const stores = [
    { accountId: 'a', env },
    { accountId: 'b', env },
  ]
  // Both accounts lead to the same database, and the full listing names just the first of them.
  // `s1` comes before `unnamed` because 30 is newer than 20, and `silent` is left out as nobody
  // prompted it.
  expect(await adapter.listExternalSessions!('/p', stores)).toMatchObject([
    { sessionId: 's1', title: 'Named', accountId: 'a', resumeSource: { store: path } },
    { sessionId: 'unnamed', title: null },
  ])
  // The shallow listing treats each account by itself, so `s1` appears once for `a` and once for
  // `b`. `unnamed`, at 20, falls before the limit of 25. `odd`, at 50, passes the query but fails
  // the row check.
  const recent = await adapter.listExternalSessionsShallow!(stores, { sinceMs: 25, cap: 5 })
  expect(recent.map(({ accountId }) => accountId)).toEqual(['a', 'b'])
  expect(await adapter.findExternalSession!('child', stores)).toBeUndefined()
  expect(
    await adapter.listExternalSessions!('/p', [{ accountId: null, env: { ...env, OPENCODE_DB: ':memory:' } }]),
  ).toEqual([])
  // The cost of 0.5 comes straight from the `cost` column of `s1`.
  expect(await adapter.terminalSessionCost!({ sessionId: 's1', env })).toEqual({ amount: 0.5, currency: 'USD' })
})

test('a replay follows what is written, sees a changed schema, and leaves the log of the database', async () => {
  using opencode = openOpenCode()
  expect([await opencode.replay(database), await opencode.replay(database, 'gone')]).toMatchObject([
    { status: 'ok' },
    { status: 'not-found' },
  ])
  // Both edits share the call id `c`, and differ just in the state that is spread over the common
  // input.
  const edit = (state: object) => ({
    type: 'tool',
    tool: 'edit',
    callID: 'c',
    state: { input: { filePath: 'f', newString: 'n' }, ...state },
  })
  opencode.addWhole('s1', 'model-switched', {})
  opencode.addMessage(
    's1',
    { role: 'user' },
    { type: 'text', text: 'Go' },
    { type: 'text', text: 'File', synthetic: true },
  )
  opencode.addMessage(
    's1',
    { role: 'assistant' },
    edit({ status: 'completed', output: 'Done' }),
    edit({ status: 'error', error: 'No', output: 'More' }),
  )
  // Of the two user texts only `Go` may come through, as the other is synthetic, and
  // `model-switched` yields no update. Each edit gives two updates: the call, then its outcome.
  // The failed one tells the error first and the output after it.
  const { updates } = await opencode.replay(database)
  expect(updates).toMatchObject([
    { sessionUpdate: 'user_message_chunk', content: { text: 'Go' }, messageId: expect.any(String) },
    { toolCallId: 'c', title: 'Edit f', content: [{ type: 'diff', oldText: '', newText: 'n' }] },
    { status: 'completed' },
    { status: 'pending' },
    { status: 'failed', content: [{ content: { text: 'No' } }, { content: { text: 'More' } }] },
  ])
  // Index 2 is the completion of the first edit. Its output `Done` must not come as content, since
  // that could displace the diff which the call already showed.
  expect(updates[2]).not.toHaveProperty('content')

  // The reader may still hold a connection that remembers the columns of `part`. Dropping the
  // table raises SQLite's schema version, which makes `readIn` forget them. The replay then gives
  // just the message stored whole, instead of failing on a missing table.
  opencode.db.exec('DROP TABLE part')
  opencode.addWhole('s1', 'assistant', { content: [{ type: 'tool', id: 't', name: 'bash', state: {} }] })
  expect((await opencode.replay(database)).updates).toMatchObject([{ toolCallId: 't', title: 'Terminal' }])
  // Closes the reader's connections while the test's own is still open. The write-ahead log has to
  // survive that, because the writer goes on using it.
  opencode.adapter.disposeHistory!()
  expect(existsSync(`${opencode.path}-wal`)).toBe(true)
})

// Windows lets nobody replace a file that is open.
test.skipIf(process.platform === 'win32')('a database that was made anew is read as it is now', async () => {
  // `readStore` keeps a connection for some seconds after a read. In the second round such a
  // connection would still point to the deleted file and answer `Before`, if the device and inode
  // of the path were not compared first.
  using folder = temporaryFolder()
  const path = join(folder.path, 'data/opencode.db')
  for (const text of ['Before', 'After']) {
    // On the first round there is nothing to remove, which `force` allows. On the second, the
    // store of the first round has already been disposed, as `using` ends with each pass of the
    // loop.
    rmSync(dirname(path), { recursive: true, force: true })
    using store = openCodeStore(path)
    store.addSession('s', folder.path)
    store.say('s', 'user', text)
    const { updates } = await readConversation({ adapterId: 'opencode', conversationId: 's', path })
    expect(JSON.stringify(updates)).toContain(text)
  }
})

test('a message tells its tokens once, its model, and when it was finished', async () => {
  using opencode = openOpenCode()
  // OpenCode counts reasoning apart from output, while the expected request includes it: 13 + 7 =
  // 20 for `output`, with the 7 told again as `thought`.
  const tokens = { input: 40, output: 13, reasoning: 7, cache: { read: 60, write: 0 } }
  const text = { type: 'text', text: 'Hi' }
  opencode.addMessage('s1', { role: 'user', time: { created: 1000 } }, text)
  const time = { created: 2000, completed: 3000 }
  // The same text is given as two parts, so that one message makes two records. If each record
  // carried the tokens, they would be counted twice.
  opencode.addMessage('s1', { role: 'assistant', providerID: 'p', modelID: 'm', tokens, time }, text, text)
  const { records } = await opencode.replay(database)
  const times = records.map(({ at }) => at)
  const facts = records.flatMap(({ facts: told, at }) => (told ? [[told, at]] : []))
  const [prompted, finished] = ['1970-01-01T00:00:01.000Z', '1970-01-01T00:00:03.000Z']
  // The user's message has no completion time and falls back on its creation at 1000 ms. Both
  // records of the answer carry 3000, when it was completed, rather than 2000, when it began.
  expect(times).toEqual([prompted, finished, finished])
  const request = { input: 40, output: 20, cacheRead: 60, cacheWrite: 0, thought: 7 }
  expect(facts).toMatchObject([[{ request, model: { id: 'p/m' } }, finished]])
})

test('a message of very many parts is read whole, however it is cut into pieces', async () => {
  using opencode = openOpenCode()
  // The texts alone hold 21,390 characters, more than twice the 10,000 bytes given below, so the
  // middle message cannot fit into one piece.
  const texts = Array.from({ length: 2500 }, (_, each) => `part ${each}`)
  const say = (...said: string[]) =>
    opencode.addMessage(
      's1',
      { role: 'assistant', time: { completed: 1 } },
      ...said.map((text) => ({ type: 'text', text })),
    )
  // The short messages on either side show that nothing is lost or repeated where the long one
  // begins and ends.
  say('first')
  say(...texts)
  say('last')
  const conversation = { adapterId: 'opencode', conversationId: 's1', path: opencode.path }
  const { updates } = await readConversation(conversation, { bytes: 10_000 })
  // The arrays must match in length as well as order, so a part that is dropped or read twice
  // fails the test.
  expect(updates).toMatchObject(['first', ...texts, 'last'].map((text) => ({ update: { content: { text } } })))
})

test('of a long conversation only the end is shown, and its last message whatever its size', async () => {
  using opencode = openOpenCode()
  // Counted from the end, 900,000 and 1,000,000 characters make 1.9 million and are shown. The
  // next message would bring that to 5.9 million, so the replay stops there with a count of 2.
  for (const size of [4e6, 4e6, 1e6, 9e5]) opencode.addWhole('s1', 'user', { text: 'x'.repeat(size) })
  expect(await opencode.replay(database)).toMatchObject({ count: 2, truncated: true })
  // Nine million characters exceed what is shown of a conversation, yet the last message is still
  // given, alone. Without a limit all five come back, and nothing counts as truncated.
  opencode.addWhole('s1', 'user', { text: 'x'.repeat(9e6) })
  expect(await opencode.replay(database)).toMatchObject({ count: 1, truncated: true })
  expect(await opencode.replay(database, 's1', Infinity)).toMatchObject({ count: 5, truncated: false })
})

test.each<[string, { cwd?: string; source?: object }, string]>([
  ['child', {}, 'subagent sessions cannot be resumed directly'],
  ['old', {}, 'is archived'],
  ['odd', {}, 'reliably'],
  ['gone', {}, 'not found in the runtime database'],
  ['gone', { source: { family: 'opencode-legacy' } }, 'not found in the runtime database'],
  ['s1', { cwd: '/q' }, 'not found in the selected workspace'],
  ['s1', { cwd: '/q', source: {} }, 'not found in the selected source'],
  ['s1', { source: { store: '/other.db' } }, 'does not match this runtime database'],
  ['s1', { source: { family: 'future' } }, 'does not match the installed version'],
  ['s1', { source: { store: 7 } }, 'Invalid OpenCode resume source'],
])('resuming %s with %j is refused', (resumeHandle, { cwd = '/p', source }, reason) => {
  using opencode = openOpenCode()
  // An absent source stays undefined, which means that nobody selected one. Otherwise the defaults
  // describe a matching source and each case replaces one field, so the refusal can be traced to
  // that field. The cast is needed because some cases are invalid on purpose.
  const resumeSource = source && ({ version: 1, family: 'opencode', store: opencode.path, ...source } as ResumeSource)
  const launch = { cliVersion: '1.19.5', overrides: {}, env: opencode.env, strategy: 'acp' } as const
  // `prepareLaunch` checks the conversation before it returns, so the refusal is thrown at once
  // and not through a rejected promise.
  expect(() => opencode.adapter.prepareLaunch!({ ...launch, resumeHandle, resumeSource, cwd })).toThrow(reason)
})

test('a refusal by one of OpenCode’s own providers is told in its words, when it is new', async () => {
  using opencode = openOpenCode()
  const refusal = (acpSessionId: string, since = 0) =>
    opencode.adapter.promptAuthRefusal!({ env: opencode.env, acpSessionId, since })
  // Both sessions fail with the same 401, and differ in the provider alone: `s1` used OpenCode's
  // own, `silent` another.
  for (const [id, providerID] of [
    ['s1', 'opencode'],
    ['silent', 'other'],
  ] as const) {
    opencode.addWhole(id, 'assistant', { model: { providerID } })
    opencode.addWhole(id, 'idle', {
      outcome: 'failed',
      error: { type: 'provider.auth', status: 401, message: 'No balance' },
    })
  }
  // The other layout keeps the error within the message itself, under `data`, with `statusCode` in
  // place of `status`.
  opencode.addMessage('unnamed', { providerID: 'opencode', error: { data: { statusCode: 401, message: 'No card' } } })
  opencode.addMessage('old', { providerID: 'other', error: { data: { statusCode: 429, message: 'Sorry' } } })
  // The failure of `s1` was stored at a time just above 100, so it is too old for 9999. `silent`
  // gives null because the words of a foreign provider are not passed on as a refusal.
  expect([refusal('s1'), refusal('s1', 9999), refusal('silent'), refusal('unnamed')]).toEqual([
    'No balance',
    null,
    null,
    'No card',
  ])
  // The status, unlike the refusal, is told for any provider: 401 for `silent` and 429 for `old`.
  // A session that no database holds gives undefined.
  const statusOf = (acpSessionId: string) =>
    opencode.adapter.readFailureStatus!({ env: opencode.env, acpSessionId, since: 0 })
  expect([statusOf('silent'), statusOf('old'), statusOf('nobody')]).toEqual([401, 429, undefined])
})

test('the updates of a child session are marked, unless they are already', () => {
  // The reader answers with a pair, of which the second item holds the notification.
  const metaOf = (_meta?: object) =>
    readChildSessionEvent({
      rootSessionId: 'r',
      parentSessionId: 'p',
      childSessionId: 'c',
      type: 'update',
      update: { sessionUpdate: 'plan', _meta },
    })[1]
  const marked = (mark: unknown) => ({
    notification: { sessionId: 'r', update: { _meta: { 'opencode/child-session': mark } } },
  })
  // An update without a mark gets the ids of the child and its parent. One that already has a mark
  // keeps it, or the nearer origin would be overwritten.
  expect([metaOf(), metaOf({ 'opencode/child-session': 'own' })]).toMatchObject([
    marked({ id: 'c', parentID: 'p' }),
    marked('own'),
  ])
})

test.each([
  [
    'permission.asked',
    { id: 'p', permission: 'edit', patterns: ['x'], metadata: { filepath: '/f' } },
    { toolName: 'edit', toolInput: { file_path: '/f' } },
  ],
  [
    'permission.asked',
    { id: 'p', patterns: ['a', '', 'b'] },
    { toolName: 'permission', toolInput: { command: 'a, b' } },
  ],
  ['permission.replied', { requestID: 'p' }, { type: 'prompt_resolved', requestId: 'p' }],
  ['session.idle', { agent_id: 'child' }, { type: 'subagent_stop', agentId: 'child' }],
  ['session.error', { error: { name: 'MessageAbortedError' } }, { type: 'turn_interrupted' }],
])('the hook %s with %j', (event, hookInput, signal) => {
  // The second case names no permission, so the tool is called `permission`, and its patterns are
  // joined without the empty one. An idle session with an `agent_id` ends a sub-agent, not the
  // turn.
  using opencode = openStoredAgent(createOpenCodeAdapter)
  expect(opencode.signalOf({ event, hookInput })).toMatchObject(signal)
})

test('what a launch adds to the configuration keeps the person’s own', async () => {
  // The person's text ends in a trailing comma, which strict JSON forbids but OpenCode's
  // configuration may have. Lists are joined with the person's entries first, and servers of the
  // same name are merged field by field, so `url` survives beside `enabled`.
  const env = launchConfigEnv(
    { OPENCODE_CONFIG_CONTENT: '{"plugin":["mine"],"mcp":{"a":{"url":"u"}},}' },
    { plugin: ['ours'], mcp: { a: { enabled: false } } },
  )
  expect(JSON.parse(env.OPENCODE_CONFIG_CONTENT!)).toEqual({
    plugin: ['mine', 'ours'],
    mcp: { a: { url: 'u', enabled: false } },
  })

  using opencode = openStoredAgent(createOpenCodeAdapter, { '.config/opencode/opencode.jsonc': '// Mine\n{}' })
  const [mcp, context, ref] = [
    opencode.adapter.mcp!,
    { cwd: null, env: opencode.env },
    { name: 'a', scope: 'user' },
  ] as const
  const spec = { transport: 'stdio' as const, command: 'run', args: ['it'], env: { A: '1' } }
  // The server has to be added before it can be disabled. The list then shows the same spec with
  // `enabled` off, and the comment in the file survives both edits.
  await mcp.add!(context, ref, spec)
  await mcp.setEnabled!(context, ref, false)
  expect(await mcp.list(context)).toMatchObject([{ server: { enabled: false }, spec }])
  expect(readFileSync(join(opencode.home, '.config/opencode/opencode.jsonc'), 'utf8')).toContain('// Mine')
})

test('a chat gets the plugin that asks for its sub-agents, once OpenCode has what it installs before any plugin', async () => {
  const installed = { '.config/opencode/node_modules/@opencode-ai/plugin/package.json': '{}' }
  const configOf = async (strategy: 'acp' | 'terminal', files = {}) => {
    using opencode = openStoredAgent(createOpenCodeAdapter, files)
    const launch = { cliVersion: null, overrides: {}, env: opencode.env, cwd: '/p', strategy }
    // The launch is awaited here, because `using` disposes the agent as soon as this function
    // returns.
    return (await opencode.adapter.prepareLaunch!(launch)).env.OPENCODE_CONFIG_CONTENT
  }
  expect(await configOf('acp', installed)).toMatch(/"plugin":\["file:.*opencode-plugin/)
  // Either condition alone is not enough: a chat without the installed package and a terminal with
  // it both get no configuration at all.
  expect([await configOf('acp'), await configOf('terminal', installed)]).toEqual([undefined, undefined])
})

/**
 * The two hooks of the plugin that these tests call.
 */
interface PluginHooks {
  event: (given: object) => Promise<void>
  'chat.message': (input: object, output: object) => Promise<void>
}

/** Runs the plugin as OpenCode would, and collects what it reports. */
async function loadTerminalPlugin({ adapter }: { adapter: AgentAdapter }) {
  const sent: { event: string; hookInput: object }[] = []
  // The plugin is imported from a data URL and cannot reach this closure, so its reports come back
  // through a global. The relay module looks the function up at each call, so a module cached by
  // its URL still reports to the test that runs now.
  Object.assign(globalThis, { reportHookEvent: (event: (typeof sent)[number]) => sent.push(event) })
  onTestFinished(() => void Reflect.deleteProperty(globalThis, 'reportHookEvent'))
  const toModule = (source: string) => `data:text/javascript,${encodeURIComponent(source)}`
  // Filled by `stageFile` while `nativeHooks` runs, so it must not be imported before that has
  // finished.
  let source = ''
  const relay = {
    command: () => '',
    heldTimeoutSeconds: 1,
    moduleUrl: toModule('export const reportHookEvent = (event) => globalThis.reportHookEvent(event)'),
    // Keeps the plugin's source in memory in place of writing it, and answers with a path, as the
    // relay's callers expect one.
    stageFile: (_path: string, content: string) => ((source = content), '/orvane.js'),
  }
  const program = { command: '', args: [], env: {}, cwd: '' }
  await adapter.hooks!.nativeHooks!({ relay, program, logger: createRecordingLogger().logger })
  // `Orvane` is called anew for each test, so the hooks start without a turn that an earlier test
  // interrupted.
  const { Orvane } = (await import(toModule(source))) as { Orvane: (host: object) => Promise<PluginHooks> }
  return { sent, hooks: await Orvane({ directory: '/work' }) }
}

test('a prompt in a terminal tells which agent it is for, as the person may have gone over to another one', async () => {
  using opencode = openStoredAgent(createOpenCodeAdapter)
  const { sent, hooks } = await loadTerminalPlugin(opencode)
  await hooks['chat.message'](
    { sessionID: 's1' },
    { message: { agent: 'plan' }, parts: [{ type: 'text', text: 'Go' }] },
  )
  // The agent `plan` named in the message comes out as the permission mode, so a change made
  // inside the terminal is noticed with the next prompt.
  expect(opencode.signalOf(sent.at(-1)!)).toMatchObject({ type: 'prompt_submitted', permissionMode: 'plan' })
})

test('a turn that the person stopped ends as cancelled, however often, and the next one does not', async () => {
  using opencode = openStoredAgent(createOpenCodeAdapter)
  const {
    sent,
    hooks: { event },
  } = await loadTerminalPlugin(opencode)
  // Wraps a type and its properties in the envelope that OpenCode passes to `event`, with the same
  // session each time.
  const tell = (type: string, more = {}) => event({ event: { type, properties: { sessionID: 's1', ...more } } })
  await tell('session.error', { error: { name: 'MessageAbortedError' } })
  await tell('session.idle')
  await tell('session.idle')
  // A busy status starts a new turn and drops the mark of the stopped one. Without that, the idle
  // after it would count as cancelled too.
  await tell('session.status', { status: { type: 'busy' } })
  await tell('session.idle')
  // Before the answer has begun, no event tells of the error.
  await tell('message.updated', { info: { id: 'm1', role: 'assistant', error: { name: 'MessageAbortedError' } } })
  // The error arrived just with the message this time, and has to mark the idle all the same.
  await tell('session.idle')
  // Seven events were told but five are sent: the busy status and the updated message change what
  // the plugin remembers, and report nothing themselves.
  expect(sent.map((each) => opencode.signalOf(each))).toMatchObject([
    { type: 'turn_interrupted' },
    { type: 'idle', cancelled: true },
    { type: 'idle', cancelled: true },
    expect.not.objectContaining({ cancelled: true }),
    { type: 'idle', cancelled: true },
  ])
})
