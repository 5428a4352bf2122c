/*
 * Tests the form of leases and their life in the index folder. The first half feeds changed copies
 * of one valid lease to `parseLease` and `readLease`. The second half works on real files in
 * temporary folders: leases are acquired, spoiled by hand, handed over and released, and the index
 * is asked what is still needed. The order of steps within these tests matters, since each one
 * builds on the files left by those before it.
 */
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { readOwnIdentity } from '#backend/foundation/processes/identity.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { parseLease, readLease, type RuntimeLease } from './lease.ts'
import {
  acquireRuntimeLease,
  findOrbiterLease,
  handOverReservation,
  isDigestLeased,
  leaseIndexOf,
  quarantineSuffix,
  revalidateLease,
  type LeaseRequest,
} from './lease-files.ts'

const [a, b, c] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string]
/**
 * The identity of the running test process, so the default liveness check finds the owner alive.
 */
const self = (await readOwnIdentity())!
const request = (more: Partial<LeaseRequest> = {}): LeaseRequest => ({
  holder: 'orbiter',
  installId: 'install',
  sessionId: 'session',
  generation: 'incarnation',
  runtimeDigests: [a],
  owner: self,
  ephemeral: false,
  ...more,
})
const lease: RuntimeLease = {
  ...request({ runtimeDigests: [a, b] }),
  version: 1,
  leaseId: '00000000-0000-4000-8000-000000000000',
  createdAt: '2026-01-01T00:00:00.000Z',
}

// Each row spoils one member of a valid lease, so the checks before it pass and the expected
// message is the first to be thrown. [a, a] is also not strictly ascending, but duplicates are
// checked before the order.
test.each([
  [{ version: 2 }, 'runtime lease version must be 1'],
  [{ leaseId: lease.leaseId.replaceAll('0', 'A') }, 'leaseId must be a lowercase UUID'],
  [{ holder: 'me' }, 'holder must be backend or orbiter'],
  [{ sessionId: '' }, 'sessionId'],
  [{ runtimeDigests: [] }, 'runtimeDigests must be a non-empty bounded array'],
  [{ runtimeDigests: [a, 'x'] }, 'runtimeDigests[1] must be a lowercase SHA-256 digest'],
  [{ runtimeDigests: [a, a] }, 'runtimeDigests must not contain duplicates'],
  [{ runtimeDigests: [b, a] }, 'runtimeDigests must be sorted'],
  [{ owner: { pid: 0, startIdentity: '' } }, 'owner must be a process identity'],
  [{ ephemeral: 'yes' }, 'ephemeral must be a boolean'],
  [{ ephemeral: true }, 'ephemeral runtime leases require maxDetachedMs'],
])('a lease with %o is refused', (change, message) => {
  expect(() => parseLease({ ...lease, ...change })).toThrow(message)
})

// Unknown members don't spoil a lease. A wrong version makes it unrecognised as long as it has a
// member typical of leases. `version` alone isn't typical, so `{"version":1}` is no lease.
test.each([
  [JSON.stringify({ ...lease, later: 1 }), { kind: 'lease', lease }],
  [JSON.stringify({ ...lease, version: 2 }), { kind: 'unrecognised', reason: 'runtime lease version must be 1' }],
  ['{"version":1}', { kind: 'not-a-lease' }],
  ['[]', { kind: 'not-a-lease', reason: 'runtime lease must be an object' }],
  ['{', { kind: 'not-a-lease', reason: 'runtime lease is not valid JSON' }],
])('%s reads as %o', (text, expected) => {
  expect(readLease(text)).toMatchObject(expected)
})

test('a runtime is needed as long as any lease may name it', async () => {
  using root = temporaryFolder()
  // No index exists yet, which counts as no leases and not as a failure.
  expect(await isDigestLeased(root.path, a)).toBe(false)
  const held = await acquireRuntimeLease(root.path, request({ runtimeDigests: [c, a] }))
  // Answers for a, b and c, in this order.
  const leased = () => Promise.all([a, b, c].map((digest) => isDigestLeased(root.path, digest)))
  expect(await leased()).toEqual([true, false, true])
  expect(await isDigestLeased(root.path, a, [held.leasePath])).toBe(false)

  const odd = (name: string) => join(leaseIndexOf(root.path), name)
  // Nobody can tell what a broken lease was for.
  writeFileSync(odd('x.json'), '{')
  expect(await leased()).toEqual([true, true, true])
  writeFileSync(odd('x.json'), JSON.stringify({ ...lease, version: 2, runtimeDigests: [b] }))
  // The unknown version no longer counts for everything: b comes from this file, a and c from the
  // held lease.
  expect(await leased()).toEqual([true, true, true])
  writeFileSync(odd('x.json'), JSON.stringify({ ...lease, runtimeDigests: [c] }))
  writeFileSync(odd(`y${quarantineSuffix}`), '{')
  // The broken file in quarantine protects nothing, otherwise b would be true here.
  expect(await leased()).toEqual([true, false, true])
  expect(await held.release()).toBe(true)
  // Only the c of the file written by hand is left after the release.
  expect(await leased()).toEqual([false, false, true])
})

test('the reservation of a back end gives way to the lease of a living Orbiter', async () => {
  using root = temporaryFolder()
  const reserve = () => acquireRuntimeLease(root.path, request({ holder: 'backend' }))
  const orbiterLease = await acquireRuntimeLease(root.path, request())
  const reservation = await reserve()
  await handOverReservation(reservation, orbiterLease)
  // The handover has already deleted the reservation, so there is nothing left to release.
  expect(await reservation.release()).toBe(false)
  // Must run before `ended` is acquired below, which has the same generation and could be found
  // instead.
  expect(await findOrbiterLease(root.path, 'incarnation')).toMatchObject({ leasePath: orbiterLease.leasePath })

  // The pid is in use, but by a process with another start identity, so this owner doesn't count
  // as alive.
  const dead = { ...self, startIdentity: 'linux:other' }
  const other = await acquireRuntimeLease(root.path, request({ generation: 'other' }))
  const ended = await acquireRuntimeLease(root.path, request({ owner: dead }))
  // `other` differs in its generation. `ended` agrees with the reservation in all compared facts
  // and so gets as far as the liveness check.
  await expect(handOverReservation(await reserve(), other)).rejects.toThrow('does not match the startup reservation')
  await expect(handOverReservation(await reserve(), ended)).rejects.toThrow('identity is not confirmed alive')
  await expect(handOverReservation(orbiterLease, other)).rejects.toThrow('requires backend and orbiter holders')

  const rewritten = await reserve()
  const rewrite = () => writeFileSync(rewritten.leasePath, JSON.stringify({ ...rewritten.lease, sessionId: 'x' }))
  // Stands in for the liveness check to change the file at the latest moment, after both leases
  // were revalidated and before the release.
  const identityLiveness = () => {
    rewrite()
    return Promise.resolve('alive' as const)
  }
  await expect(handOverReservation(rewritten, orbiterLease, { identityLiveness })).rejects.toThrow(
    'startup reservation changed before lease handoff completed',
  )
  // The refused release has left the other writer's content in place.
  expect(readFileSync(rewritten.leasePath, 'utf8')).toContain('"sessionId":"x"')
  await expect(revalidateLease(rewritten)).rejects.toThrow('no longer matches the expected owner and generation')
})

test('leases lie in a real folder of the root', async () => {
  using folder = temporaryFolder()
  const [root, elsewhere] = [join(folder.path, 'root'), join(folder.path, 'elsewhere')]
  mkdirSync(root)
  mkdirSync(elsewhere)
  // Making the index then fails with EEXIST, as for an existing folder, and only the check for a
  // real folder notices the link.
  symlinkSync(elsewhere, leaseIndexOf(root))
  await expect(acquireRuntimeLease(root, request())).rejects.toThrow('must be a real directory inside the runtime root')
})
