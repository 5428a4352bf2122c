/*
 * Runs the collection of a runtime root against real folders and leases, with a clock that the
 * tests move by hand. One test follows a single runtime from fresh through leased, condemned and
 * revived to removed; its steps build on each other, so their order matters. The other puts lease
 * files in different states and checks where each ends up.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readOwnIdentity } from '#backend/foundation/processes/identity.ts'
import { collectRuntimeRoot } from './collect-root.ts'
import type { GarbageReport } from './garbage-report.ts'
import { acquireRuntimeLease, leaseIndexOf, quarantineSuffix, type LeaseRequest } from './lease-files.ts'
import { withRuntimeLock } from './runtime-lock.ts'
import { stageRuntime } from './stage-runtime.ts'
import { createTestRuntime } from './testing/test-runtime.ts'

const hourMs = 3_600_000
const self = (await readOwnIdentity())!
/**
 * Differs from this process only in its start identity, which is enough for its leases to count as
 * those of a dead owner.
 */
const gone = { ...self, startIdentity: 'linux:other' }

/** The lists of a report that aren't empty. */
const found = (report: GarbageReport | undefined) =>
  Object.fromEntries(Object.entries(report ?? {}).filter(([name, list]) => name !== 'mode' && list.length > 0))

test('a runtime goes when nobody has needed it for two collections', async () => {
  using runtime = createTestRuntime()
  const { runtimeRoot: root } = runtime
  const stage = () => stageRuntime({ ...runtime, packed: new Map() })
  const { digest, runtimePath } = await stage()
  // Read after staging, so the folder is no newer than this and reaches the minimum age exactly
  // one step of `hourMs` later.
  let now = Date.now()
  const collect = async () => found(await collectRuntimeRoot(root, { now: () => now }))
  const lease: LeaseRequest = {
    holder: 'orbiter',
    installId: 'i',
    sessionId: 's',
    generation: 'g',
    runtimeDigests: [digest],
    owner: self,
    ephemeral: false,
  }

  expect(await collect()).toEqual({ tooYoung: [digest] })
  now += hourMs
  const held = await acquireRuntimeLease(root, lease)
  expect(await collect()).toEqual({ pinned: [digest] })
  await held.release()
  // The collection runs while the test holds the runtime's lock. It doesn't wait for it, but
  // reports the digest and leaves the runtime alone.
  expect(await withRuntimeLock(root, digest, collect)).toEqual({ lockContended: [digest] })

  // Old enough and without a lease, the runtime is only condemned by this run.
  expect(await collect()).toEqual({ wouldCollect: [digest] })
  // Somebody starts an Orbiter from it after all.
  await acquireRuntimeLease(root, { ...lease, owner: gone })
  // Of the two leases, the dead owner's is removed and the live one still pins the runtime, which
  // lifts its condemnation.
  const stillHeld = await acquireRuntimeLease(root, lease)
  // A partial match, since the run also fills `staleLeases` and `condemnedAndPinned`.
  expect(await collect()).toMatchObject({
    pinned: [digest],
    revived: [digest],
    removedStaleLeases: [expect.any(String)],
  })
  await stillHeld.release()

  now += hourMs
  // Reviving took the mark away, so the runtime needs two runs again: this one condemns it, the
  // next removes it.
  expect(await collect()).toEqual({ wouldCollect: [digest] })
  now += hourMs
  expect(await collect()).toEqual({ collected: [digest] })
  expect(existsSync(runtimePath)).toBe(false)
  expect(await collect()).toEqual({})
  // A removed runtime can be staged again, at the same path.
  expect((await stage()).runtimePath).toBe(runtimePath)
})

test('leases that cannot be read are set aside until they can, and those of a newer Orvane stay', async () => {
  using runtime = createTestRuntime()
  const { runtimeRoot: root } = runtime
  const { leasePath, lease } = await acquireRuntimeLease(root, {
    holder: 'orbiter',
    installId: 'i',
    sessionId: 's',
    generation: 'g',
    runtimeDigests: ['0'.repeat(64)],
    owner: self,
    ephemeral: false,
  })
  const inIndex = (name: string) => join(leaseIndexOf(root), name)
  writeFileSync(inIndex('broken.json'), '{')
  writeFileSync(inIndex('newer.json'), JSON.stringify({ ...lease, version: 2 }))
  // A valid lease under the quarantine name, as if it had been set aside earlier.
  renameSync(leasePath, leasePath.replace(/\.json$/, quarantineSuffix))
  mkdirSync(join(root, '.staging-x'))

  // A clock one hour ahead makes the staging folder old enough to go.
  expect(found(await collectRuntimeRoot(root, { now: () => Date.now() + hourMs }))).toEqual({
    malformedLeases: [inIndex('broken.json')],
    quarantinedLeases: [{ path: inIndex(`broken${quarantineSuffix}`), reason: 'runtime lease is not valid JSON' }],
    restoredLeases: [leasePath],
    unrecognisedLeases: [inIndex('newer.json')],
    collectedStaging: [join(root, '.staging-x')],
  })
  // The broken, newer and restored leases all stay in the index; only the staging folder has left
  // the root.
  expect(readdirSync(root)).toEqual(['leases'])
  expect(await collectRuntimeRoot(join(root, 'missing'))).toBeUndefined()
})
