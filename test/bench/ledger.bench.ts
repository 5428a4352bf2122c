/*
 * Measures how many frames a second the application's ledger stores, beside a plain SQLite
 * connection that writes equivalent rows. Both databases get their tables from the same
 * application code and live in one temporary folder. The loop hands both sides the same sequence
 * numbers in batches of 2000, and the two totals become rates at the end.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { openSqliteConnection } from '#backend/storage/sqlite.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { Bench } from './bench.ts'

const framesPerTurn = 2000
const turns = 20
/**
 * The session must be inserted, its lease taken and its frames stored under these same values. The
 * bare side's SQL spells out the first two as literals, so a change here has to be made there as
 * well.
 */
const scope = { sessionId: 'session', incarnationId: 'incarnation', ownerToken: 'token' }

/**
 * Compares two ledgers. Both write the same rows, each frame in a transaction of its own, in turns so that a busy
 * machine slows both.
 */
const bench: Bench = async () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-ledger-bench-'))
  const ledger = openLedger(join(folder, 'ours.db'))
  const bare = openBare(join(folder, 'bare.db'))
  const spent = { ledger: 0, bare: 0 }
  let seq = 0
  for (let turn = 0; turn < turns; turn += 1) {
    spent.ledger += timeOf(() => repeat((index) => ledger.store(seq + index)))
    spent.bare += timeOf(() => repeat((index) => bare.store(seq + index)))
    // The number moves on after both sides have stored the batch. The first turn writes 1 to 2000
    // on each, the second 2001 to 4000.
    seq += framesPerTurn
  }
  ledger.close()
  bare.close()
  rmSync(folder, { recursive: true, force: true })

  // Over all turns 40,000 frames are written, so 8000 ms would give 5000 a second. More is better
  // here, hence the lower bound in the result.
  const perSecond = (ms: number) => (turns * framesPerTurn * 1000) / ms
  return [
    {
      what: 'frames stored through the ledger, against the same writes on a bare connection',
      ours: perSecond(spent.ledger),
      yardstick: perSecond(spent.bare),
      unit: 'frames/s',
      wanted: { atLeast: 0.7 },
    },
  ]
}

export default bench

function repeat(store: (index: number) => void) {
  for (let index = 1; index <= framesPerTurn; index += 1) store(index)
}

/**
 * The clock stops when the call returns, so this suits synchronous work. A promise would be timed
 * only up to its creation.
 */
function timeOf(run: () => void): number {
  const started = performance.now()
  run()
  return performance.now() - started
}

const updateOf = (seq: number): SessionUpdate => ({
  type: 'session_update',
  update: {
    sessionUpdate: 'agent_message_chunk',
    messageId: 'message',
    content: { type: 'text', text: `Frame ${seq} says what an agent says in a few words.` },
  },
})

function openLedger(path: string) {
  const database = openAppDatabase(path)
  const now = new Date().toISOString()
  const { sessionId, incarnationId, ownerToken } = scope
  const identity = { pid: process.pid, startIdentity: 'now' }
  database.insertOrbiterSession({
    sessionId,
    incarnationId,
    endpoint: 'socket',
    bearerToken: 'token',
    installId: 'install',
    orbiter: identity,
    runtimeRefs: [],
    recovery: { version: 1, state: {} },
    now,
  })
  const owner = { ...identity, token: ownerToken, acquiredAt: now }
  // The lease carries the owner token that store passes along with each frame through scope, so it
  // is taken before the first frame.
  database.acquireOrbiterOwnerLease({ sessionId, incarnationId, owner })
  return {
    store: (seq: number) =>
      database.ingestOrbiterFrame({ ...scope, direction: 'rx', seq, semanticUpdates: [updateOf(seq)] }),
    close: () => database.close(),
  }
}

/** The tables that a frame writes to, without anything around them. */
function openBare(path: string) {
  // Opening and closing the application database once creates its tables, so the bare connection
  // writes to the same schema.
  openAppDatabase(path).close()
  const db = openSqliteConnection(path)
  // The watermark row has to exist beforehand, since store moves it with an UPDATE, which would
  // change nothing without a row.
  db.exec(`PRAGMA synchronous = NORMAL;
    INSERT INTO keeper_frame_watermarks (session_id, incarnation_id) VALUES ('session', 'incarnation')`)
  const insert = db.prepare('INSERT INTO session_updates (session_id, at, update_json) VALUES (?, ?, ?)')
  const move = db.prepare('UPDATE keeper_frame_watermarks SET rx = ? WHERE session_id = ? AND incarnation_id = ?')
  return {
    store(seq: number) {
      // The explicit transaction gives both writes one commit. Without it each statement would
      // commit on its own, and the yardstick would be slower.
      db.exec('BEGIN')
      // The update is built and serialized within the timed part, as the ledger's side also builds
      // its update there.
      insert.run(scope.sessionId, new Date().toISOString(), JSON.stringify(updateOf(seq)))
      move.run(seq, scope.sessionId, scope.incarnationId)
      db.exec('COMMIT')
    },
    close: () => db.close(),
  }
}
