/*
 * Describes a terminal session as a plain record, gathered from the session, its current run and
 * its tracker. Nothing here changes the session, so a record holds for the moment of the call and
 * has to be built again after a change. What blocks the session and which prompt still waits are
 * worked out by helpers, each of which picks one thing out of several by a fixed precedence.
 * Prompts appear only as a short preview, with flags for what a person may do with them.
 */
import { withoutUndefined } from '#common/json/without-undefined.ts'
import { projectObservation } from '#common/session/observed-settings.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { TerminalPromptDelivery } from '#common/session/terminal-prompt.ts'
import { uncertainDelivery, type RetainedPrompt } from './input/retained-prompt.ts'
import type { TerminalSession } from './terminal-session.ts'

const previewLength = 200

export function toTerminalRecord(session: TerminalSession): SessionRecord {
  const { run, processConfirmedGone } = session
  const pendingRequests = [...run.openPrompts.values()].map(({ shown }) => shown)
  const backgroundTasks = session.tracker.backgroundTasks()
  // The process may be unknown while the run exists, so this can be undefined.
  const pid = run.process?.pid
  // Empty lists and false flags become undefined, so that they count as absent. `process` has
  // three cases: null once the process is confirmed gone, undefined while no pid is known, and
  // otherwise the pid. A mode observed in the program goes before one that was applied as an
  // override.
  return withoutUndefined<SessionRecord>({
    id: session.id,
    adapterId: session.adapterId,
    adapterName: session.adapterName,
    strategy: 'terminal',
    accountId: session.accountId,
    taskId: session.taskId,
    repoId: session.repoId,
    worktreeId: session.worktreeId,
    worktreePath: session.worktreePath,
    scope: session.scope,
    label: session.label,
    state: session.state,
    lastStateChangeAt: session.lastStateChangeAt,
    stoppedAt: session.state === 'terminated' ? new Date(session.lastStateChangeAt).toISOString() : undefined,
    createdAt: session.createdAt,
    lastActiveAt: session.lastActiveAt,
    lastSentAt: session.lastSentAt,
    lastReceivedAt: session.lastReceivedAt,
    lastError: session.lastError,
    lastStopReason: session.lastStopReason,
    recoveryPhase: session.awaitingBackgroundAttach ? 'reconnecting' : undefined,
    pendingRequests: pendingRequests.length > 0 ? pendingRequests : undefined,
    blockedOn: blockedOnOf(session),
    backgroundTasks: backgroundTasks.length > 0 ? backgroundTasks : undefined,
    quietLanding: session.quietLanding || undefined,
    activityUnconfirmed: session.activityUnconfirmed || run.hooksSilentLapsed || undefined,
    hookRefusal: session.hookRefusal,
    terminalId: run.terminalId,
    terminalPromptDelivery: describeDelivery(session),
    currentModeId: run.observed.modeId ?? session.appliedOverrides.modeId,
    folderPlacement: run.folderPlacement,
    process: processConfirmedGone ? null : pid === undefined ? undefined : { pid },
    observed: projectObservation(run.observed),
    conversationId: session.platformSessionId,
    promptCache: session.promptCache,
    cliVersion: run.agentVersion,
    archived: false,
    resumeSourceSelectionAvailable: false,
    otherResumeCopyAvailable: false,
  }) as SessionRecord
}

function blockedOnOf({ run }: TerminalSession): SessionRecord['blockedOn'] {
  // A Map keeps the order of insertion, so this is the request that has held its place longest.
  // One sent again under the same id keeps its place; under a new id it moves to the end. An open
  // request goes before a block that the program reported itself.
  const [request] = run.openPrompts.values()
  if (request) return { kind: request.shown.kind, requestId: request.shown.requestId }
  if (!run.programBlockedOn) return undefined
  const { kind: reason, app, msg: message } = run.programBlockedOn
  // The block's own `kind` moves to `reason`, because `kind` here says who blocks.
  return { kind: 'program', ...(reason && { reason }), ...(app && { app }), ...(message && { message }) }
}

function describeDelivery(session: TerminalSession): TerminalPromptDelivery | undefined {
  const { retainedPrompt: retained, heldUnattended } = session
  // A staged prompt goes before held ones, but only until it is submitted or awaits a signal;
  // after that the held ones can show.
  if (retained && !retained.submitted && !retained.awaitingSignal) return describeStagedPrompt(retained, session)
  const [held] = heldUnattended
  if (!held) return undefined
  // One description stands for all held prompts: the preview and sender are those of the first,
  // and `heldCount` includes it. With three held, the first is shown with a count of 3.
  return {
    status: 'waiting_for_user',
    reason: 'input_line_not_empty',
    ...previewOf(held.prompt),
    attachmentNames: held.attachmentNames,
    canSubmit: false,
    canCancel: false,
    ...(held.senderAgentName && { heldSenderName: held.senderAgentName }),
    heldCount: heldUnattended.length,
  }
}

/**
 * Needs only `takesInput` of the session, so a prompt can be described without a whole session at
 * hand. A submission under way blocks both submitting and cancelling.
 */
export function describeStagedPrompt(
  { state, payload, submitting, deliveryId }: RetainedPrompt,
  { takesInput }: { takesInput: boolean },
): TerminalPromptDelivery {
  return {
    ...state,
    ...previewOf(payload.prompt),
    attachmentNames: payload.attachments?.map(({ name }) => name) ?? [],
    canSubmit: takesInput && state.status === 'waiting_for_user' && !submitting,
    canCancel: !submitting,
    deliveryId,
  }
}

/** Stands for a staged prompt that can't be read: whoever cleans up must know that there is one. */
export const unreadablePrompt: TerminalPromptDelivery = {
  ...uncertainDelivery,
  promptPreview: '',
  promptTruncated: false,
  attachmentNames: [],
  canSubmit: false,
  canCancel: false,
}

/**
 * The length counts UTF-16 units, so the cut can split a surrogate pair, as in an emoji at units
 * 200 and 201. `toWellFormed` replaces the lone half by U+FFFD. A prompt of exactly 200 units
 * isn't marked as truncated.
 */
const previewOf = (prompt: string) => ({
  promptPreview: prompt.slice(0, previewLength).toWellFormed(),
  promptTruncated: prompt.length > previewLength,
})
