/*
 * Tests how the end of an incarnation is noted, and who may take over its ownership, against a
 * test host with a ledger and processes of known liveness. Each retirement case stores a record,
 * perhaps with an owner, retires it, and then checks both the outcome and what the ledger holds
 * afterwards. The later tests cover retirements that overlap or repeat, and `claimOwner` by
 * itself. A case names only what differs from the test host's defaults, under which everything is
 * gone and retiring succeeds.
 */
import { expect, test } from 'vitest'
import type { ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import type { NewOrbiterSession } from '#backend/storage/ledger/orbiter-sessions.ts'
import type { HostScopeService } from './host-scope.ts'
import type { RetireOptions } from './orbiter-lifecycle.ts'
import { claimOwner } from './owner-claim.ts'
import { createRetirement } from './retirement.ts'
import { createTestHost, processes } from './testing/test-host.ts'

const { self, alive, dead, unknown } = processes
/**
 * Compared by reference further down to tell records that were retired before, so cases must use
 * this very object.
 */
const stopped = { version: 3, state: { lifecycle: 'stopped' } }
/**
 * Also compared by reference: a case that passes an equal copy would be expected to leave no
 * confirmation in the ledger.
 */
const byUser = { processEndConfirmedByUser: true }
const scope = { kind: 'scope', base: 'b', dir: '/d' } as const
const elsewhere = { survivalPolicy: '{"pidNamespace":"1"}' }
/**
 * `unproven` tells whose end is in doubt, and with it which confirmation by the person would help.
 */
const unproven = (whose: string) => ({ code: 'orbiter-identity-unknown', unproven: whose })
/**
 * By default a scope goes on after the attempt to stop it, so a living scope blocks the retirement
 * unless a case says `stopped`.
 */
const hostScope = (liveness: 'alive' | 'dead' | 'unknown', stop: 'stopped' | 'running' = 'running') => ({
  scopeLiveness: () => Promise.resolve(liveness),
  stopScope: () => Promise.resolve(stop),
})

interface RetireCase {
  record: Partial<NewOrbiterSession>
  /**
   * What the person confirms, or the incarnation that the caller expects.
   */
  options?: RetireOptions
  /**
   * The back end that holds the lease when the retirement starts. Absent: nobody does.
   */
  owner?: ProcessIdentity
  host?: Partial<HostScopeService>
  /**
   * Either a `result` or members of the error. It is matched in part, so other members of the
   * error don't matter.
   */
  expected: object
}

// What the person says helps only where nothing can be seen: with the same confirmation an Orbiter
// out of sight is retired, while one that is seen alive is still `running`, and a living agent
// still gives `busy`.
test.each<[string, RetireCase]>([
  ['all gone', { record: {}, expected: { result: 'retired' } }],
  ['its Orbiter runs', { record: { orbiter: alive }, expected: { result: 'running' } }],
  [
    'its Orbiter runs, whatever the user says',
    { record: { orbiter: alive }, options: byUser, expected: { result: 'running' } },
  ],
  ['its agent runs', { record: { agent: alive }, options: byUser, expected: { code: 'busy' } }],
  ['its Orbiter is out of sight', { record: { orbiter: unknown }, expected: unproven('incarnation') }],
  ['the user saw its Orbiter end', { record: { orbiter: unknown }, options: byUser, expected: { result: 'retired' } }],
  ['its agent is out of sight', { record: { agent: unknown }, expected: unproven('incarnation') }],
  ['no agent is known', { record: { agent: null }, expected: unproven('incarnation') }],
  ['the user knows of no agent', { record: { agent: null }, options: byUser, expected: { result: 'retired' } }],
  ['another back end drives it', { record: {}, owner: alive, expected: { code: 'busy' } }],
  ['a back end that is gone drove it', { record: {}, owner: dead, expected: { result: 'retired' } }],
  ['an agent on the host', { record: { hostBridge: { kind: 'unscoped' } }, expected: unproven('host-agent') }],
  [
    'the user saw the agent on the host end',
    { record: { hostBridge: scope }, options: { hostAgentConfirmedByUser: true }, expected: { result: 'retired' } },
  ],
  ['a scope that is gone', { record: { hostBridge: scope }, host: hostScope('dead'), expected: { result: 'retired' } }],
  [
    'a scope that stops',
    { record: { hostBridge: scope }, host: hostScope('alive', 'stopped'), expected: { result: 'retired' } },
  ],
  ['a scope that goes on', { record: { hostBridge: scope }, host: hostScope('alive'), expected: { code: 'busy' } }],
  ['a scope out of sight', { record: { hostBridge: scope }, expected: unproven('host-agent') }],
  ['nobody listens in another PID namespace', { record: elsewhere, expected: { result: 'retired' } }],
  [
    'another PID namespace whose folders are out of sight',
    { record: { ...elsewhere, endpoint: '/no/such/folder/s' }, expected: unproven('incarnation') },
  ],
  ['retired before', { record: { recovery: stopped }, expected: { result: 'absent' } }],
  [
    'retired before, under its name',
    {
      record: { recovery: stopped },
      options: { expectedIncarnationId: 'incarnation' },
      expected: { result: 'retired' },
    },
  ],
  ['another name', { record: {}, options: { expectedIncarnationId: 'other' }, expected: { code: 'owner-race' } }],
])('retiring an incarnation: %s', async (_, { record, options, owner, host, expected }) => {
  using rig = createTestHost(host)
  const before = rig.insert(record)
  if (owner) rig.own(owner)
  // Turns success into an object and failure into a plain value, so that one `toMatchObject`
  // serves both kinds of case.
  const outcome: unknown = await createRetirement(rig.context)('session', options).then(
    (result) => ({ result }),
    (err: unknown) => err,
  )
  expect(outcome).toMatchObject(expected)

  const after = rig.db.getOrbiterSession('session')!
  // A case can answer `retired` without a write: an incarnation that was stopped before and is
  // asked for by its id. Its recovery state must then stay as it was.
  const isRetiredNow = 'result' in expected && expected.result === 'retired' && record.recovery !== stopped
  const marks = { lifecycle: 'stopped', ...(options === byUser && byUser) }
  // `kept` was in the state before. It must survive, as must the version, because the marks share
  // the recovery state with data that belong to others. In all other cases nothing may have
  // changed.
  expect(after.recovery).toEqual(isRetiredNow ? { version: 3, state: { kept: true, ...marks } } : before.recovery)
  // A dead owner's lease is replaced and then released, so none is left. Only a living owner keeps
  // its lease, as the retirement is refused.
  expect(after.owner?.pid).toBe(owner === alive ? alive.pid : undefined)
})

test('retirements at the same time share their outcome, unless one brings what the user says', async () => {
  using rig = createTestHost()
  rig.insert()
  let writes = 0
  const write = rig.db.setOrbiterRecoveryState.bind(rig.db)
  // Counts the writes and passes them on, since the outcomes alone don't show whether work was
  // shared.
  rig.db.setOrbiterRecoveryState = (state) => {
    writes += 1
    write(state)
  }
  const retireIfDead = createRetirement(rig.context)
  const hostAgentConfirmedByUser = true
  // The second call joins the first. The third brings a confirmation that the first lacks, so it
  // waits, sees that the first has retired the incarnation, and has nothing left to write.
  expect(
    await Promise.all([
      retireIfDead('session'),
      retireIfDead('session'),
      retireIfDead('session', { hostAgentConfirmedByUser }),
    ]),
  ).toEqual(['retired', 'retired', 'retired'])
  expect(writes).toBe(1)
  // The end is noted by now, so a plain call finds nothing to do.
  expect(await retireIfDead('session')).toBe('absent')
  // The confirmation that the processes ended isn't noted yet, so this call writes a second time.
  // Repeating it finds the confirmation in the ledger and answers `absent`.
  expect(await retireIfDead('session', byUser)).toBe('retired')
  expect([writes, await retireIfDead('session', byUser)]).toEqual([2, 'absent'])
  expect(await retireIfDead('nobody')).toBe('absent')
})

// The last member is the code of the refusal, or null where the claim must succeed. An owner out
// of sight is replaced only if it worked in this same data folder or the caller allows it; one
// that is seen alive never is, not even this process itself.
test.each<[string, { owner?: ProcessIdentity; installId?: string; replaceUnknown?: boolean }, string | null]>([
  ['nobody', {}, null],
  ['this very back end', { owner: self }, 'busy'],
  ['a living back end', { owner: alive }, 'busy'],
  ['a dead back end', { owner: dead, installId: 'other' }, null],
  ['an earlier back end of this folder, out of sight', { owner: unknown }, null],
  ['a stranger, out of sight', { owner: unknown, installId: 'other' }, 'orbiter-identity-unknown'],
  [
    'a stranger, out of sight, whom the user saw end',
    { owner: unknown, installId: 'other', replaceUnknown: true },
    null,
  ],
])('an Orbiter driven by %s', async (_, { owner, installId = 'install', replaceUnknown = false }, refusal) => {
  using rig = createTestHost()
  rig.insert({ installId })
  if (owner) rig.own(owner)
  // `replaceUnknown` is always passed, so the default that `claimOwner` takes from the record
  // plays no part here.
  const claimed = claimOwner(rig.context, rig.db.getOrbiterSession('session')!, { replaceUnknown })
  // Success counts only if the ledger's record names the new owner's token, not merely because the
  // call returned.
  const outcome = await claimed.then(
    ({ record, owner: newOwner }) => (record.owner?.token === newOwner.token ? null : 'not ours'),
    (err: { code: string }) => err.code,
  )
  expect(outcome).toBe(refusal)
})
