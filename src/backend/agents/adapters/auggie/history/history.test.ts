/*
 * Checks how stored history is replayed, listed, located and resumed, against small files in a
 * temporary folder. The tests share their fixtures: a legacy document with two exchanges and a
 * summary, and a line file with a fork. Expected values follow from details in these fixtures,
 * such as a tool call without a result, so a change to them can affect several tests at once.
 */
import { linkSync, symlinkSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readConversation } from '#backend/agents/conversations/testing/read-conversation.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { AuggieLegacyDocumentValidator, validateLegacyDocument } from './legacy-document.ts'
import { listCopies } from './listing.ts'
import { assertResumable, probeCopy, v2SubfolderOf } from './locate.ts'

const state = (ide_state_node: object) => ({ type: 4, ide_state_node })
const call = (tool_use_id: string, tool_name: string, input: object) => ({
  type: 5,
  tool_use: { tool_use_id, tool_name, input_json: JSON.stringify(input) },
})
const result = (tool_use_id: string) => ({ type: 1, tool_result_node: { tool_use_id, content: 'Said' } })
/**
 * Quotes, a backslash and characters of two and three bytes let small chunks split escapes and
 * characters. Call `e` gets its result in the second exchange, `lost` gets none. The first state
 * is empty, and the second puts `repository_root` ahead of `folder_root`, so the expected folder
 * `/work` shows that the preference does not follow the order in the file.
 */
const exchanges = [
  {
    request_message: 'Mend "ä€" \\',
    request_nodes: [{ type: 0, text_node: { content: 'Typed' } }, state({})],
    response_nodes: [
      call('e', 'str-replace-editor', { path: 'a', new_str_2: 'N', old_str_2: 'O', old_str: 'gone' }),
      call('lost', 'launch-process', {}),
    ],
  },
  {
    request_nodes: [
      result('e'),
      state({ workspace_folders: [{ repository_root: '/repository', folder_root: '/work' }] }),
    ],
    response_text: 'Done',
  },
]
const chatHistory = [
  ...exchanges.map((exchange, minute) => ({ exchange, finishedAt: `2026-01-01T00:0${minute}:00Z` })),
  { isHistorySummary: true, exchange: { response_text: 'Summary' } },
]
/**
 * The indentation puts white space between the marks, and `-1.5e3` is written as `-1500`, the text
 * that a later case replaces.
 */
const legacy = (more: object = {}) =>
  JSON.stringify({ sessionId: 'old', created: 'c', modified: 'm', count: -1.5e3, chatHistory, ...more }, null, 1)

const said = (id: string, parentId: string | null, role: string, content: string) => ({
  type: 'message',
  id,
  parentId,
  message: { role, content },
})
/**
 * Entries 2 and 3 share parent 1; as 3 comes last, `Left` must not be replayed.
 */
const v2 = [
  { type: 'session', id: 'new', cwd: '/work' },
  said('1', null, 'user', 'First'),
  said('2', '1', 'assistant', 'Left'),
  said('3', '1', 'assistant', 'Kept'),
]
/**
 * `misnamed` holds the id `old`, `cut` lacks its closing brace, and the line file ends without a
 * line break.
 */
const files = {
  'sessions/old.json': legacy(),
  'sessions/misnamed.json': legacy(),
  'sessions/cut.json': legacy({ sessionId: 'cut' }).slice(0, -1),
  'sessions-v2/--work--/new.jsonl': v2.map((entry) => JSON.stringify(entry)).join('\n'),
}

async function replay(path: string, id: string) {
  const { status, updates } = await readConversation({ adapterId: 'auggie', conversationId: id, path })
  return { status, updates: updates.map((update) => ('update' in update ? update.update : update)) }
}

test.each([1, 2, 7, 4096])('a document is read the same in chunks of %i bytes', async (chunkBytes) => {
  using folder = temporaryFolder(files)
  await using file = await open(join(folder.path, 'sessions/old.json'))
  const { size } = await file.stat()
  expect(await validateLegacyDocument(file, size, 'old', chunkBytes)).toEqual({
    sessionId: 'old',
    cwd: '/work',
    title: 'Mend "ä€" \\',
  })
  // Asking for one byte more than there is stands for a file that shrank while it was read.
  await expect(validateLegacyDocument(file, size + 1, 'old', chunkBytes)).rejects.toThrow('History changed during read')
})

test.each([
  legacy({ modified: '' }),
  legacy({ chatHistory: {} }),
  legacy({ sessionId: 'other' }),
  `${legacy()}{}`,
  legacy().replace('-1500', '15x'),
  legacy().replace(/}$/, ',}'),
])('an unsound document is refused, case %#', (text) => {
  const validator = new AuggieLegacyDocumentValidator('old')
  // Some cases fail in `push` and others in `finish`, so both run inside the expectation.
  // `Invalid` begins the messages of the scanner and of the validator alike.
  expect(() => (validator.push(text), validator.finish())).toThrow('Invalid')
})

test('what is replayed has the time at which its exchange ended', async () => {
  using folder = temporaryFolder(files)
  const conversation = { adapterId: 'auggie', conversationId: 'old', path: join(folder.path, 'sessions/old.json') }
  const { records } = await readConversation(conversation)
  expect(records.map(({ at }) => at)).toEqual(['2026-01-01T00:00:00Z', '2026-01-01T00:01:00Z'])
})

test('both forms are replayed, and a damaged file gives nothing', async () => {
  using folder = temporaryFolder(files)
  const { updates } = await replay(join(folder.path, 'sessions/old.json'), 'old')
  expect(updates).toMatchObject([
    { content: { text: 'Typed' } },
    {
      title: 'Edit a',
      content: [
        { oldText: 'gone', newText: '' },
        { oldText: 'O', newText: 'N' },
      ],
      locations: [{ path: 'a' }, { path: 'a' }],
    },
    { title: 'Terminal' },
    { toolCallId: 'lost', status: 'failed', kind: 'execute' },
    { toolCallId: 'e', status: 'completed' },
    { content: { text: 'Done' } },
  ])
  // This is the completion of `e`; its result node carries `Said`, yet the update must have no
  // content.
  expect(updates[4]).not.toHaveProperty('content')
  expect((await replay(join(folder.path, 'sessions-v2/--work--/new.jsonl'), 'new')).updates).toMatchObject([
    { content: { text: 'First' } },
    { content: { text: 'Kept' } },
  ])
  expect(await replay(join(folder.path, 'sessions/cut.json'), 'cut')).toEqual({ status: 'unreadable', updates: [] })
})

test('a listing has each sound file once, and a link makes absence unsure', async () => {
  using folder = temporaryFolder({ ...files, 'sessions-v2/--zz--/note': '' })
  // The hard link gives the same file a second path, and the listing must still show it once.
  linkSync(join(folder.path, 'sessions-v2/--work--/new.jsonl'), join(folder.path, 'sessions-v2/--zz--/new.jsonl'))
  expect(await listCopies(folder.path, { cwd: '/work' })).toMatchObject([
    { sessionId: 'new', title: 'First', resumeSource: { version: 2 } },
    { sessionId: 'old', resumeSource: { family: 'legacy' } },
  ])
  expect(await listCopies(folder.path, { cwd: '/other' })).toEqual([])
  expect(await Promise.all(['old', 'new', 'none'].map((id) => probeCopy(folder.path, id)))).toEqual([
    'present',
    'present',
    'absent',
  ])
  // A linked folder may hide a copy, so the answer changes from `absent` to `unknown`. The type
  // `junction` matters on Windows alone.
  symlinkSync(folder.path, join(folder.path, 'sessions-v2/link'), 'junction')
  expect(await probeCopy(folder.path, 'none')).toBe('unknown')
  // The colon and both backslashes become dashes, hence `C--work-repo`, with two more dashes on
  // either side.
  expect(v2SubfolderOf('C:\\work\\repo')).toBe('--C--work-repo--')
})

test('a resume needs its copy, and the program that wrote it', async () => {
  using folder = temporaryFolder(files)
  const lookup = { cwd: '/work' }
  await assertResumable(folder.path, 'old', lookup, 'legacy')
  await assertResumable(folder.path, 'new', lookup, '1.2.1')
  await expect(assertResumable(folder.path, 'old', lookup, '1.2.1')).rejects.toThrow('uses Auggie legacy history')
  await expect(assertResumable(folder.path, 'new', lookup, 'legacy')).rejects.toThrow('uses Auggie 1.2.1 history')
  // The source names a file that exists, this test, but is no copy of the conversation; the sound
  // copy in the folder must not be used instead.
  const source = { version: 2, store: folder.path, family: 'v2', filePath: import.meta.filename } as const
  await expect(assertResumable(folder.path, 'new', { ...lookup, source }, '1.2.1')).rejects.toThrow(
    'copy is unavailable',
  )
})
