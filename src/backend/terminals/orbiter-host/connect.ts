/*
 * Opens a connection to an Orbiter's endpoint and hands it out only when its welcome agrees with
 * the record. `connectOrbiter` runs `attempt` under `poll`: a connection or 'give-up' ends the
 * polling, undefined has it try again, and a throw goes straight to the caller. Within an attempt,
 * `open` connects and `verifyWelcome` compares the reported program with the recorded one.
 * `failure` keeps the last error that did not throw, for the final error once polling has ended
 * without a connection.
 */
import { isRecord } from '#common/json/read.ts'
import type { HostedProcess, WelcomeReport } from '#common/orbiter/frames.ts'
import { orbiterCapabilities } from '#common/orbiter/frames.ts'
import type { ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import { OrbiterConnection } from '../orbiter-link/connection.ts'
import { OrbiterPeerGoneError, OrbiterRejectedError } from '../orbiter-link/errors.ts'
import { OrbiterClosedBeforeWelcomeError, OrbiterHostError } from './errors.ts'
import { poll, type HostContext } from './host-context.ts'
import { provesDeath, requireRunning, type LivenessProbe, type OrbiterAddress } from './liveness.ts'
import { isForeignIncarnation, recordedProcess } from './survival-policy.ts'

export interface ConnectOptions {
  /** Whether the Orbiter was started just now, and may need a moment. */
  startup?: boolean
  /** Whether the Orbiter may host a program although none was recorded. */
  allowUnknownSpawn?: boolean
  /** The time limit, by `performance.now()`. */
  deadline?: number
  liveness?: LivenessProbe
  /** Whether the process can't be looked up, so that only the endpoint can tell whether the Orbiter runs. */
  pidUnreadable?: boolean
}

const mismatch = (message: string) => new OrbiterHostError('orbiter-identity-mismatch', message)

/** Connects to an Orbiter. Fails unless it is the recorded one and hosts the recorded program. */
export async function connectOrbiter(
  context: HostContext,
  address: OrbiterAddress,
  options: ConnectOptions = {},
): Promise<OrbiterConnection> {
  const { startup = false, allowUnknownSpawn = false, deadline, liveness: probe, pidUnreadable = false } = options
  const { timing } = context
  const isForeign = isForeignIncarnation(address)
  // Either condition leaves out the process check after the welcome and has a busy Orbiter asked
  // again instead of failing at once.
  const isLenient = isForeign || pidUnreadable
  const orbiter = recordedProcess(address, address.orbiter)
  let failure: unknown

  const attempt = async (): Promise<OrbiterConnection | 'give-up' | undefined> => {
    try {
      const connection = await open(context, address)
      try {
        verifyWelcome(connection.welcome, address.agent, allowUnknownSpawn)
        if (!isLenient) await requireRunning(context, orbiter, { allowUnknown: true, ...(probe && { probe }) })
        return connection
      } catch (err) {
        // Nobody else holds this connection yet, so one that fails its checks would stay open if
        // it weren't closed here.
        connection.close(err as Error)
        throw err
      }
    } catch (err) {
      if (err instanceof OrbiterRejectedError && err.reason === 'busy' && isLenient) {
        failure = err
        return undefined
      }
      // These are definite answers, such as a mismatch from `verifyWelcome`, and another attempt
      // would not change them. `OrbiterClosedBeforeWelcomeError` is not among them, so a starting
      // Orbiter that hangs up early can be tried again.
      if (err instanceof OrbiterRejectedError || err instanceof OrbiterHostError) throw err
      if (isForeign && (await provesDeath(address, err))) {
        throw new OrbiterHostError('orbiter-dead', 'Orbiter endpoint refused the connection', { cause: err })
      }
      failure = err
      if (!isForeign) await requireRunning(context, orbiter, { launch: startup, ...(probe && { probe }) })
      // Unless the Orbiter was just started, a lenient call repeats only after 'busy'. Undefined
      // would keep it polling an endpoint that isn't there.
      return isLenient && !startup ? 'give-up' : undefined
    }
  }

  // With `orbiterTiming`, 399 pauses of 40 ms make 15.96 s, so the default budget of 15 s runs out
  // before the 400 attempts do. A deadline already past gives a budget of 0, which still allows
  // one attempt, since `poll` checks the time only afterwards.
  const connection = await poll(timing, attempt, {
    attempts: startup || isLenient ? timing.pollAttempts : 1,
    ...(deadline !== undefined && { budgetMs: Math.max(0, deadline - performance.now()) }),
  })
  if (connection instanceof OrbiterConnection) return connection
  // Reached when a lenient call last met 'busy'. The caller gets that rejection itself, not
  // 'unresponsive'.
  if (failure instanceof OrbiterRejectedError) throw failure
  throw startup
    ? new OrbiterHostError('startup-failed', 'Orbiter endpoint did not become ready', { cause: failure })
    : new OrbiterHostError('unresponsive', 'Orbiter endpoint is unavailable', { cause: failure })
}

async function open({ timing }: HostContext, { endpoint, bearerToken: token }: OrbiterAddress) {
  const { connectTimeoutMs: timeoutMs, operationMs: operationTimeoutMs } = timing
  try {
    return await OrbiterConnection.open({ endpoint, token, timeoutMs, operationTimeoutMs })
  } catch (err) {
    throw err instanceof OrbiterPeerGoneError ? new OrbiterClosedBeforeWelcomeError(err) : err
  }
}

function isProcessIdentity(value: unknown): value is ProcessIdentity {
  if (!isRecord(value)) return false
  const { pid, startIdentity } = value
  return Number.isSafeInteger(pid) && Number(pid) > 0 && typeof startIdentity === 'string' && startIdentity !== ''
}

function verifyWelcome(
  { capabilities, agentPid, processIdentity }: WelcomeReport,
  agent: ProcessIdentity | null,
  allowUnknownSpawn: boolean,
): void {
  // Accepts a program that the record doesn't know, provided that its identity is well-formed and
  // both pids agree. If the Orbiter reports a pid but no identity, the strict checks below apply
  // and refuse it.
  if (allowUnknownSpawn && !agent && processIdentity !== undefined) {
    if (!isProcessIdentity(processIdentity)) throw mismatch('Orbiter reported an invalid agent identity')
    if (agentPid !== processIdentity.pid) throw mismatch('Orbiter agent pid and process identity disagree')
    return
  }
  // Has to come before the checks below: without this capability, a missing identity would not
  // show that there is no program.
  if (!capabilities.includes(orbiterCapabilities.processIdentity)) {
    throw mismatch('Orbiter does not provide the required process identity capability')
  }
  if (!agent) {
    if (agentPid === null && processIdentity === undefined) return
    throw mismatch('Orbiter owns an agent absent from the durable incarnation')
  }
  if (!isProcessIdentity(processIdentity)) throw mismatch('Orbiter did not report its durable agent identity')
  const isSame = (process: HostedProcess) => process.pid === agent.pid && process.startIdentity === agent.startIdentity
  // The pid alone isn't enough, since the system reuses pids: a recorded pid 900 with another
  // start identity is another process.
  if (agentPid !== agent.pid || !isSame(processIdentity)) {
    throw mismatch('Authenticated endpoint belongs to a different agent incarnation')
  }
}
