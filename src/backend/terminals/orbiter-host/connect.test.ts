/*
 * Checks how `connectOrbiter` judges an Orbiter by comparing what its endpoint says with what was
 * recorded about it. The first table runs against a scripted Orbiter that answers, the second
 * against an endpoint where none was started, so that only the recorded process and the options
 * decide. The last test covers the repeated attempts while an Orbiter is busy.
 */
import { expect, test } from 'vitest'
import type { WelcomeReport } from '#common/orbiter/frames.ts'
import type { ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import { scriptedOrbiter, welcome } from '../orbiter-link/testing/scripted-orbiter.ts'
import { connectOrbiter, type ConnectOptions } from './connect.ts'
import type { OrbiterAddress } from './liveness.ts'
import { createTestHost, processes } from './testing/test-host.ts'

const { alive, dead, unknown } = processes
const capabilities = ['process-identity']
/**
 * Adds just the capability, which gets a case past the check that the plain `welcome` fails under
 * 'no identities'.
 */
const empty = { ...welcome, capabilities }
/**
 * The pid follows the identity unless given. `hosting(alive, 1)` makes the two disagree.
 */
const hosting = (processIdentity: ProcessIdentity, agentPid = processIdentity.pid) => ({
  ...welcome,
  capabilities,
  agentPid,
  processIdentity,
})
const mismatch = (message: string) => ({ code: 'orbiter-identity-mismatch', message })

/**
 * `recorded` overrides parts of the default address. A case without `expected` has to end in a
 * ready connection.
 */
interface ConnectCase {
  says: Record<string, unknown> | WelcomeReport
  recorded?: Partial<OrbiterAddress>
  options?: ConnectOptions
  expected?: object
}

test.each<[string, ConnectCase]>([
  ['the recorded agent', { says: hosting(alive), recorded: { agent: alive } }],
  ['no agent, as recorded', { says: empty }],
  [
    'no identities',
    { says: welcome, expected: mismatch('Orbiter does not provide the required process identity capability') },
  ],
  [
    'an agent that nobody recorded',
    { says: hosting(alive), expected: mismatch('Orbiter owns an agent absent from the durable incarnation') },
  ],
  ['an agent that nobody had the time to record', { says: hosting(alive), options: { allowUnknownSpawn: true } }],
  [
    'an agent under two pids',
    {
      says: hosting(alive, 1),
      options: { allowUnknownSpawn: true },
      expected: mismatch('Orbiter agent pid and process identity disagree'),
    },
  ],
  [
    'no agent where one is recorded',
    {
      says: empty,
      recorded: { agent: alive },
      expected: mismatch('Orbiter did not report its durable agent identity'),
    },
  ],
  [
    'another start of the same pid',
    {
      says: hosting(dead),
      recorded: { agent: { ...dead, startIdentity: 'x' } },
      expected: mismatch('Authenticated endpoint belongs to a different agent incarnation'),
    },
  ],
  [
    'all well, but its process is gone',
    { says: empty, recorded: { orbiter: dead }, expected: { code: 'orbiter-dead' } },
  ],
  ['all well, while its process is out of sight', { says: empty, recorded: { orbiter: unknown } }],
  ['that it is busy', { says: { t: 'reject', reason: 'busy' }, expected: { reason: 'busy' } }],
])('an Orbiter that reports %s', async (_, { says, recorded, options, expected }) => {
  // Both are disposed of when the test ends, even a failed one, in reverse order: the Orbiter
  // first, then the host.
  using host = createTestHost()
  await using orbiter = await scriptedOrbiter(says)
  // `recorded` is spread last so that it wins. In 'another start of the same pid' it keeps the pid
  // but changes `startIdentity` to 'x', which shows that an equal pid alone is not enough.
  const address = { endpoint: orbiter.endpoint, bearerToken: 'token', orbiter: alive, agent: null, ...recorded }
  // A rejection becomes a plain value here, so one matcher serves both the connections and the
  // errors.
  const outcome: unknown = await connectOrbiter(host.context, address, options).catch((err: unknown) => err)
  expect(outcome).toMatchObject(expected ?? { phase: 'ready' })
})

test.each<[string, Partial<OrbiterAddress>, ConnectOptions, object]>([
  ['runs', { orbiter: alive }, {}, { code: 'unresponsive' }],
  ['has ended', { orbiter: dead }, {}, { code: 'orbiter-dead' }],
  ['is out of sight', { orbiter: unknown }, {}, { code: 'orbiter-identity-unknown', unproven: 'incarnation' }],
  ['was just started', { orbiter: alive }, { startup: true }, { code: 'startup-failed' }],
  ['was in another PID namespace', { survivalPolicy: '{"pidNamespace":"1"}' }, {}, { code: 'orbiter-dead' }],
])('an Orbiter that does not answer and %s', async (_, recorded, options, expected) => {
  using host = createTestHost()
  // No Orbiter was started for this path, so each row gets its error code from the state of the
  // recorded process, the `startup` option or the recorded PID namespace.
  const address = { endpoint: `${host.folder}/s`, bearerToken: 'token', orbiter: alive, agent: null, ...recorded }
  await expect(connectOrbiter(host.context, address, options)).rejects.toMatchObject(expected)
})

test('a busy Orbiter in another PID namespace is asked again', async () => {
  using host = createTestHost()
  await using orbiter = await scriptedOrbiter({ t: 'reject', reason: 'busy' })
  const { endpoint } = orbiter
  // The same `survivalPolicy` gives `orbiter-dead` in the table above, where nothing answers. Here
  // the endpoint does answer, and the busy reply must come through instead.
  const address = {
    endpoint,
    bearerToken: 'token',
    orbiter: alive,
    agent: null,
    survivalPolicy: '{"pidNamespace":"1"}',
  }
  const startedAt = performance.now()
  await expect(connectOrbiter(host.context, address)).rejects.toMatchObject({ reason: 'busy' })
  // Time stands in for a count of attempts. With a poll interval of 10 ms the call has to last at
  // least 20 ms, which giving up at the first busy reply would not normally take.
  expect(performance.now() - startedAt).toBeGreaterThanOrEqual(2 * host.context.timing.pollIntervalMs)
})
