import type { JsonRecord } from '#common/json/read.ts'
import type { ToolCallContent } from '#common/session/acp.ts'
import type { ObservedSettings } from '#common/session/observed-settings.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Environment } from '../agent-adapter.ts'
import type { NativeHookEvent, TerminalHookSignal } from '../hooks/hook-event.ts'
import type { ProgramLaunch } from './terminal.ts'

export interface AgentHooks {
  /**
   * Adds Orvane's relay to one launch in a terminal, and changes nobody's configuration. When it fails, the session
   * follows the program's output.
   */
  nativeHooks?: (launch: RelayLaunch) => RelayAdditions | Promise<RelayAdditions>
  /** Reads a hook event; null when it doesn't matter. Without this member, `convertHookEvent` does. */
  parseNativeHookPayload?: (event: NativeHookEvent) => TerminalHookSignal | null | undefined
  /** Recognises a program that is made to send sealed events itself. Undefined for a launch that can't send any. */
  resolveProcessIdentity?: (launch: ProgramLaunch) => HookProcessIdentity | undefined
  /** Without it, the program gets no status-line command. */
  readStatusLine?: (value: unknown) => ObservedSettings | null
  /** The program sends no hook event before its first prompt. */
  firstHookWithFirstPrompt?: boolean
  /** False when one process serves several sessions, so that a hook's process says nothing. */
  pidPerSession?: boolean
  /** False when the hooks never tell that the program waits. */
  reportsWaiting?: boolean
  /** Without it, no hook waits for an answer. */
  heldResponses?: HeldResponses
  /** The program's name for the `qm` tool, when that tool can install hooks for it. */
  qmClientId?: string
  /** The `qm` tool puts the program's hooks into its data folder, which `envVar` names. */
  dataFolderHooks?: { envVar: string; terminalsUseItInDefaultProfile?: boolean; hooked: (folder: string) => boolean }
}

export interface HeldResponses {
  planProposal?: { approveModes: readonly PlanApproveMode[] }
  previewToolCall?: (call: {
    toolName: string
    toolInput: unknown
    cwd: string
  }) => { title: string; kind: string; locations?: unknown[]; content?: ToolCallContent[] } | undefined
  settledInTranscript?: boolean
  programStatusEndsDialog?: boolean
  /** The program shows no dialog while its hook is held, so a key typed in its terminal lets the hook go. */
  hidesDialog?: boolean
}

export interface PlanApproveMode {
  optionId: string
  modeId: string
  onlyAfterMode?: string
}

export interface RelayLaunch {
  relay: HookRelay
  /** The program as it would be started without the additions. Its arguments are only those that start it. */
  program: ProgramLaunch
  logger: ScopedLogger
}

/**
 * What an adapter builds hooks from. It is the same for every launch of an agent: the environment tells which session
 * it is.
 */
export interface HookRelay {
  /** A shell command that reports its standard input as this event, and prints the answer when there is one. */
  command(event: string): string
  /** The time limit to give a hook that may be held. */
  heldTimeoutSeconds: number
  /**
   * A `file:` address for extensions that run inside the program. The module exports:
   * - `reportHookEvent({ providerId, event, sessionId, cwd, hookInput, prompt?, toolName? }, { waits? })`: sends events
   *   in order, never fails, and with `waits` resolves to the answer of a held request;
   * - `takePrompts(async ({ text, asUser }) => entered)`: takes Orvane's prompts, so that they need not be typed.
   */
  moduleUrl: string
  /** Writes a file that outlives the back end into a folder of this agent's own, and answers its path. */
  stageFile(relativePath: string, content: string): string
}

export interface RelayAdditions {
  args?: string[]
  env?: Environment
  /** Settings that go to `terminalSettingsArgs`. */
  settings?: JsonRecord
}

export interface HookProcessIdentity {
  originalLaunchProof: string
  [member: string]: unknown
}

/** What a program needs to send sealed events. The token is for that program alone. */
export interface PreparedNativeHookRun {
  url: string
  token: string
  runId: string
  epoch: string
  endpointFile: string
  /** The `file:` address of a module that exports `sendSealedEvent(run, { event, hookInput })`, which never fails. */
  relayModuleUrl: string
}
