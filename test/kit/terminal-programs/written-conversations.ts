/*
 * Writes the same turns in the storage format of each agent program, keyed by adapter id. A writer
 * puts its files under the given home and hands back an id with an `add` that can be called
 * repeatedly. Programs with one record a line mostly share `linesIn`, databases are opened anew
 * for each `add`, and a single JSON document is rewritten whole. Apart from codex the ids are
 * fixed, so a second conversation in the same home meets the store of the first.
 */
import { createHash } from 'node:crypto'
import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { projectFolder } from '#backend/agents/adapters/claude-code/transcripts/locate.ts'
import { workspaceKey } from '#backend/agents/adapters/cursor/layout.ts'
import { dayFoldersAt } from '#backend/agents/adapters/codex/rollouts/files.ts'
import { openCodeStore } from './opencode-store.ts'
import { claudeTurn } from './stand-ins.ts'

type Turn = [prompt: string, answer: string]

/** A conversation as its program stores it in this home folder, for this working folder. */
export interface WrittenConversation {
  id: string
  add(turns: readonly Turn[]): void
}

interface Place {
  home: string
  folder: string
}

const now = () => new Date().toISOString()

/** Writes a conversation for programs that append one record a line. */
function linesIn(id: string, path: string, toRecords: (turn: Turn) => object[], header: object[] = []) {
  const write = (records: object[]) =>
    appendFileSync(path, records.map((record) => `${JSON.stringify(record)}\n`).join(''))
  mkdirSync(dirname(path), { recursive: true })
  // Runs at once, so the file exists before the first `add`, empty if there is no header.
  write(header)
  return { id, add: (turns: readonly Turn[]) => write(turns.flatMap(toRecords)) }
}

/** What each program with a terminal writes, as far as it matters to those who read it. */
export const writtenConversations: Record<string, (place: Place) => WrittenConversation> = {
  'claude-code'({ home, folder }) {
    const id = '11111111-0000-4000-8000-000000000000'
    const path = join(projectFolder(join(home, '.claude'), folder), `${id}.jsonl`)
    mkdirSync(dirname(path), { recursive: true })
    // The working folder lands in the third parameter and `output` stays undefined, so these turns
    // have no command in them.
    return { id, add: (turns) => turns.forEach((turn) => appendFileSync(path, claudeTurn(...turn, folder))) }
  },
  codex({ home }) {
    // The first 48 bits of the id are the time in milliseconds, as in a version 7 UUID.
    // 1,700,000,000,000 is 18bcfe56800 in hex, is padded to 018bcfe56800 and gives
    // `018bcfe5-6800-7000-8000-000000000001`.
    const time = Date.now().toString(16).padStart(12, '0')
    const id = `${time.slice(0, 8)}-${time.slice(8)}-7000-8000-000000000001`
    const path = join(
      dayFoldersAt(join(home, '.codex'), Date.now())[0]!,
      `rollout-${now().slice(0, 10)}T10-00-00-${id}.jsonl`,
    )
    const said = (role: string, text: string) => ({
      timestamp: now(),
      type: 'response_item',
      payload: { type: 'message', role, content: [{ text }] },
    })
    const meta = { timestamp: now(), type: 'session_meta', payload: { id, cwd: '/work' } }
    return linesIn(id, path, ([prompt, answer]) => [said('user', prompt), said('assistant', answer)], [meta])
  },
  copilot({ home }) {
    const said = (type: string, content: string) => ({ type, data: { content }, id: type, timestamp: now() })
    return linesIn('copilot-one', join(home, '.copilot/session-state/copilot-one/events.jsonl'), ([prompt, answer]) => [
      said('user.message', prompt),
      said('assistant.message', answer),
    ])
  },
  cursor({ home, folder }) {
    const path = join(home, '.cursor/chats', workspaceKey(folder), 'cursor-one/store.db')
    mkdirSync(dirname(path), { recursive: true })
    const db = new DatabaseSync(path)
    db.exec(`PRAGMA journal_mode = WAL; CREATE TABLE meta (key TEXT PRIMARY KEY, value TEXT);
      CREATE TABLE blobs (id TEXT PRIMARY KEY, data BLOB)`)
    db.close()
    // Kept across calls, because each root lists the whole conversation and not just the new
    // turns.
    const ids: string[] = []
    return {
      id: 'cursor-one',
      add(turns) {
        using store = new DatabaseSync(path)
        store.exec('BEGIN')
        // A blob's id is the hash of its content, so the same content is stored once and a second
        // insert is ignored.
        const put = (data: Buffer) => {
          const id = createHash('sha256').update(data).digest('hex')
          store.prepare('INSERT OR IGNORE INTO blobs VALUES (?, ?)').run(id, data)
          return id
        }
        for (const [prompt, answer] of turns) {
          // Without `n` a repeated "Go on" would be the same blob each time. `ids` grows only
          // after both messages are made, so a turn's two share a number: 0 for the first turn, 2
          // for the second.
          const user = { role: 'user', content: `<user_query>${prompt}</user_query>`, n: ids.length }
          const assistant = { role: 'assistant', content: answer, n: ids.length }
          ids.push(...[user, assistant].map((message) => put(Buffer.from(JSON.stringify(message)))))
        }
        // A root has 34 bytes for each message: 0a, 20 and the 32 bytes of its SHA-256 id. Two
        // turns are four messages, so 136 bytes.
        const latestRootBlobId = put(Buffer.from(ids.map((id) => `0a20${id}`).join(''), 'hex'))
        const meta = Buffer.from(JSON.stringify({ latestRootBlobId })).toString('hex')
        // The one row that names the newest root changes in the same transaction that adds the
        // blobs, so a reader finds either the old conversation or the whole new one.
        store.prepare(`INSERT OR REPLACE INTO meta VALUES ('0', ?)`).run(meta)
        store.exec('COMMIT')
      },
    }
  },
  opencode({ home, folder }) {
    const open = () => openCodeStore(join(home, '.local/share/opencode/opencode.db'))
    // Closed again when this function returns, so no connection stays open between calls.
    using made = open()
    made.addSession('ses_one', folder)
    return {
      id: 'ses_one',
      add(turns) {
        using store = open()
        store.db.exec('BEGIN')
        for (const [prompt, answer] of turns) {
          store.say('ses_one', 'user', prompt)
          store.say('ses_one', 'assistant', answer)
        }
        store.db.exec('COMMIT')
      },
    }
  },
  pi({ home, folder }) {
    // `/tmp/work` becomes the folder `--tmp-work--`.
    const path = join(home, `.pi/agent/sessions/--${folder.slice(1).replaceAll('/', '-')}--/2026_pi-one.jsonl`)
    const said = (role: string, content: string) => ({
      type: 'message',
      timestamp: now(),
      message: { role, content: [{ type: 'text', text: content }] },
    })
    return linesIn('pi-one', path, ([prompt, answer]) => [said('user', prompt), said('assistant', answer)], [
      { type: 'session', id: 'pi-one', cwd: folder },
    ])
  },
  grok({ home, folder }) {
    // Encoding the slashes makes the folder one path segment: `/tmp/work` becomes `%2Ftmp%2Fwork`.
    // The directory is made here since `summary.json` is written before `linesIn` runs.
    const conversation = join(home, '.grok/sessions', encodeURIComponent(folder), 'grok-one')
    mkdirSync(conversation, { recursive: true })
    writeFileSync(join(conversation, 'summary.json'), JSON.stringify({ info: { cwd: folder } }))
    const said = (sessionUpdate: string, text: string) => ({
      timestamp: Date.now() / 1000,
      method: 'session/update',
      params: { update: { sessionUpdate, content: { type: 'text', text } } },
    })
    return linesIn('grok-one', join(conversation, 'updates.jsonl'), ([prompt, answer]) => [
      said('user_message_chunk', prompt),
      said('agent_message_chunk', answer),
    ])
  },
  auggie({ home }) {
    const path = join(home, '.augment/sessions/auggie-one.json')
    mkdirSync(dirname(path), { recursive: true })
    // One JSON document can't be appended to, so the turns so far are kept here and written anew
    // with each call. Until the first `add` there is no file.
    const chatHistory: object[] = []
    return {
      id: 'auggie-one',
      add(turns) {
        for (const [request_message, response_text] of turns) {
          chatHistory.push({ exchange: { request_message, response_text }, finishedAt: now() })
        }
        writeFileSync(
          path,
          JSON.stringify({ sessionId: 'auggie-one', created: now(), modified: now(), chatHistory }, null, 2),
        )
      },
    }
  },
  antigravity({ home }) {
    const path = join(home, '.gemini/antigravity-cli/brain/agy-one/.system_generated/logs/transcript.jsonl')
    return linesIn('agy-one', path, ([prompt, answer]) => [
      { type: 'USER_INPUT', content: prompt },
      { type: 'PLANNER_RESPONSE', content: answer },
    ])
  },
}
