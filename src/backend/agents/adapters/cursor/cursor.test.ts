/*
 * Exercises the Cursor adapter on chat stores, metadata, transcripts and trust marks laid out
 * under a home folder. Most tests open an agent on given files, add SQLite stores with
 * `writeStore` where chats are needed, then call the adapter as a host would. The expected values
 * pin down what the replay keeps, which chats a folder lists, and the exact answers sent back for
 * questions.
 */
import { createHash } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { jsonLines, openStoredAgent } from '../testing/stored-agent.ts'
import { createCursorAdapter } from './cursor.ts'
import { methods, workspaceKey } from './layout.ts'

/**
 * Each message becomes a blob under its own hash, a root blob lists the ids in order, and the one
 * meta row names the root. Without messages there is no root id at all. Fields of `meta` are
 * spread last, so they win over the root's.
 */
function writeStore(path: string, messages: unknown[], meta: object = {}) {
  mkdirSync(dirname(path), { recursive: true })
  using db = new DatabaseSync(path)
  db.exec('CREATE TABLE meta (key TEXT, value TEXT); CREATE TABLE blobs (id TEXT PRIMARY KEY, data BLOB)')
  const put = (data: Buffer) => {
    const id = createHash('sha256').update(data).digest('hex')
    // The id follows from the data, so two equal messages share one row. Without OR IGNORE the
    // second would break the primary key.
    db.prepare('INSERT OR IGNORE INTO blobs VALUES (?, ?)').run(id, data)
    return id
  }
  // A Buffer is stored byte for byte, which lets a test plant a blob that is not JSON.
  const ids = messages.map((message) => put(Buffer.isBuffer(message) ? message : Buffer.from(JSON.stringify(message))))
  // In each `0a20`, tag 10 is field 1 with wire type 2, and 0x20 is the 32 bytes of a SHA-256. The
  // closing `10ac02` is tag 16, field 2 with the number 44 + 2 * 128 = 300, which `messageIdsOf`
  // has to step over without taking it for an id.
  const root = ids.length > 0 && {
    latestRootBlobId: put(Buffer.from(`${ids.map((id) => `0a20${id}`).join('')}10ac02`, 'hex')),
  }
  db.prepare("INSERT INTO meta VALUES ('0', ?)").run(Buffer.from(JSON.stringify({ ...root, ...meta })).toString('hex'))
}

const said = (content: unknown) => ({ role: 'assistant', content })

test('a store is replayed in the order of its root, past a blob that is no message', async () => {
  using cursor = openStoredAgent(createCursorAdapter, { damaged: 'no database, and long enough to have a header' })
  writeStore(join(cursor.home, 'empty'), [])
  writeStore(join(cursor.home, 'chat'), [
    { role: 'user', content: '<user_info>Linux</user_info>' },
    { role: 'user', content: [{ type: 'text', text: '<user_query>\nGo\n</user_query>' }] },
    Buffer.from([255, 0]),
    said([{ type: 'tool-call', toolCallId: 'c', toolName: 'StrReplace', input: { path: 'f' } }]),
    { role: 'tool', content: [{ type: 'tool-result', toolCallId: 'c', result: { ok: 1 } }] },
  ])
  // Five messages give three updates: the machine's description and the two stray bytes yield
  // nothing, the query loses its wrapper and line breaks, and a result that is no text is shown as
  // JSON.
  expect((await cursor.replay('chat')).updates).toMatchObject([
    { sessionUpdate: 'user_message_chunk', content: { text: 'Go' } },
    { title: 'StrReplace f', kind: 'edit', rawInput: { path: 'f' } },
    { status: 'completed', content: [{ content: { text: '{"ok":1}' } }] },
  ])
  const others = await Promise.all(['empty', 'missing', 'damaged'].map((name) => cursor.replay(name)))
  // A chat without messages is still a readable one, so it differs from a chat with no store and
  // from a store that is no database.
  expect(others.map(({ status }) => status)).toEqual(['ok', 'not-found', 'unreadable'])
})

test('of a long chat only the end is replayed, and always its last message', async () => {
  using cursor = openStoredAgent(createCursorAdapter)
  // At three million characters a message, the default limit lets one through, while Infinity as
  // the limit lets all three through.
  writeStore(
    join(cursor.home, 'chat'),
    ['a', 'b', 'c'].map((letter) => said(letter.repeat(3_000_000))),
  )
  expect(await cursor.replay('chat')).toMatchObject({ count: 1, truncated: true })
  expect(await cursor.replay('chat', 's1', Infinity)).toMatchObject({ count: 3, truncated: false })
})

test('the chats of a folder are those of its terminals and its chat sessions', async () => {
  const chats = `.cursor/chats/${workspaceKey('/p')}`
  using cursor = openStoredAgent(createCursorAdapter, {
    [`${chats}/silent/meta.json`]: '{"hasConversation":false}',
    [`${chats}/damaged/store.db`]: 'no database, and long enough to have a header',
    '.cursor/acp-sessions/here/meta.json': '{"cwd":"/p","title":"Chat"}',
    '.cursor/acp-sessions/there/meta.json': '{"cwd":"/q"}',
  })
  for (const chat of [`${chats}/typed`, `${chats}/silent`, '.cursor/acp-sessions/here', '.cursor/acp-sessions/there']) {
    // Every store carries the name `Typed`, so the title `Chat` of `here` proves that meta.json
    // goes before the store.
    writeStore(join(cursor.home, chat, 'store.db'), [said('Hi')], { name: 'Typed' })
  }
  // Missing on purpose are `silent`, whose metadata denies a conversation, `damaged`, which cannot
  // be read, and `there`, which belongs to `/q`. The store of `typed` names no folder, so its
  // `cwd` is the one that was asked for.
  expect(await cursor.adapter.listExternalSessions!('/p', cursor.stores)).toMatchObject([
    { sessionId: 'here', title: 'Chat' },
    { sessionId: 'typed', title: 'Typed', cwd: '/p' },
  ])
  // No chat lies under the key of `/moved`, so the lookup has to fall back to the folders of all
  // workspaces.
  const path = await cursor.adapter.externalTranscripts!.locate!('typed', '/moved', null)
  expect(path).toBe(join(cursor.home, chats, 'typed/store.db'))
})

test('questions are answered with the ids of their options', () => {
  using cursor = openStoredAgent(createCursorAdapter)
  const question = {
    id: 'q',
    prompt: 'Sure?',
    options: [
      { id: 'a', label: 'Yes' },
      { id: 'b', label: 'Yes' },
      { id: 'c', label: ' ' },
    ],
  }
  // Two questions with one id could not be told apart in the answer, so the whole request is
  // refused.
  expect(cursor.readRequest(methods.question, { questions: [question, question] })).toBeNull()
  const form = cursor.readRequest(methods.question, { questions: [question] })!
  // Equal labels are numbered to stay distinct, and a blank label gives way to the option's id.
  const oneOf = [{ const: 'Yes' }, { const: 'Yes (2)' }, { const: 'c' }]
  expect(form.request).toMatchObject({ message: 'Sure?', requestedSchema: { properties: { question_0: { oneOf } } } })
  const responses = [
    { action: 'accept', content: { question_0: 'Yes (2)' } },
    { action: 'accept', content: {} },
    { action: 'cancel' },
  ]
  // `Yes (2)` must lead back to option `b`, although both options were labelled `Yes`. Accepting
  // without a choice counts as skipping, not as an empty answer.
  expect(responses.map((response) => form.wire(response))).toEqual([
    { outcome: { outcome: 'answered', answers: [{ questionId: 'q', selectedOptionIds: ['b'] }] } },
    { outcome: { outcome: 'skipped' } },
    { outcome: { outcome: 'cancelled' } },
  ])
})

test.each([
  [{}, '# Plan'],
  [{ plan: 'As written', name: 'N' }, 'As written'],
  [
    {
      name: 'N',
      overview: 'O',
      todos: [{ content: 'a', status: 'completed' }],
      phases: [{ todos: [{ content: 'b' }] }, { name: 'P' }, {}],
    },
    '# N\n\nO\n\n- [x] a\n\n- [ ] b\n\n## P',
  ],
])('the plan %j', (plan, markdown) => {
  using cursor = openStoredAgent(createCursorAdapter)
  expect(cursor.readRequest(methods.plan, { toolCallId: 'c', ...plan })?.markdown).toBe(markdown)
})

test('a workspace is trusted once, and a failure is an outcome', async () => {
  // `blocked` is a file where the workspace's folder would have to be, so the mark for `/blocked`
  // cannot be written.
  using cursor = openStoredAgent(createCursorAdapter, { '.cursor/projects/blocked': '' })
  const trust = (folder: string) => cursor.adapter.markFolderTrusted!(cursor.env, folder)
  const outcomes = [await trust('/a/b.c'), await trust('/a/b.c'), await trust('/blocked')]
  expect(outcomes.map(({ outcome }) => outcome)).toEqual(['written', 'already-trusted', 'write-failed'])
  // Each run of other characters turns into one dash and the leading dash is dropped: `/a/b.c`
  // becomes `-a-b-c`, then `a-b-c`.
  const folder = join(cursor.home, '.cursor/projects/a-b-c')
  // Exactly one entry: writing the mark leaves no temporary file behind.
  expect(readdirSync(folder)).toEqual(['.workspace-trusted'])
  expect(JSON.parse(readFileSync(join(folder, '.workspace-trusted'), 'utf8'))).toMatchObject({
    workspacePath: '/a/b.c',
  })
})

test('only the latest turn of a terminal run can have failed', async () => {
  const failed = { type: 'turn_ended', status: 'error', error: ' No credits ' }
  const transcript = (id: string) => `.cursor/projects/p/agent-transcripts/${id}/${id}.jsonl`
  using cursor = openStoredAgent(createCursorAdapter, {
    [transcript('failed')]: jsonLines({ role: 'user' }, failed),
    [transcript('again')]: jsonLines(failed, { role: 'user' }),
    [transcript('.hidden')]: jsonLines(failed),
  })
  const read = (sessionId: string) =>
    cursor.adapter.externalTranscripts!.readTurnFailure!({ sessionId, env: cursor.env })
  // In `again` a prompt follows the failed end, so that failure is over. The file of `.hidden`
  // exists, but an id with a leading dot is refused, hence the position -1 of a missing
  // transcript.
  expect(await Promise.all(['failed', 'again', '.hidden'].map(read))).toMatchObject([
    { failure: 'No credits', latestTurnOnly: true },
    { failure: null },
    { lastStep: -1 },
  ])
})
