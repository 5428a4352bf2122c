import { isRecord, type JsonRecord } from '#common/json/read.ts'
import type { BackgroundToolCall } from '#backend/agents/sessions/tracking/background-tool-calls.ts'
import type { BackgroundWorkSnapshot } from '#backend/agents/sessions/tracking/background-work.ts'
import { SubagentLinkRegistry } from '#backend/agents/terminal/transcripts/children/subagent-links.ts'
import { readNativeHookRun } from '#backend/terminals/orbiter-host/native-hook-launch.ts'
import type { InFlightPrompt, QueuedPromptEntry } from '../queue/queued-prompt.ts'
import type { ChatSession } from '../state.ts'
import { newTurn, steeredPrompt } from '../turn/turns.ts'
import { syncShellClaims } from '../work/deferred-work.ts'

/**
 * What a back end needs to go on with a session whose agent never stopped. Questions, the queue, the transcript and the
 * session's name are stored elsewhere; secrets are not stored at all.
 */
const keptFields = [
  'originRunId',
  'acpSessionId',
  'continuedIn',
  'authMethods',
  'agentPromptSupport',
  'agentMcpCapabilities',
  'agentSupportsFork',
  'agentSupportsResume',
  'agentSupportsLoad',
  'agentListsSessions',
  'agentTakesDirectories',
  'agentAdvertisedSteering',
  'agentSupportsSteering',
  'conversationScopeAtSpawn',
  'nativeHookRun',
  'hasResolvedTitle',
  'state',
  'lastStateChangeAt',
  'lastError',
  'lastErrorEmitted',
  'restingOnFailedTurn',
  'lastStopReason',
  'stoppedBy',
  'lastSentAt',
  'lastReceivedAt',
  'quietLanding',
  'cancelEpoch',
  'cancelFinalizedEpoch',
  'orbiterSteeringOperations',
  'steeringUpdateBuffer',
  'lastPromptUsage',
  'promptCache',
  'usage',
  'configOptions',
  'availableModes',
  'currentModeId',
  'currentModelId',
  'modelConfigId',
  'availableCommands',
  'agentDefaultModelId',
  'agentDefaultModeId',
  'agentDefaultConfigValues',
  'legacyModelState',
  'modelPickGeneration',
  'turnModelId',
  'turnStartModelPickGeneration',
  'turnStartModeId',
  'quietHostTurn',
  'mcpRevision',
  'readsMcpToken',
  'artifactsOn',
] as const satisfies (keyof ChatSession)[]

interface RecoverySnapshot extends Partial<Pick<ChatSession, (typeof keptFields)[number]>> {
  kind: 'chat'
  /** False when the agent was still being started. */
  ready: boolean
  turn: StoredTurn | null
  /** Absent in snapshots of earlier versions. */
  unreviewedTurn?: StoredTurn | null
  turnPromptIds: string[]
  toolCallsInFlight: [string, string][]
  backgroundWork: [string, BackgroundToolCall][]
  heldSubagentTasks: [string, string][]
  work: BackgroundWorkSnapshot
  subagentLinks: unknown
  /** Written by earlier versions, which kept allowances nowhere else. */
  allowances?: string[]
}

type StoredTurn = Pick<
  InFlightPrompt,
  'cancelRequested' | 'cancelEpoch' | 'sentAt' | 'producedOutput' | 'failure' | 'rpcId' | 'hasFailed' | 'hasAgentEnded'
> & {
  entry: StoredPrompt
  /** Absent in snapshots of earlier versions. */
  steered?: StoredPrompt[]
}

type StoredPrompt = Omit<QueuedPromptEntry, 'earlyDelivery' | 'sources'>

export function recoverySnapshotOf(session: ChatSession): RecoverySnapshot {
  const { inFlightPrompt, unreviewedTurn } = session
  return {
    ...(Object.fromEntries(keptFields.map((field) => [field, session[field]])) as Partial<RecoverySnapshot>),
    kind: 'chat',
    ready: session.ready,
    turn: inFlightPrompt && storedTurn(inFlightPrompt),
    unreviewedTurn: unreviewedTurn && storedTurn(unreviewedTurn),
    turnPromptIds: [...session.turnPromptIds],
    toolCallsInFlight: [...session.toolCallsInFlight],
    backgroundWork: [...session.backgroundWork],
    heldSubagentTasks: [...session.heldSubagentTasks],
    work: session.tracker.snapshot(),
    subagentLinks: session.subagentLinks.toState(),
  }
}

function storedPrompt({ earlyDelivery: _waiter, sources: _sources, ...prompt }: QueuedPromptEntry): StoredPrompt {
  return prompt
}

function storedTurn({
  entry,
  steered,
  cancelRequested,
  cancelEpoch,
  sentAt,
  producedOutput,
  failure,
  rpcId,
  hasFailed,
  hasAgentEnded,
}: InFlightPrompt): StoredTurn {
  const prompts = { entry: storedPrompt(entry), steered: steered.map((each) => storedPrompt(each.entry)) }
  return { ...prompts, cancelRequested, cancelEpoch, sentAt, producedOutput, failure, rpcId, hasFailed, hasAgentEnded }
}

/** Reads a snapshot. Undefined when the agent was never ready, so that its start goes on from where it stood. */
export function readRecoverySnapshot(state: unknown): RecoverySnapshot | undefined {
  return isRecord(state) && state.kind === 'chat' && state.ready === true
    ? (state as JsonRecord as unknown as RecoverySnapshot)
    : undefined
}

export function restoreSession(session: ChatSession, snapshot: RecoverySnapshot): void {
  const kept = Object.fromEntries(
    keptFields.filter((field) => field in snapshot).map((field) => [field, snapshot[field]]),
  )
  Object.assign(session, kept, { nativeHookRun: readNativeHookRun(snapshot.nativeHookRun) })
  // Snapshots of earlier versions have it of agents that were ready and had heard nothing since.
  if (session.state === 'spawning') session.state = 'idle'
  session.inFlightPrompt = snapshot.turn && restoredTurn(snapshot.turn)
  session.unreviewedTurn = snapshot.unreviewedTurn ? restoredTurn(snapshot.unreviewedTurn) : null
  session.turnPromptIds = new Set(snapshot.turnPromptIds)
  for (const [toolCallId, title] of snapshot.toolCallsInFlight) session.toolCallsInFlight.set(toolCallId, title)
  for (const [toolCallId, work] of snapshot.backgroundWork) session.backgroundWork.set(toolCallId, work)
  for (const [taskId, toolCallId] of snapshot.heldSubagentTasks) session.heldSubagentTasks.set(taskId, toolCallId)
  session.subagentLinks = SubagentLinkRegistry.restore(snapshot.subagentLinks, session.logger, {
    standardSubagents: true,
  })
  for (const allowance of snapshot.allowances ?? []) session.allowances.set(allowance, 'allow_once')
  restoreBackgroundTasks(session, snapshot.work)
}

export function restoredTurn(turn: StoredTurn): InFlightPrompt {
  const steered = (turn.steered ?? []).map(steeredPrompt)
  return Object.assign(newTurn(turn.entry, turn.sentAt), turn, { steered, isRecovered: true } as const)
}

/**
 * Restores background work. Shells that only the session knows of are left out of the host's list: they would stay in
 * it until the host sends a new one.
 */
function restoreBackgroundTasks(session: ChatSession, work: BackgroundWorkSnapshot): void {
  const { backgroundWork, tracker } = session
  const unlisted = [...backgroundWork.values()].filter(({ hostObserved }) => !hostObserved)
  const ownIds = new Set(unlisted.map(({ backgroundTaskId }) => backgroundTaskId))
  tracker.restore({ ...work, backgroundTasks: work.backgroundTasks.filter(({ taskId }) => !ownIds.has(taskId)) })
  syncShellClaims(
    session,
    Object.fromEntries(work.backgroundTasks.map(({ taskId, description }) => [taskId, description])),
  )
}
