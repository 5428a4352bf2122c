/*
 * Tests the Pi adapter, its entry readers and its title reader, mostly on files that a test lays
 * out with `openStoredAgent`. Small builders make the lines of a session file, and `using`
 * releases what was opened when the test ends. Each test opens its own agent, so no files pass
 * from one to the next.
 */
import { appendFileSync, readFileSync, renameSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { injectContextBlock } from '#common/prompts/injected-context.ts'
import { jsonLines, openStoredAgent } from '../testing/stored-agent.ts'
import { observationOf, promptCacheEventOf, spendOf } from './entry-facts.ts'
import { createPiAdapter } from './pi.ts'
import { readTitle } from './titles.ts'

const header = (id: string, cwd: string | null = '/a/b') => ({ type: 'session', version: 3, id, cwd })
/**
 * All messages share one id, and their timestamp is no real time. A test that depends on time has
 * to replace it, as `at` does below.
 */
const message = (message: object) => ({ type: 'message', id: 'e1', timestamp: 'T', message })
const prompt = (text: string) => message({ role: 'user', content: [{ type: 'text', text }] })
const named = (name: string) => ({ type: 'session_info', name })
/**
 * The name Pi's adapter forms for `/a/b`: the leading slash goes and the others become dashes.
 * `/a-b` gives the same name, so only the header can tell the two apart.
 */
const own = '.pi/agent/sessions/--a-b--'

test('a conversation belongs to the folder that its header names, and counts once', async () => {
  // The setting makes `~/all` a shared folder that is searched along with the folder's own. The
  // files cover a duplicate, a header for a like-named folder, headers without a folder, and a
  // line that is cut off.
  using pi = openStoredAgent(createPiAdapter, {
    '.pi/agent/settings.json': '{"sessionDir":"~/all"}',
    [`${own}/t_one.jsonl`]: jsonLines(header('one'), prompt('Old copy')),
    [`${own}/t_alike.jsonl`]: jsonLines(header('alike', '/a-b')),
    [`${own}/t_bare.jsonl`]: JSON.stringify(header('bare', null)),
    [`${own}/t_broken.jsonl`]: '{"type":',
    'all/t_one.jsonl': jsonLines(header('one'), prompt('Fix\n the  build')),
    'all/t_nowhere.jsonl': jsonLines(header('nowhere', null)),
    'all/t_other.jsonl': jsonLines(header('other', '/c')),
  })
  // Makes the old copy clearly older, at one second after the epoch, so that the copy in `all` has
  // to win.
  utimesSync(join(pi.home, own, 't_one.jsonl'), 1, 1)
  const listed = await pi.adapter.listExternalSessions!('/a/b', pi.stores)
  // `bare` names no folder but lies in the folder's own place, so it is listed. `nowhere` names
  // none either and lies in the shared folder, where nothing ties it to `/a/b`.
  expect(Object.fromEntries(listed.map(({ sessionId, title }) => [sessionId, title]))).toEqual({
    one: 'Fix the build',
    bare: null,
  })

  const locate = (id: string) => pi.adapter.externalTranscripts!.locate!(id, '/a/b', null)
  expect(await locate('one')).toBe(join(pi.home, 'all/t_one.jsonl'))
  // `other` exists, but its header names `/c`. An id that holds a path finds nothing.
  expect([await locate('other'), await locate('../x')]).toEqual([undefined, undefined])
  const recent = await pi.adapter.listExternalSessionsShallow!(pi.stores, { sinceMs: 5000, cap: 5 })
  expect(recent).toHaveLength(2)
})

test('on Windows its bridge gets a command file, as it can start no script there, and is no part of a sign-in', async () => {
  const program = { path: 'C:\\npm\\pi\\cli.js', launcher: 'C:\\npm\\pi.cmd', env: {} }
  using pi = openStoredAgent(createPiAdapter, {}, { resolveProgram: () => program })
  // The bridge has to get the `.cmd` launcher, not the path of the script.
  expect(pi.adapter.prepareBridgeEnv!(pi.adapter)).toMatchObject({ PI_ACP_PI_COMMAND: program.launcher })
  const method = { id: 'pi_terminal_login', name: '', type: 'terminal', args: ['--terminal-login'] }
  expect(await pi.adapter.prepareAuthMethod!(method, program.path)).toEqual({ ...method, args: [] })
})

test('an incremental title read finds a name in the middle, goes on, and starts anew in a replaced file', async () => {
  // Each `é` takes two bytes in UTF-8, so one filler is about 400 kB. That puts the name in the
  // middle far from both ends of the file, and a cut at a byte offset may fall inside a character.
  const filler = message({ role: 'assistant', content: 'é'.repeat(200_000) })
  const asked = injectContextBlock('<orvane-context>Notes</orvane-context>', 'Asked').text
  using pi = openStoredAgent(createPiAdapter, {
    's.jsonl': jsonLines(header('s'), prompt(asked), filler, named('Middle'), filler),
  })
  const path = join(pi.home, 's.jsonl')
  // With `false` the name in the middle is missed and the first prompt serves as the title,
  // without its injected context. With `true` the name is found.
  expect([await readTitle(path, false), await readTitle(path, true)]).toEqual(['Asked', 'Middle'])
  const line = jsonLines(named('Later'))
  // Half a line must not change the title, and must not be lost either: once the rest is appended,
  // the name counts.
  appendFileSync(path, line.slice(0, 9))
  expect(await readTitle(path, true)).toBe('Middle')
  appendFileSync(path, line.slice(9))
  expect([await readTitle(path, false), await readTitle(path, true)]).toEqual(['Later', 'Later'])
  // Three fillers make the new file longer than the old one, so its size alone cannot show that it
  // was replaced. It has no name, so a title left over from the old file would be noticed.
  writeFileSync(`${path}.new`, jsonLines(header('s'), prompt('Anew'), filler, filler, filler))
  renameSync(`${path}.new`, path)
  expect(await readTitle(path, true)).toBe('Anew')
})

test('a refusal of the model is found where Pi writes it down, and counts for its own turn alone', async () => {
  const refused = { role: 'assistant', content: [], stopReason: 'error', errorMessage: '401 Bad key' }
  // The timestamp comes after the spread, so it replaces the one that `message` sets.
  const at = (time: number, entry: object) => ({ ...entry, timestamp: new Date(time).toISOString() })
  using pi = openStoredAgent(createPiAdapter, {
    [`${own}/t_one.jsonl`]: jsonLines(header('one'), prompt('Go'), at(5000, message(refused)), named('Later')),
    [`${own}/t_two.jsonl`]: jsonLines(header('two'), at(5000, message(refused)), at(6000, prompt('Again'))),
  })
  const read = (acpSessionId: string, since: number) =>
    pi.adapter.readTurnFailure!({ env: pi.env, acpSessionId, cwd: '/a/b', since })
  // The refusal at 5000 counts from 4000 on, even with a name entry after it, but not from 5001
  // on. In `two` a prompt at 6000 follows, so the refusal belongs to an earlier turn.
  expect([await read('one', 4000), await read('one', 5001), await read('two', 4000)]).toEqual([
    '401 Bad key',
    undefined,
    undefined,
  ])
})

test('a replay shows the diff of an edit, and text only when it failed', async () => {
  // The second edit lacks its old text, which is then shown as empty, and the third has nothing to
  // show and is left out.
  const edits = [{ oldText: 'a', newText: 'b' }, { newText: 'c' }, {}]
  const content = [
    { type: 'thinking', thinking: 'Hm' },
    { type: 'toolCall', id: 'c', name: 'edit', arguments: { path: 'f', edits } },
  ]
  const result = (isError: boolean) =>
    message({ role: 'toolResult', toolCallId: 'c', toolName: 'edit', isError, content: 'Said' })
  // The first line is no JSON and must not stop the replay. Both results answer the same call, so
  // one replay covers success and failure.
  using pi = openStoredAgent(createPiAdapter, {
    f: `no JSON\n${jsonLines(message({ role: 'assistant', content }), result(false), result(true))}`,
  })
  const { updates } = await pi.replay('f')
  expect(updates).toMatchObject([
    { content: { text: '\n\n' } },
    { content: { text: 'Hm' } },
    {
      title: 'Edit f',
      kind: 'edit',
      content: [
        { oldText: 'a', newText: 'b' },
        { oldText: '', newText: 'c' },
      ],
    },
    { status: 'completed' },
    { status: 'failed', content: [{ content: { text: 'Said' } }] },
  ])
  // `toMatchObject` accepts extra members, so the absence of text on the completed call needs a
  // check of its own.
  expect(updates[3]).not.toHaveProperty('content')
})

test('entries tell the model, the cache and the spend', () => {
  const paid = (total: number, input = 0) => message({ role: 'assistant', usage: { input, cost: { total } } })
  // A cost of 0 is a valid amount, while a negative one gives no entry.
  expect([paid(0), paid(-1)].map(spendOf)).toEqual([{ id: 'pi:e1', amount: 0, currency: 'USD' }, null])
  expect(spendOf({ type: 'compaction', id: 'c', usage: { cost: { total: 2 } } })).toMatchObject({ amount: 2 })
  // The first has a cost but no tokens, so it is no cache event; 7 input tokens are enough to make
  // one.
  expect([paid(1), paid(1, 7)].map(promptCacheEventOf)).toMatchObject([
    undefined,
    { id: 'pi:e1', input: 7, cacheRead: 0 },
  ])
  expect(observationOf({ type: 'model_change', provider: 'p', modelId: 'm' })).toEqual({ modelId: 'p/m' })
})

test.each([
  ['session_start', { reason: 'reload' }, { type: 'heartbeat' }],
  ['session_start', { reason: 'new' }, { type: 'session_start', source: 'clear' }],
  ['session_shutdown', { reason: 'quit' }, { type: 'session_end' }],
  ['before_agent_start', {}, { type: 'activity' }],
  ['before_agent_start', { messageType: 'custom', prompt: 'x' }, { type: 'activity' }],
  ['before_agent_start', { prompt: 'Go' }, { type: 'prompt_submitted', prompt: 'Go' }],
  ['agent_settled', { aborted: true }, { type: 'turn_interrupted' }],
  ['ui_prompt_start', {}, { type: 'permission_request', toolName: 'dialog', requestId: 'pi-dialog:s1' }],
  ['ui_prompt_end', {}, { type: 'prompt_resolved', requestId: 'pi-dialog:s1' }],
])('the hook %s with %j', (event, details, signal) => {
  using pi = openStoredAgent(createPiAdapter)
  // The expected signals name only the members that matter, as `toMatchObject` ignores the rest.
  expect(pi.signalOf({ event, hookInput: { hook_payload: { event: details } } })).toMatchObject(signal)
})

test('a folder is marked as trusted unless the person has refused it in Pi', async () => {
  using pi = openStoredAgent(createPiAdapter, { '.pi/agent/trust.json': '{"/no": false}' })
  // The entry for `/no` must stay as the person left it, while `/yes`, which has none, is added.
  for (const folder of ['/no', '/yes']) await pi.adapter.markFolderTrusted!(pi.env, folder)
  expect(JSON.parse(readFileSync(join(pi.home, '.pi/agent/trust.json'), 'utf8'))).toEqual({
    '/no': false,
    '/yes': true,
  })
})
