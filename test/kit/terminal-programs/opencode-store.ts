/*
 * Fills an SQLite file with sessions, messages and parts, the latter two holding their content as
 * JSON. Messages and parts draw their ids from one counter, which also serves as the clock, so
 * times follow the order of writing and not the real time. A message is stored as soon as it is
 * begun; its handle then adds parts and marks it as completed, and `say` does all of this in one
 * go.
 */
import { mkdirSync } from 'node:fs'
import { dirname } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

/** The tables in which OpenCode keeps its conversations, as its version 1.19.5 makes them. */
const tables = `
  CREATE TABLE session (id text PRIMARY KEY, parent_id text, directory text NOT NULL, title text NOT NULL, version text NOT NULL,
    cost real DEFAULT 0 NOT NULL, time_created integer NOT NULL, time_updated integer NOT NULL, time_archived integer);
  CREATE TABLE message (id text PRIMARY KEY, session_id text NOT NULL, time_created integer NOT NULL,
    time_updated integer NOT NULL, data text NOT NULL);
  CREATE TABLE part (id text PRIMARY KEY, message_id text NOT NULL, session_id text NOT NULL, time_created integer NOT NULL,
    time_updated integer NOT NULL, data text NOT NULL);
  CREATE TABLE session_message (id text PRIMARY KEY, session_id text NOT NULL, type text NOT NULL, seq integer NOT NULL,
    time_created integer NOT NULL, time_updated integer NOT NULL, data text NOT NULL);
  CREATE INDEX message_session_time_created_id_idx ON message (session_id, time_created, id);
  CREATE INDEX part_message_id_id_idx ON part (message_id, id);
  CREATE INDEX part_session_idx ON part (session_id);
  CREATE UNIQUE INDEX session_message_session_seq_idx ON session_message (session_id, seq);
  CREATE INDEX session_message_session_time_created_id_idx ON session_message (session_id, time_created, id)`

/** An OpenCode that writes what it is told to. Its database stays open, as while the program runs. */
export interface OpenCodeStore extends Disposable {
  db: DatabaseSync
  addSession(id: string, directory: string): void
  /** Answers what writes on in the message, and what ends it. */
  begin(sessionId: string, role: 'user' | 'assistant'): OpenCodeMessage
  say(sessionId: string, role: 'user' | 'assistant', ...texts: string[]): void
}

export interface OpenCodeMessage {
  id: string
  /** Adds a part, or writes one anew. Answers its id. */
  write(part: object, id?: string): string
  complete(): void
}

/**
 * By default the clock starts a day back (86,400,000 ms) and gains one millisecond per id.
 */
export function openCodeStore(path: string, startedAt = Date.now() - 86_400_000): OpenCodeStore {
  mkdirSync(dirname(path), { recursive: true })
  const db = new DatabaseSync(path)
  // Asked before the tables are made, because creating them a second time would fail in a file
  // that has them.
  const isNew = db.prepare(`SELECT 1 FROM sqlite_master WHERE name = 'part'`).get() === undefined
  // With the write-ahead log, other connections can read while this one stays open and writes.
  db.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = OFF')
  if (isNew) db.exec(tables)
  // Resumes the numbering of a reopened file: 2 messages and 3 parts make 5, so the next id ends
  // in 6 and meets no earlier one.
  const count = db.prepare('SELECT (SELECT count(*) FROM message) + (SELECT count(*) FROM part) AS rows').get()
  let last = Number(count!.rows)
  // The padding lets ids of one prefix sort as text in the order they were drawn.
  const next = (prefix: string) => `${prefix}_${String(++last).padStart(12, '0')}`
  const now = () => startedAt + last
  // A second write under the same id replaces the data and the time of the update, but keeps the
  // time of creation.
  const putMessage = db.prepare(`INSERT INTO message VALUES (?, ?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET data = excluded.data, time_updated = excluded.time_updated`)
  const putPart = db.prepare(`INSERT INTO part VALUES (?, ?, ?, ?, ?, ?)
    ON CONFLICT DO UPDATE SET data = excluded.data, time_updated = excluded.time_updated`)

  const store: OpenCodeStore = {
    db,
    addSession: (id, directory) =>
      void db
        .prepare('INSERT INTO session VALUES (?, NULL, ?, ?, ?, 0, ?, ?, NULL)')
        .run(id, directory, `Conversation ${id}`, '1.19.5', now(), now()),
    begin(sessionId, role) {
      const id = next('msg')
      const created = now()
      const put = (more: object) =>
        putMessage.run(id, sessionId, created, now(), JSON.stringify({ role, time: { created, ...more } }))
      put({})
      return {
        id,
        // The default draws a number only if no id is given, so rewriting a part leaves the clock
        // where it was.
        write(part, partId = next('prt')) {
          putPart.run(partId, id, sessionId, now(), now(), JSON.stringify(part))
          return partId
        },
        // Rewrites the whole message with its first `created`: begun as number 1 with parts 2 and
        // 3, it completes at `startedAt` + 3.
        complete: () => void put({ completed: now() }),
      }
    },
    say(sessionId, role, ...texts) {
      const message = store.begin(sessionId, role)
      for (const text of texts) message.write({ type: 'text', text })
      if (role === 'assistant') message.complete()
    },
    [Symbol.dispose]: () => db.close(),
  }
  return store
}
