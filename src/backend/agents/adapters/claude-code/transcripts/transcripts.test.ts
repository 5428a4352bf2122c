/*
 * Checks the reading of stored Claude Code transcripts from end to end and in its parts: replay,
 * titles, lookup of conversations, forks, usage facts and tool texts. The builders at the top
 * produce transcript records, which the tests join into lines and write to temporary folders laid
 * out like a configuration folder. Those folders are declared with `using`, so they are disposed
 * of when the test's scope ends. Most expectations use toMatchObject and so state only the fields
 * that matter.
 */
import { realpathSync, symlinkSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { injectContextBlock } from '#common/prompts/injected-context.ts'
import { readConversation } from '#backend/agents/conversations/testing/read-conversation.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { toolCallAnswerState, verifyForkTranscript } from './checks.ts'
import { findTranscriptPath, listStoredSessionIds, probeTranscript } from './locate.ts'
import { diffRequestSettings, promptCacheEventOf } from './prompt-cache.ts'
import { skipJsonValue } from '#backend/agents/uncalled/skip-json.ts'
import {
  findExternalSession,
  isOneShotSdkTranscript,
  listExternalSessions,
  listExternalSessionsShallow,
} from './stored-conversations.ts'
import { chooseClaudeTitle, ClaudeTitleFold, readTranscriptTitle } from './titles.ts'
import { reporterOf } from './tools/reporters.ts'
import { parseTaskList } from './tools/task-results.ts'
import { classifyToolError } from './tools/tool-errors.ts'
import { turnFactsOf } from './turn-facts.ts'

/**
 * One JSON record per line, with no line break at the end.
 */
const lines = (...records: object[]) => records.map((record) => JSON.stringify(record)).join('\n')
const user = (content: unknown, more = {}) => ({ type: 'user', cwd: '/p', message: { content }, ...more })
/**
 * `id` is the id of the message, not of a tool call; `more` adds fields to the record itself.
 */
const answer = (id: string, block: object, more = {}) => ({
  type: 'assistant',
  cwd: '/p',
  message: { id, content: [block] },
  ...more,
})
const call = (id: string, name: string, input: object) => answer('m', { type: 'tool_use', id, name, input })
/**
 * `more` lands on the record, such as toolUseResult or a timestamp, while `block` lands on the
 * tool_result block, such as is_error.
 */
const result = (id: string, content: string, more = {}, block = {}) =>
  user([{ type: 'tool_result', tool_use_id: id, content, ...block }], more)
const queued = (prompt: string) => ({ type: 'attachment', attachment: { type: 'queued_command', prompt } })

test('a replay shows prompts, true diffs, terminals and plans, and passes over damage and side chains', async () => {
  // The hunk gives the old text "x\na" and the new text "x\nb"; the line that begins with a
  // backslash belongs to neither.
  const structuredPatch = [{ newStart: 7, lines: [' x', '-a', '+b', '\\ No newline at end of file'] }]
  // The first line is broken JSON on purpose, and the replay must carry on with the records after
  // it.
  using folder = temporaryFolder({
    t: `{broken\n${lines(
      user(injectContextBlock('<orvane-inbox>News</orvane-inbox>', 'Mend it').text),
      answer('s', { type: 'text', text: 'aside' }, { isSidechain: true }),
      call('e', 'Edit', { file_path: '/p/f', old_string: 'a', new_string: 'b' }),
      result('e', 'ok', { toolUseResult: { filePath: '/p/f', structuredPatch } }),
      call('b', 'Bash', { command: 'false' }),
      result('b', 'Exit code 3', {}, { is_error: true }),
      call('t', 'TaskCreate', { subject: 'Test' }),
      queued('And test it'),
      queued('<task-notification>Build ended</task-notification>'),
      result('t', 'Task #1 created'),
      call('r', 'Read', {}),
      user('[Request interrupted by user]'),
    )}`,
  })
  const replay = (name: string) =>
    readConversation({ adapterId: 'claude-code', conversationId: 'c', path: join(folder.path, name) })
  const { updates } = await replay('t')
  // The order is part of the expectation. The failed command gives two updates, its output and
  // then its exit code 3. The side chain's "aside" and the task notification leave no trace. The
  // prompt queued while TaskCreate is open counts as steered, and the plan entry follows that
  // call's result. The Read call never gets a result, so the interruption closes it as failed
  // before the turn stops as cancelled.
  expect(updates.map((one) => (one.type === 'session_update' ? one.update : one))).toMatchObject([
    { text: 'Mend it' },
    { title: 'Edit f' },
    { content: [{ oldText: 'x\na', newText: 'x\nb' }], locations: [{ line: 7 }] },
    { status: 'completed' },
    { title: 'false' },
    { _meta: { terminal_output: { data: 'Exit code 3' } } },
    { status: 'failed', _meta: { terminal_exit: { exit_code: 3 } } },
    { title: 'Create task: Test' },
    { text: 'And test it', steered: true },
    { status: 'completed' },
    { entries: [{ content: 'Test', status: 'pending' }] },
    { title: 'Read File' },
    { toolCallId: 'r', status: 'failed' },
    { stopReason: 'cancelled' },
  ])
  expect(await replay('gone')).toMatchObject({ status: 'not-found' })
})

// The folder is /p, so /p/f is shortened to "f" while /q/f stays whole. The range 10 to 14 comes
// from offset 10 and limit 5. The last row makes sure that a name found on every object's
// prototype is treated as an unknown tool.
test.each([
  ['Read', { file_path: '/p/f', offset: 10, limit: 5 }, 'Read f (10 - 14)'],
  ['Read', { file_path: '/q/f', offset: 10 }, 'Read /q/f (from line 10)'],
  ['Grep', { pattern: 'x', glob: '*.ts', head_limit: 5, '-i': true }, 'grep -i | head -5 --include="*.ts" "x"'],
  ['Write', { content: 'x' }, 'Preparing file…'],
  ['constructor', {}, 'constructor'],
])('%s %j is titled %s', (name, input, title) => expect(reporterOf(name).toolUse(input, '/p').title).toBe(title))

test('tasks and errors are read from their texts', () => {
  expect(parseTaskList('#3 [pending] Fix it (dev) [blocked by #1, #2]')).toEqual([
    { id: '3', status: 'pending', subject: 'Fix it', owner: 'dev', blockedBy: ['1', '2'] },
  ])
  // The first line alone would parse; the second must spoil the whole list.
  expect(parseTaskList('#3 [pending] Fix it\nnonsense')).toBeUndefined()
  // The first text also says "timed out", but the exit code rule comes earlier. In the third the
  // telling word begins after 200 characters, beyond the part that is searched.
  const texts = [
    '<tool_use_error>Exit code 1 timed out',
    'Error: request timed out',
    `${'x'.repeat(200)}InputValidationError`,
  ]
  expect(texts.map(classifyToolError)).toEqual(['command_failed', 'timeout', 'other'])
})

test('a prompt that was pasted into the program is shown as it was written', async () => {
  // The wrapper that surrounds pasted text, with its line breaks; the replay must remove the tags.
  const pasted = (text: string) => `\n\n<pasted_content id="9f29">\n${text}\n</pasted_content id="9f29">\n`
  const { text } = injectContextBlock('<orvane-inbox>News</orvane-inbox>', 'Mend\nthe cart')
  using folder = temporaryFolder({ t: lines(user(pasted(text)), user(`See${pasted('a\nb')}\n and go on`)) })
  const conversation = { adapterId: 'claude-code', conversationId: 'c', path: join(folder.path, 't') }
  const { updates } = await readConversation(conversation)
  // A prompt that is wholly pasted loses the surrounding blank lines and the injected block,
  // whereas a paste in the middle of a prompt keeps the line breaks around it.
  expect(updates).toMatchObject([{ text: 'Mend\nthe cart' }, { text: 'See\n\na\nb\n\n and go on' }])
})

test('a title falls through what is empty, outlives a restart, and is found at both ends of a large file', async () => {
  const custom = (customTitle: string) => ({ type: 'custom-title', customTitle })
  // The later, empty custom title cancels "Mine", so the choice falls to the generated title.
  expect(chooseClaudeTitle([custom('Mine'), { type: 'ai-title', aiTitle: 'Made' }, custom('')])).toBe('Made')
  const prompted = (lastPrompt: string) => ({ type: 'last-prompt', lastPrompt })
  // An injected context block that was recorded as the last prompt. Neither it nor a slug made
  // from such text may become the title, so the older prompt "Go" wins.
  const told = prompted('<orvane-context> The <orvane-task-resources> block below lists the work…')
  for (const slug of ['orvane-context-the-swift-cat', 'pasted-content-id-9f29-the-swift-cat']) {
    expect(chooseClaudeTitle([{ slug }, prompted('Go'), told])).toBe('Go')
  }
  const fold = new ClaudeTitleFold()
  fold.accept({ type: 'last-prompt', lastPrompt: 'x'.repeat(99) })
  // The state passes through toState and fromState, and the prompt of 99 characters comes back as
  // a title of 80.
  expect(ClaudeTitleFold.fromState(fold.toState())?.value()).toHaveLength(80)
  expect(ClaudeTitleFold.fromState({ v: 1 })).toBeNull()
  // The prompt of 999 characters keeps the two slugs far apart, well beyond the limits of 50 given
  // below; the early one wins.
  using folder = temporaryFolder({ t: lines({ slug: 'early' }, user('x'.repeat(999)), { slug: 'late' }) })
  expect(await readTranscriptTitle(join(folder.path, 't'), 50, 50)).toBe('early')
})

test('conversations are found by id, the newer copy first, and never by a path', async () => {
  const text = lines(user('Hi', { entrypoint: 'sdk-ts' }))
  using root = temporaryFolder({
    'projects/a/one.jsonl': text,
    'projects/b/one.jsonl': text,
    'projects/b/empty.jsonl': '',
  })
  const roots = [root.path]
  const stores = [{ accountId: null, env: { CLAUDE_CONFIG_DIR: root.path } }]
  const newer = join(root.path, 'projects/b/one.jsonl')
  // Sets the copy in folder a to one second after the epoch, which makes the copy in b the newer
  // one.
  utimesSync(join(root.path, 'projects/a/one.jsonl'), 1, 1)
  expect(await findTranscriptPath('one', roots)).toBe(newer)
  // Joined to folder a, this id would reach a file that exists, so null shows that ids with path
  // parts are refused.
  expect(await findTranscriptPath('../b/one', roots)).toBeNull()
  // An empty transcript counts as absent, and it is missing from the listed ids as well.
  expect([await probeTranscript('one', roots), await probeTranscript('empty', roots)]).toEqual(['present', 'absent'])
  expect(listStoredSessionIds(root.path)).toEqual(new Set(['one']))
  expect(await findExternalSession('one', stores)).toMatchObject({ cwd: '/p' })
  // The old copy dates from 1000 ms, below the bound of 5000, and only the newer path is listed.
  expect(await listExternalSessionsShallow(stores, { sinceMs: 5000, cap: 5 })).toMatchObject([{ filePath: newer }])
  expect(await isOneShotSdkTranscript(newer)).toBe(true)
})

// The folder name on disk holds "e" and a separate accent, while the store's name is built from
// the composed letter. The listing must bring the two together, both for the real path and for a
// link to it.
test('the conversations of a folder are listed also on a Mac that writes its accents apart, and behind a link', async () => {
  using folder = temporaryFolder({ 'cafe\u0301/readme': '' })
  // The real path is taken because the temporary folder may itself lie behind a link.
  const [place, link] = [join(realpathSync(folder.path), 'cafe\u0301'), join(folder.path, 'link')]
  symlinkSync(place, link)
  // Composed, "café" becomes "caf-"; with the accent apart it would become "cafe-", another folder
  // name.
  const name = place.normalize().replace(/[^a-z0-9]/gi, '-')
  using root = temporaryFolder({ [`projects/${name}/one.jsonl`]: lines(user('Hi')) })
  const { platform } = process
  // Registered before the platform is changed, so the real value returns even if an expectation
  // fails.
  onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }))
  Object.defineProperty(process, 'platform', { value: 'darwin' })
  const stores = [{ accountId: null, env: { CLAUDE_CONFIG_DIR: root.path } }]
  for (const cwd of [place, link]) expect(await listExternalSessions(cwd, stores)).toMatchObject([{ sessionId: 'one' }])
})

test('what a subagent did is not listed as a conversation', async () => {
  // The second file holds only side chain records that point to session "one", and neither listing
  // may show it.
  using root = temporaryFolder({
    'projects/-p/one.jsonl': lines(user('Hi')),
    'projects/-p/agent-53d1c4a6.jsonl': lines(user('Look', { isSidechain: true, sessionId: 'one' })),
  })
  const stores = [{ accountId: null, env: { CLAUDE_CONFIG_DIR: root.path } }]
  expect(await listExternalSessions('/p', stores)).toMatchObject([{ sessionId: 'one' }])
  expect(await listExternalSessionsShallow(stores, { sinceMs: 0, cap: 5 })).toMatchObject([{ sessionId: 'one' }])
})

test('a fork must end with the message, and an old answer is not one to a new question', async () => {
  // The last record is a side chain and doesn't count as the end, so "b" is the final message: a
  // fork at "b" passes and one at "a" fails.
  using folder = temporaryFolder({ t: lines(answer('a', {}), answer('b', {}), answer('c', {}, { isSidechain: true })) })
  const verify = (messageId: string) =>
    verifyForkTranscript({ forkId: 't', cwd: '', messageId }, async (id) => join(folder.path, id))
  expect([(await verify('a')).ok, (await verify('b')).ok]).toEqual([false, true])
  // The answer is stamped at 5 ms. A question asked at 5 is answered by it, one asked at 6 is
  // newer and stays unknown. The input's keys are swapped in the query, so their order must not
  // matter.
  const text = lines(call('q', 'Ask', { a: 1, b: 2 }), result('q', '', { timestamp: new Date(5).toISOString() }))
  const stateAt = (at: number) => toolCallAnswerState(text, { toolName: 'Ask', toolInput: { b: 2, a: 1 }, at })
  expect([stateAt(5), stateAt(6)]).toEqual(['answered', 'unknown'])
})

test('records tell of requests, caches and commands', () => {
  // Tokens written to both the five-minute and the one-hour cache give a lifetime range of 5 to 60
  // minutes. Output tokens are left out and must be read as 0.
  const usage = { input_tokens: 2, cache_creation: { ephemeral_5m_input_tokens: 1, ephemeral_1h_input_tokens: 1 } }
  const record = { type: 'assistant', timestamp: 't', message: { id: 'm', model: '<synthetic>', usage } }
  expect(promptCacheEventOf(record)).toMatchObject({ lifetimeMinutes: 5, lifetimeMaxMinutes: 60 })
  expect(promptCacheEventOf(result('a', ''))).toBeUndefined()
  expect(turnFactsOf(record)).toEqual({ request: { id: 'm', input: 2, output: 0, cacheRead: 0, cacheWrite: 0 } })
  expect(turnFactsOf(user('<command-name>/clear</command-name>', { parentUuid: 'u' }))).toEqual({
    command: '/clear',
    commandAfter: 'u',
  })
  // The shared value "a" is left out of the difference; only "b" and "c" are reported.
  expect(diffRequestSettings({ betas: 'a,b' }, { betas: 'a,c' })).toEqual([{ name: 'betas', before: 'b', after: 'c' }])
})

// The end is the index just past the value: the closing brace stands at 28, which gives 29. The
// brace and the escaped quote inside the string must not end anything. Unclosed values and a
// trailing comma give -1.
test.each([
  [' {"a":[1,{},"\\"}"], "b":null} rest', 29],
  ['[1,2', -1],
  ['{"a":1,}', -1],
  ['"open', -1],
])('the value in %s ends at %i', (text, end) => expect(skipJsonValue(text, 0)).toBe(end))
