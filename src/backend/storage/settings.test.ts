/*
 * Runs the settings functions of an app database against a real file, in a new folder for each
 * test. The file matters because some of the tests look at the stored bytes and at a second
 * connection that reads the journal.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openAppDatabase, type AppDatabase } from './app-database.ts'
import { openSqliteConnection } from './sqlite.ts'

let folder: string
let database: AppDatabase
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-settings-'))
  database = openAppDatabase(join(folder, 'app.db'))
})
afterEach(() => {
  database.close()
  rmSync(folder, { recursive: true, force: true })
})

test('values are texts, read as JSON where they are', () => {
  database.setSetting('a', '{"b":1}')
  database.setSetting('a', '[2]')
  database.setSetting('empty', '')
  expect(database.getSettings()).toHaveLength(2)
  expect([database.getSetting('empty'), database.getSetting('none')]).toEqual(['', undefined])
  // An empty text is no JSON and a missing key is parsed as an empty text, so both end in the same
  // caught error.
  expect(['a', 'empty', 'none'].map((key) => database.getSettingParsed(key))).toEqual([[2], undefined, undefined])
  expect([database.deleteSetting('a'), database.deleteSetting('a')]).toEqual([1, 0])
})

test('a prefix is read without regard to case and deleted exactly; wildcards stand for themselves', () => {
  for (const key of ['agent.a', 'Agent.b', 'a_b.c', 'axb.c', '50%.x', '500.x']) database.setSetting(key, '1')
  const keys = (prefix: string) => database.getSettingsByPrefix(prefix).map(({ key }) => key)
  // As LIKE wildcards, `a_b` would also find `axb.c`, and `50%` would find `500.x`. The first list
  // is sorted because the query sets no order.
  expect([keys('agent.').sort(), keys('a_b'), keys('50%')]).toEqual([['Agent.b', 'agent.a'], ['a_b.c'], ['50%.x']])
  // The second call gives 0 although `Agent.b` is still there: deletion compares case.
  expect(['agent.', 'agent.', 'a_b'].map((prefix) => database.deleteSettingsByPrefix(prefix))).toEqual([1, 0, 1])
  expect(keys('')).toHaveLength(4)
})

test('a replaced secret leaves the file and the journal', () => {
  const secret = 'hunter2-in-clear'
  database.setSetting('env', secret)
  expect(database.replaceSecretSetting('env', 'sealed')).toBe(true)
  // Closed before the read, as opening the file with `fs` would drop the locks of a live
  // connection.
  database.close()
  expect(readFileSync(join(folder, 'app.db')).includes(secret)).toBe(false)
})

test('a reader of the journal keeps the old bytes there, and the answer says so', () => {
  database.setSetting('env', 'old')
  const reader = openSqliteConnection(join(folder, 'app.db'))
  // BEGIN alone reads nothing; the SELECT is what pins the reader to its snapshot.
  reader.exec('BEGIN; SELECT * FROM settings')
  database.setSetting('other', '1')
  expect(database.replaceSecretSetting('env', 'new')).toBe(false)
  expect(database.getSetting('env')).toBe('new')
  reader.close()
  expect(() => database.transaction(() => database.replaceSecretSetting('env', 'x'))).toThrow('transaction')
})
