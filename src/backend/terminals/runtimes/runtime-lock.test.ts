/*
 * Tests the lock with real files, processes and waiting times. The tests write lock files as other
 * holders would have left them, set their age through the modification time, and then see whether
 * the lock can be acquired. Which record counts as abandoned depends on the process it names and,
 * where that can't be told, on the age of the file.
 */
import { existsSync, utimesSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { probeProcessIdentity } from '#backend/foundation/processes/identity.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { startProgram } from '#test/kit/processes.ts'
import { acquireRuntimeLock, lockFileOf, withRuntimeLock } from './runtime-lock.ts'

/**
 * In seconds since the epoch, the unit that `utimesSync` takes.
 */
const secondsAgo = (seconds: number) => Date.now() / 1000 - seconds
const longAgo = 660

test('one holder at a time, also when all find a lock whose holder has died', async () => {
  using root = temporaryFolder()
  const path = lockFileOf(root.path, 'x')
  // The pid is one above 4,194,304, the most that Linux allows, so no living process can have it.
  writeFileSync(path, JSON.stringify({ pid: 2 ** 22 + 1, startIdentity: 'linux:gone', token: 'theirs' }))
  // A removal that was begun long ago and never finished must not block the lock for good.
  writeFileSync(`${path}.removal`, '')
  utimesSync(`${path}.removal`, secondsAgo(longAgo), secondsAgo(longAgo))
  let holders = 0
  let most = 0
  const work = () =>
    withRuntimeLock(root.path, 'x', async () => {
      // Counts up before the pause and down after it, so two holders at once would raise `most` to
      // 2.
      most = Math.max(most, (holders += 1))
      await sleep(1)
      holders -= 1
    })
  await Promise.all(Array.from({ length: 6 }, work))
  expect([most, existsSync(path)]).toEqual([1, false])
})

test('a lock is free when its holder is gone, and only then', async () => {
  using root = temporaryFolder()
  await using other = await startProgram({ command: 'sleep', args: ['60'] })
  const probe = await probeProcessIdentity(other.pid)
  const living = probe.status === 'found' ? probe.identity : null
  // Pids are used again, so a new process may find its own in a lock that it never took. The token
  // tells the difference.
  const own = { pid: process.pid, startIdentity: '', token: 'of an earlier process with our id' }
  // Each case has the record in the lock file, the file's age in seconds and the expected outcome.
  const cases: [string, object | string, number, 'free' | 'held'][] = [
    ['a living holder', { ...living, token: 't' }, longAgo, 'held'],
    ['its pid with another start', { ...living, startIdentity: 'linux:other', token: 't' }, 0, 'free'],
    ['ourselves without its token', own, 0, 'free'],
    ['another PID namespace', { ...living, pidNamespace: '1', token: 't' }, 0, 'held'],
    ['another PID namespace, long ago', { ...living, pidNamespace: '1', token: 't' }, longAgo, 'free'],
    ['a holder that has yet to write who it is', '', 0, 'held'],
    ['one that died before that', '', 15, 'free'],
  ]
  for (const [name, record, age, expected] of cases) {
    const path = lockFileOf(root.path, 'x')
    writeFileSync(path, typeof record === 'string' ? record : JSON.stringify(record))
    utimesSync(path, secondsAgo(age), secondsAgo(age))
    // A held lock shows by running into the short limit. A free one gets plenty of time, so that a
    // slow machine doesn't make it look held.
    const timeoutMs = expected === 'held' ? 60 : 30_000
    const outcome = await acquireRuntimeLock(root.path, 'x', { timeoutMs }).then(
      (lock) => lock.release().then(() => 'free'),
      (err: Error) => (err.name === 'RuntimeLockTimeoutError' ? 'held' : err),
    )
    // The name is compared along with the outcome so that a failure tells which case it was.
    expect([name, outcome]).toEqual([name, expected])
  }
})

test('a full disk leaves no lock behind', async () => {
  using root = temporaryFolder()
  // Opened only to reach the prototype that file handles share; any handle would do, even that of
  // a folder.
  await using file = await open(root.path)
  const full = Object.assign(new Error('no space left on device'), { code: 'ENOSPC' })
  // Fails just the next write through a handle, which is the one that fills the new lock file.
  const write = vi.spyOn(Object.getPrototypeOf(file) as typeof file, 'writeFile').mockRejectedValueOnce(full)
  await expect(acquireRuntimeLock(root.path, 'x')).rejects.toBe(full)
  write.mockRestore()
  // A lock file left over from the failed attempt would make this run into its limit of 60 ms.
  const lock = await acquireRuntimeLock(root.path, 'x', { timeoutMs: 60 })
  await lock.release()
})
