/*
 * Builds the plain snapshot of a chat session that others get to see, without changing the
 * session. Values are read from the live object and its trackers first, then merged in layers: the
 * fields that are always there, then the optional ones that have a value, then lists and flags
 * that are left out when empty or false. The process comes last, and there an absent key and null
 * mean different things.
 */
import { withOverrides } from '#common/agents/selection/resolve-config-options.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { isBusy } from '#common/session/state.ts'
import { hasAgentProcess } from './agent/liveness.ts'
import type { ChatSession } from './state.ts'
import { findLimitContinuation } from './turn/usage-limits.ts'

export function toRecord(session: ChatSession): SessionRecord {
  const { lastSentAt, lastReceivedAt, customLabel, taskId, state, retrying, orbiterStatus } = session
  const { listed, more } = session.pendingAttention.exposed()
  const backgroundTasks = session.tracker.backgroundTasks()
  // Zero stands for "neither time is known". With 5000 sent and nothing received this gives 5000;
  // with neither it gives 0, which the record below turns into undefined so that the stored
  // `lastActiveAt` is used instead of 1970.
  const lastActive = Math.max(lastSentAt ?? 0, lastReceivedAt ?? 0)
  const planSourceId = session.planProposals.sourceId
  const pid = pidOf(session)
  const continuesAfter = findLimitContinuation(session)?.quotaHold
  // Before the session is ready, its own fields may not yet show what the launch asked for, so the
  // wanted overrides are laid over them.
  const { currentModeId, configOptions } = session.ready ? session : wantedOptions(session)
  // Only undefined drops a key from this group; null, false or an empty string would stay in the
  // record.
  const optional = {
    taskId,
    scope: session.descriptor.scope,
    lastError: session.lastError && { code: 'program_error', ...session.lastError },
    lastStopReason: session.lastStopReason,
    lastStoppedBy: session.stoppedBy,
    orbiterStatus,
    retrying: isBusy(state) || state === 'spawning' ? retrying : undefined,
    conversationId: session.conversationId,
    promptCache: Object.keys(session.promptCache).length > 0 ? session.promptCache : undefined,
    usage: session.usage,
    cliVersion: session.cliVersion,
    currentModeId,
    planSourceId: planSourceId ?? undefined,
    recoveryPhase: session.recoveryPhase,
    lastSentAt: isoOf(lastSentAt),
    lastReceivedAt: isoOf(lastReceivedAt),
  }
  // `process` has three outcomes: `{ pid }` when the pid is known, no key when there is a process
  // but no pid yet, and null when there is no process.
  return {
    id: session.id,
    adapterId: session.adapterId,
    adapterName: session.adapterName,
    strategy: 'acp',
    accountId: session.accountId,
    repoId: session.repoId,
    worktreeId: session.worktreeId,
    worktreePath: session.worktreePath,
    label: customLabel ?? session.label,
    state,
    lastStateChangeAt: session.lastStateChangeAt,
    createdAt: session.createdAt,
    lastActiveAt: isoOf(lastActive || undefined) ?? session.lastActiveAt,
    archived: false,
    resumeSourceSelectionAvailable: false,
    otherResumeCopyAvailable: false,
    ...Object.fromEntries(Object.entries(optional).filter(([, value]) => value !== undefined)),
    ...(configOptions.length > 0 && { configOptions }),
    ...(session.availableModes.length > 0 && { availableModes: session.availableModes }),
    ...(listed.length > 0 && { pendingRequests: listed }),
    ...(more > 0 && { morePendingRequests: more }),
    ...(backgroundTasks.length > 0 && { backgroundTasks }),
    ...(continuesAfter && { limitWaiting: { releaseAt: continuesAfter.releaseAt } }),
    ...(session.quietLanding && { quietLanding: true }),
    ...(hasAgentProcess(session) ? pid !== undefined && { process: { pid } } : { process: null }),
  }
}

/**
 * The options to show. What a start asks for counts more than the agent's own defaults, also when the start has failed.
 */
const wantedOptions = ({ configOptions, currentModeId, wantedOverrides }: ChatSession) => ({
  currentModeId: wantedOverrides.modeId ?? currentModeId,
  configOptions: withOverrides(configOptions, wantedOverrides),
})

function pidOf({ agentProcess, orbiterBinding }: ChatSession): number | undefined {
  // A child process comes before an Orbiter's agent, and the stored record before the connection's
  // welcome. The last step turns null into undefined, the only value that the caller checks for.
  return (
    agentProcess?.pid ?? orbiterBinding?.record.agent?.pid ?? orbiterBinding?.connection.welcome.agentPid ?? undefined
  )
}

const isoOf = (at: number | undefined) => (at === undefined ? undefined : new Date(at).toISOString())
