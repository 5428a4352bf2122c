import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import type { PlanDecision } from '#backend/agents/adapters/members/chat.ts'
import { DirectTransport } from '#backend/agents/sessions/acp/direct-transport.ts'
import type { NativeHookRunChange, NativeHookRunEvent } from '#backend/agents/sessions/tracking/native-hook-runs.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { QuotaHold } from '#common/session/pending-prompts.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { LaunchOverrides } from '#common/session/start-request.ts'
import { isOver, type SessionState } from '#common/session/state.ts'
import type { PromptDroppedUpdate, SessionUpdate } from '#common/session/updates.ts'
import { callAuthenticate, requireAgent } from './agent/agent-calls.ts'
import { getCapabilitiesSnapshot, type CapabilitiesSnapshot } from './agent/capabilities-snapshot.ts'
import type { TerminateOptions } from './agent/close-session.ts'
import { agentProcessStartedAt, hasAgentProcess, probeAgent } from './agent/liveness.ts'
import { initializeSession } from './agent/start-up.ts'
import { terminate } from './agent/termination.ts'
import { tryFetchTitle } from './agent/titles.ts'
import { reapplyMcp } from './options/mcp-reapply.ts'
import { applyConfigOption, notePicks, sendMode, takesPicks } from './options/picks.ts'
import { parkMcpForDrain, resumeMcpAfterDrain, type McpParking } from './orbiter/mcp-forwarder.ts'
import { detachOrbiter, stopOrbiter, type StopOrbiterOptions } from './orbiter/orbiter-hosting.ts'
import { transportHostOf } from './orbiter/transport-host.ts'
import { resolveElicitation, type ElicitationDecision } from './questions/elicitations.ts'
import { resolvePermission } from './questions/permissions.ts'
import { resolvePlanReview } from './questions/plan-reviews.ts'
import { inboxWakeAfterFailure, inboxWakeState } from './queue/inbox-readiness.ts'
import { createInjectedBlocks } from './queue/injected-sources.ts'
import { enqueuePrompt, resendHeldPrompts, type SendPromptOptions, type SentPrompt } from './queue/prompt-dispatch.ts'
import { extractQueuedPrompts, parkedPrompts, retireHeldPrompts, takeBackPrompt } from './queue/prompt-queue.ts'
import type { TransferredPrompt } from './queue/queued-prompt.ts'
import { restoreQueue } from './queue/restored-queue.ts'
import { maybeHandOverParkedQueue } from './queue/steering.ts'
import type { ChatLaunchOptions } from './session-launch.ts'
import { toRecord } from './session-record.ts'
import { setState, type StateChangeOptions } from './state-changes.ts'
import { ChatSession, type ChatSessionOptions } from './state.ts'
import { emitUpdate, publishState } from './stream.ts'
import { readPlanUsage, type PlanUsageReading } from './turn/plan-usage.ts'
import { cancelTurn, interruptAndSend, type InterruptOptions } from './turn/turn-cancel.ts'
import {
  applyQuotaHold,
  cancelLimitContinuation,
  queueLimitContinuation,
  releaseQuotaHold,
  type HoldRelease,
  type LimitResumption,
} from './turn/usage-limits.ts'
import type { OutputChecker } from './watchdog/output-liveness.ts'
import { within } from './within.ts'
import { hasScheduledWork, keepAwakeForIdleCompaction } from './work/keep-awake.ts'
import { probeableOutputPaths, reconcileDeferredWork } from './work/reconcile.ts'
import { runSubagentStop } from './work/subagent-relay.ts'
import { endSubagentRun, noteSubagentHook } from './work/subagent-runs.ts'

/**
 * The live object of one chat session. The session manager makes it, keeps it and is told what becomes of it. This is
 * all that others may ask of a session; each answer lies in the file of its subject.
 */
export class AcpAgentSession extends ChatSession {
  constructor(options: ChatSessionOptions) {
    super(options)
    this.transport = new DirectTransport(transportHostOf(this))
    this.injectedBlocks = createInjectedBlocks(this)
    restoreQueue(this, options.restored?.queuedPrompts)
  }

  /* Start and end */

  initialize(adapter: AgentAdapter, options?: ChatLaunchOptions): Promise<void> {
    return initializeSession(this, adapter, options)
  }

  terminate(options?: TerminateOptions): Promise<void> {
    return terminate(this, options)
  }

  detachOrbiter(): Promise<void> {
    return detachOrbiter(this)
  }

  stopOrbiter(options?: StopOrbiterOptions): Promise<void> {
    return stopOrbiter(this, options)
  }

  callAuthenticate(methodId: string, meta?: Record<string, unknown>): Promise<void> {
    return callAuthenticate(this, methodId, meta)
  }

  parkMcpForDrain(): Promise<McpParking | undefined> {
    return parkMcpForDrain(this)
  }

  resumeMcpAfterDrain(): Promise<void> {
    return resumeMcpAfterDrain(this)
  }

  /** Sends any request that is the agent's own. */
  async extMethod(method: string, params: Record<string, unknown>): Promise<unknown> {
    return requireAgent(this).connection.request(method, params)
  }

  /* Prompts */

  sendPrompt(text: string, options?: SendPromptOptions): SentPrompt {
    return enqueuePrompt(this, text, options)
  }

  interruptAndSend(text: string, attachments?: PromptAttachment[], options?: InterruptOptions): Promise<void> {
    return interruptAndSend(this, text, attachments, options)
  }

  cancel(options?: { by?: string }): Promise<void> {
    return cancelTurn(this, options)
  }

  handOverParkedQueue(): void {
    maybeHandOverParkedQueue(this)
  }

  hasParkedPrompts(): boolean {
    return parkedPrompts(this).length > 0
  }

  extractQueuedPrompts(): TransferredPrompt[] {
    return extractQueuedPrompts(this)
  }

  /** Takes a prompt back. False when it is no longer in the queue. */
  dropPrompt(promptId: string, reason: string): boolean {
    return takeBackPrompt(this, promptId, reason)
  }

  resendHeldPrompts(restoreId: string): void {
    resendHeldPrompts(this, restoreId)
  }

  retireHeldPrompts(
    restoreId: string,
    promptIds: string[],
    store: (rows: { update: PromptDroppedUpdate; at: string }[]) => void,
  ): void {
    retireHeldPrompts(this, restoreId, promptIds, store)
  }

  /* Usage limits and the inbox */

  applyQuotaHold(hold: QuotaHold): void {
    applyQuotaHold(this, hold)
  }

  releaseQuotaHold(release?: HoldRelease): void {
    releaseQuotaHold(this, release)
  }

  queueLimitContinuation(): LimitResumption {
    return queueLimitContinuation(this)
  }

  cancelLimitContinuation(): boolean {
    return cancelLimitContinuation(this)
  }

  readPlanUsage(): Promise<PlanUsageReading> {
    return readPlanUsage(this)
  }

  inboxWakeState(): ReturnType<typeof inboxWakeState> {
    return inboxWakeState(this)
  }

  inboxWakeAfterFailure(): ReturnType<typeof inboxWakeAfterFailure> {
    return inboxWakeAfterFailure(this)
  }

  /* Questions of the agent */

  /** @uncalled */
  hasPendingPermission(): boolean {
    return this.permissions.size > 0
  }

  /** Answers a request for permission. False when it is no longer open, or never offered the option. */
  resolvePermission(requestId: string, optionId: string, options?: { forSession?: boolean }): boolean {
    return resolvePermission(this, requestId, optionId, options)
  }

  resolveElicitation(requestId: string, decision: ElicitationDecision): boolean {
    return resolveElicitation(this, requestId, decision)
  }

  resolvePlanReview(requestId: string, decision: PlanDecision): boolean {
    return resolvePlanReview(this, requestId, decision)
  }

  /* Modes, options and MCP servers */

  setMode(modeId: string): Promise<void> {
    return sendMode(this, modeId)
  }

  setConfigOption(optionId: string, value: string | boolean): Promise<void> {
    return applyConfigOption(this, optionId, value)
  }

  takesPicks(): boolean {
    return takesPicks(this)
  }

  notePicks(picks: LaunchOverrides): void {
    notePicks(this, picks)
  }

  setMcpSwitches(switches: Readonly<Record<string, boolean>>): void {
    this.mcpSwitches = switches
  }

  reapplyMcp(fallback: () => void): boolean {
    return reapplyMcp(this, fallback)
  }

  /* What others see of it */

  toRecord(): SessionRecord {
    return toRecord(this)
  }

  getCapabilitiesSnapshot(): CapabilitiesSnapshot {
    return getCapabilitiesSnapshot(this)
  }

  /** Waits until the agent has told its commands. False when this takes longer than `ms`. */
  async waitForAvailableCommandsUpdate(ms: number): Promise<boolean> {
    await within(ms, 'available commands', this.commandsReported.passed).catch(() => {})
    return this.commandsReported.isOpen
  }

  getAcpSessionId(): string | undefined {
    return this.acpSessionId
  }

  hasAgentProcess(): boolean {
    return hasAgentProcess(this)
  }

  agentProcessStartedAt(): number | undefined {
    return agentProcessStartedAt(this)
  }

  getLiveness(): { state: SessionState } {
    return { state: this.state }
  }

  async probe(): Promise<'alive' | 'dead' | 'unknown'> {
    return probeAgent(this)
  }

  hasWorkspaceMcp(): boolean {
    return this.mcpServer !== null
  }

  markRead(): void {
    // What was read is no news any more, unless helpers of the agent are still to bring some.
    if (this.state === 'unread') this.#rest('idle', { quietLanding: !this.tracker.unreadHeld })
  }

  markUnread(): void {
    if (this.state === 'idle') this.#rest('unread')
  }

  /**
   * Brings the session to rest, and stores that at once: what somebody has seen must not be unread again when the back
   * end is killed next.
   */
  #rest(state: 'idle' | 'unread', options?: StateChangeOptions): void {
    setState(this, state, options)
    this.transport.persistRecovery()
  }

  /** Marks a turn that waits for background agents as unread, because nobody will see them end. */
  flagHeldTurnForShutdown(): void {
    if (this.tracker.endUnreadHold()) this.markUnread()
  }

  tryFetchTitle(): Promise<boolean> {
    return tryFetchTitle(this)
  }

  /** Adds an entry of the manager's own to the stream. */
  recordUpdate(update: SessionUpdate, at?: number): void {
    emitUpdate(this, update, at)
  }

  markPublishedArtifact(url: string): void {
    this.publishedArtifacts.add(url)
    publishState(this)
  }

  unmarkPublishedArtifact(url: string): void {
    if (this.publishedArtifacts.delete(url)) publishState(this)
  }

  /* Work beside the turn */

  hasBackgroundWork(): boolean {
    return this.backgroundWork.size > 0
  }

  probeableOutputPaths(): string[] {
    return probeableOutputPaths(this)
  }

  reconcileDeferredWork(checker: OutputChecker, now = Date.now(), awakeSince = 0): Promise<void> {
    return reconcileDeferredWork(this, checker, { now, awakeSince })
  }

  noteSubagentHook(child: { adapterId: string; adapterName: string }, event: NativeHookRunEvent): NativeHookRunChange {
    return noteSubagentHook(this, child, event)
  }

  /** Whether the session takes hook events of agent programs that its agent started. */
  followsSubagents(): boolean {
    return this.ready && !this.ephemeralProbe && !isOver(this.state)
  }

  endSubagentRun(adapterId: string, conversationId: string): void {
    endSubagentRun(this, adapterId, conversationId)
  }

  runSubagentStop(toolCallId: string, sendStopMessage: () => void): ReturnType<typeof runSubagentStop> {
    return runSubagentStop(this, toolCallId, sendStopMessage)
  }

  keepAwakeForIdleCompaction(now: number): Promise<boolean> {
    return keepAwakeForIdleCompaction(this, now)
  }

  hasScheduledWork(): Promise<boolean> {
    return hasScheduledWork(this)
  }

  /* The stored log */

  get epoch(): string {
    return this.updates.currentEpoch()
  }

  /** Whether the stream goes on in the numbering of the stored log. */
  get isDurableEpoch(): boolean {
    return this.updates.isDurable()
  }

  get canPersistHistory(): boolean {
    return this.historyPersistenceReady && !this.ephemeralProbe
  }

  disableHistoryPersistence(): void {
    this.historyPersistenceReady = false
  }

  breakDurableEpoch(): boolean {
    return this.updates.breakDurableEpoch()
  }
}
