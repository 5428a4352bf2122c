/*
 * Checks the lock between real processes: a child takes it through the same module, and the test
 * process then tries to take it or asks whether it is held. The child is kept in `owner`, so the
 * cleanup ends it even when an expectation fails.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { acquireBackendDatabaseLock, BackendDatabaseOwnedError, isBackendDatabaseLocked } from './backend-lock.ts'

let folder: string
let owner: ChildProcess | undefined
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvane-lock-'))
})
afterEach(() => {
  // Killing comes first, since a living child still has the lock file in this folder open.
  owner?.kill('SIGKILL')
  rmSync(folder, { recursive: true, force: true })
})

/** Another back end that takes the lock and keeps it until it is killed. */
async function startOwner(databasePath: string): Promise<ChildProcess> {
  const module = new URL('./backend-lock.ts', import.meta.url).href
  // The script drops the returned lock and forces a collection before it prints, so a lock that
  // lived only as long as the caller's reference would be gone by then.
  const script = `import { acquireBackendDatabaseLock } from ${JSON.stringify(module)}
    acquireBackendDatabaseLock(${JSON.stringify(databasePath)})
    gc()
    console.log('held')
    setInterval(() => {}, 1000)`
  const child = spawn(process.execPath, ['--expose-gc', '--input-type=module', '-e', script], {
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  await once(child.stdout, 'data')
  return child
}

test('one process owns a database, however its path is written, until it dies', async () => {
  const data = join(folder, 'data')
  mkdirSync(data)
  symlinkSync(data, join(folder, 'linked-folder'))
  // Nothing creates `app.db` here, so this link dangles and its path has to be resolved by reading
  // the link.
  symlinkSync(join(data, 'app.db'), join(folder, 'linked.db'))
  owner = await startOwner(join(data, 'app.db'))

  for (const path of ['data/app.db', 'linked-folder/app.db', 'linked.db']) {
    const take = () => acquireBackendDatabaseLock(join(folder, path), { waitMs: 20 })
    // Given an error object, `toThrow` compares messages, so each spelling must lead to the same
    // real path.
    expect(take).toThrow(new BackendDatabaseOwnedError(join(data, 'app.db')))
  }

  const isLocked = () => isBackendDatabaseLocked(join(data, 'app.db'))
  expect(isLocked()).toBe(true)
  // Listens before the kill, so that the exit can't be missed.
  const gone = once(owner, 'exit')
  owner.kill('SIGKILL')
  await gone
  expect(isLocked()).toBe(false)
  const lock = acquireBackendDatabaseLock(join(folder, 'linked.db'), { waitMs: 0 })
  expect(lock.held).toBe(true)
  lock.release()
  lock.release()
  acquireBackendDatabaseLock(join(data, 'app.db'), { waitMs: 0 }).release()
})

test('a second owner waits for the first', async () => {
  owner = await startOwner(join(folder, 'app.db'))
  const before = performance.now()
  expect(() => acquireBackendDatabaseLock(join(folder, 'app.db'), { waitMs: 300 })).toThrow(BackendDatabaseOwnedError)
  const waited = performance.now() - before
  expect(waited).toBeGreaterThan(250)
  expect(waited).toBeLessThan(2000)
})

test('memory needs no lock', () => {
  expect(acquireBackendDatabaseLock(':memory:').held).toBe(false)
})
