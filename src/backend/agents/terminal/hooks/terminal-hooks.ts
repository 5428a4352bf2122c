import type { PermissionSuggestion } from '#common/agents/permission-suggestions.ts'
import type { JsonRecord } from '#common/json/read.ts'
import type { ObservedSettings } from '#common/session/observed-settings.ts'
import type { AgentAdapter, Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { TerminalHookSignal } from '#backend/agents/adapters/hooks/hook-event.ts'
import type { PreparedNativeHookRun } from '#backend/agents/adapters/members/hooks.ts'
import type { ProgramLaunch } from '#backend/agents/adapters/members/terminal.ts'
import type { ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import type { NativeHookRunPort } from '#backend/terminals/orbiter-host/native-hook-launch.ts'

/** The hook server, as the service of agents in terminals uses it. */
export interface TerminalHooks {
  /** Whether the agent can report through hooks at all. @uncalled */
  hasAdapter(adapterId: string): boolean
  /**
   * Prepares what a launch must carry so that its hooks arrive. From here on, the launch's status line is accepted.
   * Never fails.
   */
  prepareTerminalHooks(launch: TerminalHookRequest): Promise<TerminalHookLaunch>
  /**
   * Takes up a run that outlived a back end, once its session is registered: accepts its status line again, and routes
   * as `seeded` what its hooks could not deliver meanwhile.
   */
  rejoinTerminalRun(sessionId: string, originRunId: string): void
  revokeStatusLineCredential(sessionId: string): void
  reportHooksSilent(sessionId: string, adapterId: string): Promise<void>

  /** False when no hook waits under this id. May be called while the request's event is being routed. */
  answerHeldRequest(sessionId: string, requestId: string, answer: HeldAnswer): boolean
  /** Lets the request's hook go without a decision. */
  retireTerminalPending(sessionId: string, requestId: string): void
  /**
   * Lets go the hooks that keep a dialog from showing, because the person has typed in the terminal. Answers the ids of
   * their requests.
   */
  releaseHiddenDialogs(sessionId: string): string[]

  inboxWakeArmed(sessionId: string): boolean
  releaseInboxWake(sessionId: string, unread: { count: number }): Promise<InboxWakeRelease>
  endInboxWake(sessionId: string): void
  /** Whether an extension inside the program takes prompts now. */
  takesInboxPrompts(sessionId: string): boolean
  sendInboxPrompt(sessionId: string, prompt: InboxPrompt): Promise<'entered' | 'dropped' | 'unknown' | 'not-sent'>

  hasExternalSession(adapterId: string, conversationId: string): boolean
  foldContinuedConversation(
    adapterId: string,
    conversationId: string,
    owner: { orvaneSessionId: string; taskId?: string | null },
  ): { waiting: false; openPrompts: [] } | undefined
  readonly ownedNativeHooks: OwnedNativeHooks
}

export interface TerminalHookRequest {
  adapter: AgentAdapter
  sessionId: string
  /** The id of the process that is started. Its events carry it as `origin.clientRunId`. */
  originRunId: string
  program: ProgramLaunch
}

export interface TerminalHookLaunch {
  /** False when no hooks will come, so that the session follows its output. */
  hooked: boolean
  /** Why an agent that has hooks goes without them, as a sentence for the person. */
  refusal?: string
  args: string[]
  /** Variables to lay over the launch's environment. */
  env: Environment
  /* For `terminalSettingsArgs` */
  settings: JsonRecord
  statusLineCommand?: string
  inboxWaitCommand?: string
}

export type HeldAnswer =
  | { kind: 'permission'; allow: boolean; updatedPermissions?: PermissionSuggestion[]; message?: string }
  /** The answer to a plan; without `optionId` it is rejected. */
  | { kind: 'plan'; optionId?: string; message?: string }
  /** The answer to questions, by the text of each. Without `answers`, the person declined. */
  | { kind: 'question'; answers?: Record<string, string> }

export type InboxWakeRelease = { released: true; waiter: string; via: 'hook' } | { released: false; reason: string }

export interface InboxPrompt {
  id: string
  text: string
  asUser: boolean
  hostSessionId?: string
}

/** Gets what arrives at the hook server. */
export interface TerminalHookReceiver {
  /**
   * Passes an event to its terminal session; undefined when it belongs to none. A `holdable` request is held when the
   * route is `bound`.
   */
  routeHookEvent(event: TerminalHookSignal, adapterId: string, options: HookEventOptions): HookRoute | undefined
  recordObservation(sessionId: string, observation: ObservedSettings, options: { statusLine: true }): unknown
  /**
   * The program has ended the hook itself: the request was answered in the program's own dialog, or the hook gave up
   * waiting.
   */
  heldRequestEnded(sessionId: string, requestId: string): void
  noteNativeHookActivity(report: NativeHookActivity): void
}

export interface HookEventOptions {
  /** The event happened earlier, and is replayed. */
  seeded: boolean
  alive: boolean
  /** The event's hook waits for `answerHeldRequest`. */
  holdable: boolean
  /** The event came unsealed, although the agent seals its events. */
  unprovenNative?: true
}

/** Where an event went. `child`: it comes from a program that the session's agent started. */
export type HookRoute = { kind: 'handled' } | { kind: 'bound' | 'child'; sessionId: string }

export interface NativeHookOwner {
  runId: string
  sessionId: string
  adapterId: string
  accountId: string | null
  conversationScope?: string
}

export type NativeHookActivity = NativeHookOwner & { hostPid: number; unconfirmed: boolean }
export type LiveReceiptRun = NativeHookOwner & { handle: string; hostPid: number }

export interface NativeHookRunInput extends NativeHookOwner {
  originalLaunchProof: string
  /** `suppress`: the run's events only show that the program is Orvane's own, and move nothing. */
  mode?: 'apply' | 'suppress'
  ephemeral?: boolean
}

export interface RootOptions {
  deferActivation?: boolean
  rootIdentity?: ProcessIdentity
  orbiterIncarnation?: string
}

export type OriginalRun = Omit<NativeHookRunInput, 'runId' | 'ephemeral'> &
  RootOptions & { epoch: string; rootIdentity: ProcessIdentity }

/** The launches whose programs send sealed events. */
export interface OwnedNativeHooks extends NativeHookRunPort {
  prepareRun(input: NativeHookRunInput): PreparedNativeHookRun
  observeRoot(runId: string, pid: number, options?: RootOptions): Promise<void>
  restoreOriginalRun(runId: string, original: OriginalRun): Promise<void>
  liveReceiptRun(event: object): LiveReceiptRun | undefined
  /** Notes that the event begins or ends a turn of the session. Events that were lost before it no longer matter. */
  admitBoundary(event: TerminalHookSignal, sessionId: string, isCurrent: () => boolean): boolean
}
