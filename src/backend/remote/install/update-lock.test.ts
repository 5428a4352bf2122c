import { existsSync, readdirSync, readFileSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { UpdateLockClaim, UpdateLockOp } from '../connection-resolver.ts'
import { openLocalHost } from '../testing/local-host.ts'
import { updateLockStaleSeconds } from './posix/lock-fragments.ts'
import { runProbe } from './probe.ts'
import { buildUpdateLockOp, buildUpdateLockPrelude, createUpdateLockClient } from './update-lock.ts'

const skip = process.platform === 'win32'
const config: ConnectionConfig = { id: 'host', name: '', type: 'ssh', sshHost: 'host' }
const credentials = {}
const claimOf = (owner: string): UpdateLockClaim => ({ owner, host: "Ada's desk", startedAt: 'now' })

/**
 * The folder's name holds a space, so a path left unquoted in a script would break these tests.
 * The short sleep replaces the default of 5 seconds between two looks at a held lock.
 */
function openLock(programs: Record<string, string> = {}) {
  const host = openLocalHost({ programs })
  const path = join(host.home, 'a root', '.update.lock')
  const run = async (_config: unknown, _credentials: unknown, op: UpdateLockOp) => {
    const prelude = buildUpdateLockPrelude(`"$HOME"/'a root'/.update.lock`, { sleepCommand: 'sleep 0.1' })
    const { stdout, stderr, exitCode } = await host.executor.execFile('sh', ['-c', prelude + buildUpdateLockOp(op)])
    if (exitCode !== 0) throw new Error(stderr)
    return stdout
  }
  // Sets the lock's modification time back, so that it looks as if nobody had renewed it for that
  // long.
  const age = (seconds: number) => {
    const then = Date.now() / 1000 - seconds
    utimesSync(path, then, then)
  }
  return { ...createUpdateLockClient(run), host, path, age, [Symbol.dispose]: () => host[Symbol.dispose]() }
}

test.skipIf(skip)('one desktop at a time updates a host, and others learn who does', async () => {
  using lock = openLock()
  expect(await lock.tryAcquire(config, credentials, claimOf('ada'))).toEqual({ acquired: true })
  const { holder } = (await lock.tryAcquire(config, credentials, claimOf('bob'))) as { holder: unknown }
  expect(holder).toEqual({
    owner: 'ada',
    host: "Ada's desk",
    startedAt: 'now',
    ageSeconds: expect.any(Number) as number,
  })
  expect(await lock.refresh(config, credentials, 'ada')).toBe(true)
  expect(await lock.refresh(config, credentials, 'ADA')).toBe(false)
  // A release by somebody else resolves without an error, but must leave the lock in place.
  await lock.release(config, credentials, 'bob')
  expect(existsSync(lock.path)).toBe(true)

  // Not awaited yet: bob can only get the lock once ada's release below has gone through.
  const waiting = lock.acquire(config, credentials, claimOf('bob'))
  await lock.release(config, credentials, 'ada')
  await waiting
  expect(readFileSync(lock.path, 'utf8')).toBe("bob\nAda's desk\nnow\n")
  await lock.release(config, credentials, 'bob')
  // Claims are written to files beside the lock, and none of them may remain either.
  expect(readdirSync(join(lock.path, '..'))).toEqual([])
  await expect(lock.refresh(config, credentials, 'a; rm -rf x')).rejects.toThrow('owned by a word')
})

test.skipIf(skip)('of many that find one dead lock, a single one gets it', async () => {
  // Some are slower than others between their look at the lock and its removal.
  using lock = openLock({ rm: 'sleep 0.$(($$ % 5))\nexec /bin/rm "$@"' })
  // The second round starts from what the first left on the host.
  for (const round of [1, 2]) {
    await lock.acquire(config, credentials, claimOf(`dead-${round}`))
    lock.age(updateLockStaleSeconds + 60)
    const names = ['a', 'b', 'c', 'd', 'e', 'f', 'g', 'h'].map((name) => `${name}-${round}`)
    const outcomes = await Promise.all(names.map((name) => lock.tryAcquire(config, credentials, claimOf(name))))
    const winners = names.filter((_, index) => outcomes[index]!.acquired)
    // Comparing whole arrays proves two things at once: there is exactly one winner, and the file
    // names that one.
    expect(winners).toEqual([readFileSync(lock.path, 'utf8').split('\n', 1)[0]])
    await lock.release(config, credentials, winners[0]!)
  }
})

test.skipIf(skip)('a probe waits for an update, unless that is its own', async () => {
  using lock = openLock()
  await lock.acquire(config, credentials, claimOf('ada'))
  const stages: string[] = []
  const probe = (ownOwner?: string) =>
    runProbe(lock.host.executor, 'a root', {
      ownOwner,
      sleepCommand: 'sleep 0.1',
      onProgress: ({ stage }) => void stages.push(stage),
    })
  expect(await probe('ada')).toMatchObject({ installedVersion: undefined })
  expect(stages).toEqual([])
  const other = probe()
  // The lock may be released only after the probe has reported its waiting; earlier, it might find
  // no lock at all.
  await expect.poll(() => stages).toEqual(['waiting-lock'])
  await lock.release(config, credentials, 'ada')
  expect(await other).toMatchObject({ daemon: undefined })
})
