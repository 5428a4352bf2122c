/*
 * Checks how the databases of other programs are read: which stored times are understood, that
 * reading leaves the file as it was, and which failure a person is told of. The owner of a
 * database is played by a second Node process, because its locks must come from outside of this
 * one. Tests that need a live owner start it on a fresh store and kill it at the latest when they
 * finish.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { classifyExternalDatabaseError, openExternalDatabase, readExternalDatabase } from './external-database.ts'
import { toEpochMillis } from './stored-values.ts'
import { writeStore } from './testing/write-store.ts'

const second = Date.UTC(2024, 4, 1, 10) / 1000

// The same moment, 10:00 UTC, in seconds, milliseconds and text with several offsets: 05:30 at
// -04:30 is 10:00. A bare date means midnight UTC, 36,000 seconds earlier. Zero, negative and
// unreadable values give null.
test.each([
  [second, second * 1000],
  [second * 1000, second * 1000],
  [BigInt(second), second * 1000],
  [`${second}.5`, second * 1000 + 500],
  ['2024-05-01 10:00:00', second * 1000],
  ['2024-05-01T12:00:00+02:00', second * 1000],
  ['2024-05-01T12:00:00+02', second * 1000],
  ['2024-05-01 05:30:00-0430', second * 1000],
  ['2024-05-01', (second - 36_000) * 1000],
  [0, null],
  [-5, null],
  [' ', null],
  ['soon', null],
])('the stored time %s is %s', (stored, expected) => {
  expect(toEpochMillis(stored)).toBe(expected)
})

function openStore() {
  const folder = temporaryFolder()
  onTestFinished(() => folder.remove())
  // Each of these signs would end the path of an address.
  return writeStore(join(folder.path, 'a #1 ?50%.db'), { notes: [{ id: 2 ** 60, text: 'kept' }] })
}

/**
 * Opens and closes at once; undefined means that opening did not throw.
 */
function failureOf(path: string) {
  try {
    openExternalDatabase(path)?.[Symbol.dispose]()
    return undefined
  } catch (err) {
    return { message: (err as Error).message, failure: classifyExternalDatabaseError(err) }
  }
}

/** Another program that has the database open, until it is killed. */
async function startOwner(path: string, script: string) {
  // The timer keeps the process alive, and with it the connection and its locks.
  const source = `
    const db = new (require('node:sqlite').DatabaseSync)(process.argv[1])
    db.exec(${JSON.stringify(script)})
    console.log('open')
    setInterval(() => {}, 1000)`
  const owner = spawn(process.execPath, ['-e', source, path], { stdio: ['ignore', 'pipe', 'inherit'] })
  onTestFinished(() => void owner.kill('SIGKILL'))
  // The word is printed after the script has run, so from here on the locks are in place.
  await once(owner.stdout, 'data')
  return async () => {
    owner.kill('SIGKILL')
    // The locks go with the process, so a test may open the file only after the exit.
    await once(owner, 'exit')
  }
}

test('a store is read without a trace in it, also while its owner writes', async () => {
  const path = openStore()
  const bytes = readFileSync(path)
  const read = () => readExternalDatabase(path, (db) => db.rows('SELECT id, text FROM notes'))
  // The id is beyond the safe integers, but as a power of two it survives the way through a bigint
  // exactly.
  expect(read()).toEqual([{ id: 2 ** 60, text: 'kept' }])
  expect(readFileSync(path)).toEqual(bytes)

  await startOwner(path, `PRAGMA journal_mode = WAL; INSERT INTO notes VALUES (2, 'new')`)
  // The new row is still in the write-ahead log, so two rows show that the log was read too.
  expect(read()).toHaveLength(2)
  expect(readExternalDatabase(`${path}x`, () => 1)).toBeUndefined()
})

test('a store that its owner has locked asks for the owner to be closed, and is read once that is gone', async () => {
  const path = openStore()
  const kill = await startOwner(
    path,
    `PRAGMA journal_mode = WAL; PRAGMA locking_mode = EXCLUSIVE; INSERT INTO notes VALUES (2, 'new')`,
  )
  const busy = { message: 'The app is still using its data. Close it, then retry.', failure: 'locked' }
  // The probe fails and the log has content, which together count as an owner at work.
  expect(failureOf(path)).toEqual(busy)
  await kill()
  expect(failureOf(path)).toBeUndefined()
})

test('what is no database can not be read, however often it is tried', () => {
  const path = openStore()
  // The file begins like a database, so the failure comes from what follows the signature.
  writeFileSync(path, 'SQLite format 3\0'.padEnd(4096, 'x'))
  const unreadable = { message: 'The app data could not be read.', failure: 'unreadable' }
  expect(failureOf(path)).toEqual(unreadable)
  // A read-only connection may leave this behind.
  writeFileSync(`${path}-wal`, '')
  // An empty log must not be taken for an owner, or the answer would change to locked on the
  // second try.
  expect(failureOf(path)).toEqual(unreadable)
  expect(existsSync(`${path}-journal`)).toBe(false)
})
