/*
 * Checks that damaged files or databases neither break an adapter's listings nor get changed by
 * reading them. The first part writes one sound chat for each file-based agent and surrounds it
 * with broken copies, folders and pipes; the second does the like with rows, a lock and
 * overwritten bytes in a database. In both the sound chat must remain listed for as long as it can
 * be read.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { expect, test } from 'vitest'
import { writeFiles } from '#test/kit/folders.ts'
import type { AdapterFactory } from './adapter-host.ts'
import { createAntigravityAdapter } from './antigravity/antigravity.ts'
import { createAuggieAdapter } from './auggie/auggie.ts'
import { createClaudeCodeAdapter } from './claude-code/claude-code.ts'
import { createCodexAdapter } from './codex/codex.ts'
import { createCopilotAdapter } from './copilot/copilot.ts'
import { createCursorAdapter } from './cursor/cursor.ts'
import { createGrokAdapter } from './grok/grok.ts'
import { createOpenCodeAdapter } from './opencode/opencode.ts'
import { createPiAdapter } from './pi/pi.ts'
import { jsonLines, openStoredAgent } from './testing/stored-agent.ts'

const cwd = '/p'
/**
 * Shaped like a UUID, with the number in the last group: 12 ends in `000000000012`. Distinct
 * numbers keep the chats of one test apart.
 */
const idOf = (number: number) => `00000000-0000-7000-8000-${String(number).padStart(12, '0')}`
const today = () => new Date().toISOString().slice(0, 10).replaceAll('-', '/')
/**
 * Limits that shut nothing out, so a chat missing from the shallow listing was lost in reading.
 */
const everything = { sinceMs: 0, cap: 100 }
const legacyState = { ide_state_node: { workspace_folders: [{ folder_root: cwd }] } }

/**
 * The first path of each entry must be the transcript or store, because the test takes the first
 * key as the one to replay.
 */
const inFiles: [name: string, AdapterFactory, filesOf: (id: string) => Record<string, string>][] = [
  [
    'Claude Code',
    createClaudeCodeAdapter,
    (id) => ({
      [`.claude/projects/-p/${id}.jsonl`]: jsonLines({ type: 'user', cwd, message: { content: 'Go' } }),
      [`.claude/projects/-p/${id}/subagents/agent-a.jsonl`]: jsonLines({ type: 'user' }),
      [`.claude/projects/-p/${id}/subagents/agent-a.meta.json`]: '{"agentType":"a"}',
    }),
  ],
  [
    'Codex',
    createCodexAdapter,
    (id) => ({
      [`.codex/sessions/${today()}/rollout-1-${id}.jsonl`]: jsonLines({ type: 'session_meta', payload: { id, cwd } }),
    }),
  ],
  [
    'Copilot',
    createCopilotAdapter,
    (id) => ({
      [`.copilot/session-state/${id}/events.jsonl`]: jsonLines({ type: 'user.message', data: { content: 'Go' } }),
      [`.copilot/session-state/${id}/workspace.yaml`]: `cwd: ${cwd}\nname: "Go"\n`,
    }),
  ],
  [
    'Cursor',
    createCursorAdapter,
    (id) => ({
      [`.cursor/acp-sessions/${id}/store.db`]: '',
      [`.cursor/acp-sessions/${id}/meta.json`]: JSON.stringify({ cwd, title: 'Go' }),
    }),
  ],
  [
    'Grok',
    createGrokAdapter,
    (id) => ({
      [`.grok/sessions/%2Fp/${id}/updates.jsonl`]: jsonLines({ method: 'session/update', params: { update: {} } }),
      [`.grok/sessions/%2Fp/${id}/summary.json`]: JSON.stringify({ info: { cwd }, generated_title: 'Go' }),
    }),
  ],
  [
    'Pi',
    createPiAdapter,
    (id) => ({ [`.pi/agent/sessions/--p--/1_${id}.jsonl`]: jsonLines({ type: 'session', id, cwd }) }),
  ],
  [
    'Auggie',
    createAuggieAdapter,
    (sessionId) => ({
      [`.augment/sessions/${sessionId}.json`]: JSON.stringify({
        sessionId,
        created: 'then',
        modified: 'now',
        chatHistory: [{ exchange: { request_message: 'Go', request_nodes: [legacyState] } }],
      }),
    }),
  ],
]

/**
 * From an empty file and half a file to JSON of the wrong shape. The last four keep the structure
 * but replace quoted values after a colon: `{"cwd":"/p"}` becomes `{"cwd":7}`, with the keys
 * untouched.
 */
const damages: ((text: string) => string)[] = [
  () => '',
  (text) => text.slice(0, text.length / 2),
  () => '\0\u0001\ufffd'.repeat(2000),
  () => 'null\n7\n[]\n"text"\n',
  ...['7', 'null', '[null]', '{"toString":1}'].map(
    (value) => (text: string) => text.replace(/(?<=:) ?"[^"]*"/g, value),
  ),
]

test.each(inFiles)('damaged files of %s spoil no listing, and stay as they are', async (_name, create, filesOf) => {
  // Number 0 is the sound chat. Damage at index 0 gets number 1, and so on.
  using agent = openStoredAgent(create, filesOf(idOf(0)))
  const { adapter, home, stores } = agent
  const damaged = damages.map((damage, index) =>
    Object.fromEntries(Object.entries(filesOf(idOf(index + 1))).map(([path, text]) => [path, damage(text)])),
  )
  for (const files of damaged) writeFiles(home, files)
  // Two more ids beyond the damages: one has folders where its files should be, the other named
  // pipes.
  const [folders, pipes] = [1, 2].map((more) => Object.keys(filesOf(idOf(damages.length + more))))
  for (const path of folders!) mkdirSync(join(home, path), { recursive: true })
  // Opening a named pipe for reading normally blocks until someone writes, so an adapter that
  // opens one blindly would hang the test. Windows has no `mkfifo`, hence the empty list.
  for (const path of process.platform === 'win32' ? [] : pipes!) {
    mkdirSync(dirname(join(home, path)), { recursive: true })
    execFileSync('mkfifo', [join(home, path)])
  }

  const sound = expect.objectContaining({ sessionId: idOf(0), cwd })
  expect(await adapter.listExternalSessions!(cwd, stores)).toContainEqual(sound)
  expect(await adapter.listExternalSessionsShallow!(stores, everything)).toContainEqual(sound)
  const transcripts = adapter.externalTranscripts!
  // Starts at 1 to leave out the sound chat, and the 2 takes in the folders and the pipes. Nothing
  // is expected of the results: the calls only have to return without throwing.
  for (let number = 1; number <= damages.length + 2; number++) {
    const id = idOf(number)
    const path = Object.keys(filesOf(id))[0]!
    await adapter.findExternalSession!(id, stores, cwd)
    // Not every adapter has these members, so the optional calls skip what is absent.
    await transcripts.probeAbsence?.(id, cwd, null)
    await transcripts.locateSubagents?.(id, join(home, path))
    await transcripts.readTurnFailure?.({ sessionId: id, env: agent.env, transcriptPath: join(home, path) })
    await agent.replay(path, id)
  }
  // Reading must not repair, truncate or rewrite anything. Only the damaged files are compared, as
  // folders and pipes have no text.
  for (const [path, text] of damaged.flatMap(Object.entries)) expect(readFileSync(join(home, path), 'utf8')).toBe(text)
})

/** Damaged databases: among their rows are one of wrong types, and one with a number that JavaScript cannot hold. */
const inDatabases: [name: string, AdapterFactory, path: string, sql: string][] = [
  [
    'OpenCode',
    createOpenCodeAdapter,
    '.local/share/opencode/opencode.db',
    `CREATE TABLE session (id, directory, title, time_updated, time_archived, parent_id);
    INSERT INTO session (id, directory, title, time_updated)
      VALUES ('s1', '/p', 'Go', 5), (7, '/p', x'ff', 'then'), ('huge', '/p', 'Go', 9e18 | 1)`,
  ],
  [
    'Antigravity',
    createAntigravityAdapter,
    '.gemini/antigravity-cli/conversation_summaries.db',
    `CREATE TABLE conversation_summaries (conversation_id, workspace_uris, last_modified_time, step_count);
    INSERT INTO conversation_summaries
      VALUES ('s1', '["file:///p"]', 5, 1), (7, x'ff', 'then', 'some'), ('huge', '["file:///p"]', 9e18 | 1, 1)`,
  ],
]

test.each(inDatabases)('the database of %s is read past bad rows, a lock and damage', async (_n, create, name, sql) => {
  using agent = openStoredAgent(create)
  const path = join(agent.home, name)
  const list = async () => (await agent.adapter.listExternalSessions!(cwd, agent.stores)).map((one) => one.sessionId)
  mkdirSync(dirname(path), { recursive: true })
  // The block closes this connection at its end, before the file is overwritten below.
  {
    using db = new DatabaseSync(path)
    db.exec(sql)
    // Of the three rows only `s1` is usable; the other two must be passed over without losing it.
    expect(await list()).toEqual(['s1'])
    // The lock is held by another connection than the adapter's. The listing has to come back
    // empty and not fail, and after the commit the same adapter must list the chat again, so the
    // failure may not stick.
    db.exec('BEGIN EXCLUSIVE')
    expect(await list()).toEqual([])
    db.exec('COMMIT')
    expect(await list()).toEqual(['s1'])
  }
  // Comes before the overwriting, so that the last listing starts after the adapter has disposed
  // of its history.
  agent.adapter.disposeHistory?.()
  // SQLite's header takes up the first 100 bytes and stays intact, so the file still looks like a
  // database while everything after it is 0xff.
  const damaged = readFileSync(path).fill(255, 100)
  writeFileSync(path, damaged)
  expect(await list()).toEqual([])
  // Compared as bytes, since the content is no longer valid text.
  expect(readFileSync(path).equals(damaged)).toBe(true)
})
