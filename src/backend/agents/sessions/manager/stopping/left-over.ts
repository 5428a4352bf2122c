import { sleep } from '#backend/foundation/processes/sleep.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { OrbiterHostError } from '#backend/terminals/orbiter-host/errors.ts'
import { isStopped } from '#backend/terminals/orbiter-host/recovery-marks.ts'
import type { ManagerContext } from '../manager-context.ts'
import type { StopContext } from '../registry/live-sessions.ts'
import { confirmEnd, endUnconfirmedStop, hasUnconfirmedStop, recordProcessStillRunning } from './unconfirmed-stops.ts'

const pollMs = 50

/** Ends what still runs of a session and no live object holds. False when there is nothing. */
export async function endLeftOver(
  context: ManagerContext,
  id: string,
  { forceRequested }: Pick<StopContext, 'forceRequested'>,
  hostAgentConfirmedByUser?: boolean,
): Promise<boolean> {
  const { db, live, orbiters } = context
  const row = db.getSessionMetadata(id)
  if (!row) return false
  if (hasUnconfirmedStop(row)) {
    await endUnconfirmedStop(context, row, { force: forceRequested(), hostAgentConfirmedByUser })
    return true
  }
  const record = orbiters?.getExisting(id)
  if (!orbiters || !record || isStopped(record) || live.acp.get(id)?.isOrbiterManaged) return false
  try {
    await orbiters.stopExisting(id)
  } catch (err) {
    throw await explainBusyOrbiter(context, row, err)
  }
  if (!live.has(id)) confirmEnd(context, row)
  return true
}

/** False once the session's Orbiter is proven gone with its agent. Fails when it may have left the agent behind. */
export async function hasRunningOrbiter(context: ManagerContext, id: string): Promise<boolean> {
  const { db, orbiters } = context
  try {
    return (await orbiters?.retireIfDead(id)) === 'running'
  } catch (err) {
    if (await hasAgentFollowed(context, id)) return (await orbiters?.retireIfDead(id)) === 'running'
    const row = db.getSessionMetadata(id)
    throw row ? await explainBusyOrbiter(context, row, err) : err
  }
}

/** Without its Orbiter an agent has nobody to talk to, and most end by themselves as soon as they notice. */
async function hasAgentFollowed({ limits, orbiters }: ManagerContext, id: string): Promise<boolean> {
  const record = orbiters?.getExisting(id)
  if (!orbiters || !record?.agent || (await orbiters.orbiterLiveness(record)) !== 'dead') return false
  for (let waitedMs = 0; waitedMs < limits.agentFollowMs; waitedMs += pollMs) {
    if ((await orbiters.identityLiveness(record.agent)) === 'dead') return true
    await sleep(pollMs)
  }
  return false
}

/** An Orbiter that is gone may have left its agent behind: tells that in place of the host's own failure. */
export async function explainBusyOrbiter(
  context: ManagerContext,
  row: SessionMetadata,
  error: unknown,
): Promise<unknown> {
  const record = context.orbiters?.getExisting(row.id)
  if (!record || !(error instanceof OrbiterHostError)) return error
  const isHostAgent = error.unproven === 'host-agent'
  if (error.code !== 'busy' && !isHostAgent) return error
  // As long as the Orbiter lives, its agent isn't lost, and can be taken up again.
  if ((await context.orbiters!.orbiterLiveness(record)) !== 'dead') return error
  return isHostAgent
    ? recordProcessStillRunning(context, row, undefined, { hostBridged: true })
    : recordProcessStillRunning(context, row, record.agent, { showPid: record.hostBridge === undefined })
}
