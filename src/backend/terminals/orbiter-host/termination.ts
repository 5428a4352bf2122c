/*
 * Decides whether an Orbiter and its agent have ended, from process identities or, where these
 * can't tell, from the Orbiter's endpoint. Two functions poll until a process is gone; two others
 * judge a stored record once, the Orbiter first and then the agent. A process that is alive is
 * never counted as ended, whatever was confirmed. An unknown state fails unless a confirmation or
 * an option accepts it.
 */
import { existsSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { endedFileName } from '#common/orbiter/settings.ts'
import {
  probeProcessIdentity,
  type ProcessIdentity,
  type ProcessLiveness,
  type RecordedProcess,
} from '#backend/foundation/processes/identity.ts'
import type { OrbiterSessionRecord } from '#backend/storage/ledger/orbiter-sessions.ts'
import { OrbiterHostError } from './errors.ts'
import { poll, type HostContext } from './host-context.ts'
import { requireHostAgentEnded } from './host-scope.ts'
import { identityUnknown, livenessProbe, probeEndpoint, type OrbiterAddress } from './liveness.ts'
import { isEndConfirmed, isSpawnPending, isStopped } from './recovery-marks.ts'
import { isForeignIncarnation, recordedProcess } from './survival-policy.ts'

const stillRuns = () => new OrbiterHostError('busy', 'Orbiter did not exit after confirmed fencing')

/** Waits for the end of a process of which nothing but its pid is known. */
export async function awaitPidExit({ probe, timing }: HostContext, pid: number): Promise<void> {
  // For `poll`, undefined means to ask again. A dead process gives true; a found one gives `false
  // || undefined`, thus undefined; an unknown one throws without waiting further. A pid that
  // another process has taken over reads as found, so the wait then ends in `busy` and not in a
  // false proof.
  const end = await poll(timing, async () => {
    const found = await probeProcessIdentity(pid, probe)
    if (found.status !== 'unknown') return found.status === 'dead' || undefined
    const doubt = { liveness: 'unknown', reason: found.reason } as const
    throw identityUnknown('Orbiter termination could not be confirmed', { pid }, doubt)
  })
  if (!end) throw stillRuns()
}

/** Waits until a process has ended, and answers what has proven that. */
export async function awaitTermination(
  context: HostContext,
  process: RecordedProcess,
  { unknownEnded = false, endpointOf }: { unknownEnded?: boolean; endpointOf?: OrbiterAddress } = {},
): Promise<'pid' | 'endpoint'> {
  // Keeps the latest reading outside the poll, because it decides which error is thrown when time
  // runs out.
  let last = { liveness: 'alive' } as ProcessLiveness
  const proof = await poll(context.timing, async () => {
    last = await livenessProbe(context)(process)
    // With `unknownEnded` an unknown process is proof enough, and the endpoint is then not asked.
    if (last.liveness === 'dead' || (last.liveness === 'unknown' && unknownEnded)) return 'pid'
    if (last.liveness === 'unknown' && endpointOf) {
      const { liveness } = await probeEndpoint(context, endpointOf)
      if (liveness === 'dead') return 'endpoint'
      // An endpoint that answers settles the doubt: if time runs out now, the error is `busy` and
      // not an unknown identity.
      if (liveness === 'alive') last = { liveness }
    }
    return undefined
  })
  if (proof) return proof
  if (last.liveness !== 'unknown') throw stillRuns()
  throw identityUnknown('Orbiter termination could not be confirmed', process, last)
}

type OrbiterEnd = ProcessLiveness & {
  /** Whether the same evidence proves that the agent has ended, too. */
  coversAgent: boolean
}

/**
 * A pid from a foreign PID namespace says nothing here, so the endpoint is asked instead, and its
 * death counts for the agent too. Otherwise the process is probed, and its death covers the agent
 * only if the machine has restarted since.
 */
async function readOrbiterEnd(context: HostContext, record: OrbiterSessionRecord): Promise<OrbiterEnd> {
  if (isForeignIncarnation(record)) {
    const { liveness, cause } = await probeEndpoint(context, record)
    const coversAgent = liveness === 'dead'
    return liveness === 'unknown'
      ? { liveness, reason: (cause as Error).message, coversAgent }
      : { liveness, coversAgent }
  }
  const found = await livenessProbe(context)(recordedProcess(record, record.orbiter))
  return { ...found, coversAgent: found.liveness === 'dead' && isOfEarlierBoot(record.orbiter) }
}

/**
 * Takes the boot id out of a start identity of the form `linux:BOOTID:...` and compares it with
 * the current one. If they differ, no process of that time can be left. Any other form, or another
 * platform, answers false, which merely means that the agent needs proof of its own.
 */
function isOfEarlierBoot({ startIdentity }: ProcessIdentity): boolean {
  const bootId = /^linux:([0-9a-f-]{36}):/.exec(startIdentity)?.[1]
  if (!bootId || process.platform !== 'linux') return false
  return readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim().toLowerCase() !== bootId
}

const readAgentEnd = async (context: HostContext, record: OrbiterSessionRecord, agent: ProcessIdentity) =>
  livenessProbe(context)(recordedProcess(record, agent))

/** Fails unless the Orbiter and its agent are gone. */
export async function assertEnded(context: HostContext, record: OrbiterSessionRecord): Promise<void> {
  // Replaces proof only where a state is unknown; a living Orbiter or agent still fails below.
  const isConfirmed = isEndConfirmed(record)
  const orbiter = await readOrbiterEnd(context, record)
  if (orbiter.liveness === 'alive') throw new Error('Orbiter process is still alive')
  if (orbiter.liveness === 'unknown' && !isConfirmed) {
    throw identityUnknown('Orbiter process identity could not be confirmed dead', record.orbiter, orbiter)
  }
  if (!record.agent || orbiter.coversAgent) return
  const agent = await readAgentEnd(context, record, record.agent)
  if (agent.liveness === 'alive') throw new Error('Orbiter agent process is still alive')
  if (agent.liveness === 'unknown' && !isConfirmed) {
    throw identityUnknown('Orbiter agent process identity could not be confirmed dead', record.agent, agent)
  }
}

export interface EndConfirmations {
  /**
   * Skips the check of the host's agent, and makes up for a missing agent identity if the record
   * has a host bridge.
   */
  hostAgentConfirmedByUser?: boolean
  /**
   * Lets an unknown Orbiter or agent count as ended, but doesn't skip the check of the host's
   * agent.
   */
  processEndConfirmedByUser?: boolean
}

/**
 * Whether nothing of an incarnation runs any more; false while its Orbiter does. Fails when that can't be told, or when
 * the agent has outlived its Orbiter.
 */
export async function isExistingEnded(
  context: HostContext,
  record: OrbiterSessionRecord,
  { hostAgentConfirmedByUser = false, processEndConfirmedByUser = false }: EndConfirmations = {},
): Promise<boolean> {
  const isConfirmed = processEndConfirmedByUser || isEndConfirmed(record)
  const orbiter = await readOrbiterEnd(context, record)
  // An ordinary answer here, while `assertEnded` throws in the same case.
  if (orbiter.liveness === 'alive') return false
  const isForeign = isForeignIncarnation(record)
  if (orbiter.liveness === 'unknown' && !isConfirmed) {
    const message = isForeign
      ? 'Existing orbiter could not be reached to establish whether it runs'
      : 'Existing orbiter identity could not be established'
    throw identityUnknown(message, record.orbiter, orbiter, { unproven: 'incarnation' })
  }
  // Its back end was killed between the record and the order to start a program.
  if (!record.agent && isSpawnPending(record)) return true
  // For a foreign incarnation the agent is not probed: its Orbiter's end was proven through the
  // endpoint or confirmed.
  if (!isForeign) {
    const isBridgeConfirmed = record.hostBridge !== undefined && hostAgentConfirmedByUser
    // Unlike in `assertEnded`, a covered agent is still probed: coverage only makes an unknown
    // state acceptable, and a living agent fails.
    if (record.agent) await requireAgentEnded(context, record, record.agent, isConfirmed || orbiter.coversAgent)
    else if (!isStopped(record) && !isBridgeConfirmed && !isConfirmed && !hasEndedProgram(record)) {
      // Reached when no agent was recorded and nothing else vouches for its end: no stop mark, no
      // confirmation that applies, and no note by the Orbiter. An agent could then run without
      // anyone knowing its pid.
      throw new OrbiterHostError(
        'orbiter-identity-unknown',
        'Existing agent identity is absent, so its termination cannot be established',
        { unproven: 'incarnation' },
      )
    }
  }
  // Also applies to foreign incarnations, and after the local agent was proven gone.
  if (!isStopped(record) && !hostAgentConfirmedByUser) await requireHostAgentEnded(context, record)
  return true
}

/**
 * Whether the Orbiter has noted itself that its program ended. Needed when the back end was gone before it could note
 * which program that was.
 */
const hasEndedProgram = ({ logDirectory }: OrbiterSessionRecord) =>
  logDirectory !== undefined && existsSync(join(dirname(logDirectory), endedFileName))

async function requireAgentEnded(
  context: HostContext,
  record: OrbiterSessionRecord,
  agent: ProcessIdentity,
  acceptsUnknown: boolean,
): Promise<void> {
  // Probes once and doesn't wait, so an agent that is just about to exit still gives `busy`.
  const found = await readAgentEnd(context, record, agent)
  if (found.liveness === 'alive') {
    throw new OrbiterHostError('busy', 'Existing orbiter is dead but its exact agent process is still alive')
  }
  if (found.liveness === 'unknown' && !acceptsUnknown) {
    const message = 'Existing agent process identity could not be established'
    throw identityUnknown(message, agent, found, { unproven: 'incarnation' })
  }
}
