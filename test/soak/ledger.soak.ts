/*
 * Starts a writing back end on the same database again and again, kills it after a random moment
 * and checks what it left behind. The highest number that the writer printed is the least that
 * must be stored. Each check goes on from the frame and row where the one before it ended, so the
 * log is read once in the course of all rounds. Lock and database are given back before the next
 * writer starts, because that one does not wait for the lock.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { acquireBackendDatabaseLock, openAppDatabase, type AppDatabase } from '#backend/storage/app-database.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { incarnationId, requestEvery, sessionId, textOfFrame } from './ledger-writer.ts'
import type { Soak } from './soak.ts'

/**
 * The path serves to run the writer as a program. Importing its constants does not start it, as it
 * compares its own path with the one that was run.
 */
const writer = join(import.meta.dirname, 'ledger-writer.ts')

export default {
  what: 'back ends that are killed while they store the frames of an Orbiter',
  rounds: 200,
  async run(rounds) {
    const folder = mkdtempSync(join(tmpdir(), 'orvane-ledger-soak-'))
    const databasePath = join(folder, 'app.db')
    try {
      let checked = { seq: 0, rowId: 0 }
      for (let round = 0; round < rounds; round += 1) {
        const acknowledged = await writeAndDie(databasePath, Math.random() * 60)
        // The dead owner's lock must be free at once, and its last words must have been true.
        const lock = acquireBackendDatabaseLock(databasePath, { waitMs: 0 })
        const database = openAppDatabase(databasePath)
        checked = checkLog(database, checked, acknowledged)
        database.close()
        lock.release()
      }
    } finally {
      rmSync(folder, { recursive: true, force: true })
    }
  },
} satisfies Soak

/** Answers the last frame that the back end was about to acknowledge. */
async function writeAndDie(databasePath: string, lifeMs: number): Promise<number> {
  const child = spawn(process.execPath, [writer, databasePath], { stdio: ['ignore', 'pipe', 'pipe'] })
  let output = ''
  let errors = ''
  child.stdout.on('data', (text: Buffer) => (output += text.toString()))
  child.stderr.on('data', (text: Buffer) => (errors += text.toString()))
  const ended = once(child, 'close')
  // The life is counted from the first output, so the start of the process takes nothing from it.
  // A writer that ends without a word also ends this wait.
  await Promise.race([once(child.stdout, 'data'), ended])
  await sleep(lifeMs)
  // This is read before the kill: an exit code at this point means that the writer stopped without
  // being told to.
  const died = child.exitCode !== null
  child.kill('SIGKILL')
  // The event comes only after the output is closed too, so all that was printed has been
  // collected.
  await ended
  if (died) throw new Error(`The back end ended by itself: ${errors}`)
  // What follows the last line break was cut off by the kill.
  return Number(output.slice(0, output.lastIndexOf('\n')).split('\n').at(-1))
}

/** Every frame's update stands in the log once and in order, and all that came with a frame was stored with it. */
function checkLog(database: AppDatabase, from: { seq: number; rowId: number }, acknowledged: number) {
  const watermark = database.getOrbiterWatermarks(sessionId, incarnationId).rx
  // More may be stored than was acknowledged, since the kill can fall between the storing and the
  // printing. Less may not.
  if (watermark < acknowledged) throw new Error(`Frame ${acknowledged} was acknowledged, but only ${watermark} stored`)

  let { seq, rowId } = from
  // The expected number grows with each row. If frame 7 stood there twice, its second row would be
  // compared with frame 8 and fail.
  for (const row of database.getSessionUpdatesAfterRowId(sessionId, rowId)) {
    seq += 1
    rowId = row.rowId
    if (textOf(row.update) !== textOfFrame(seq)) throw new Error(`Expected frame ${seq}, found ${textOf(row.update)}`)
  }
  if (seq !== watermark) throw new Error(`The log ends at frame ${seq}, the watermark is ${watermark}`)

  // At frame 13 the last request came with frame 10. So the state must be at 10, two ledger
  // entries times 5 make 10, and the first pending prompt must be number 10. Before frame 5 all
  // three are 0.
  const lastRequest = seq - (seq % requestEvery)
  const state = database.getOrbiterSession(sessionId)?.recovery.state as { seq: number }
  const ledgered = database.listOrbiterLedgerEntries(sessionId, incarnationId).length
  const prompt = database.getSessionPendingPrompts(sessionId)[0]?.promptId ?? '0'
  const found = [state.seq, ledgered * requestEvery, Number(prompt)]
  if (found.some((each) => each !== lastRequest)) {
    throw new Error(`Frame ${lastRequest} was stored in part: state, requests and prompts are at ${found.join(', ')}`)
  }
  return { seq, rowId }
}

/**
 * An update of any other kind gives an empty text, which equals no frame's text and so fails the
 * check.
 */
function textOf(entry: SessionUpdate): string {
  const update = entry.type === 'session_update' ? entry.update : null
  return update?.sessionUpdate === 'agent_message_chunk' && update.content.type === 'text' ? update.content.text : ''
}
