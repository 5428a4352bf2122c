import type { AvailableCommand } from '#common/session/acp.ts'
import type { SessionStrategy } from '#common/session/state.ts'
import type {
  ComposerDraft,
  HeldPrompts,
  NewSubmissionAttempt,
  OpenedArtifact,
  ReconnectResult,
  RewindRequest,
  ShownSubmissionAttempt,
} from '#common/session/session-requests.ts'
import type { SnippetRun } from '#common/session/snippet-run.ts'

/** Steering a session that exists. */
export interface SessionSignatures {
  'agent.renameSession': (sessionId: string, name: string) => void
  'agent.markSessionRead': (sessionId: string) => void
  'agent.markSessionUnread': (sessionId: string) => void
  'agent.getSessionCommands': (sessionId: string) => { commands: readonly AvailableCommand[] }
  /** Runs a command, unless the same one still runs there. */
  'agent.runSessionSnippet': (sessionId: string, command: string) => SnippetRun
  'agent.stopSessionSnippet': (runId: string) => void
  /** The runs, oldest first. */
  'agent.listSessionSnippetRuns': (sessionId: string) => SnippetRun[]
  'agent.probeSession': (sessionId: string) => 'alive' | 'dead' | 'unknown'
  'agent.stopSession': (sessionId: string, options?: { force?: boolean; confirmHostAgentEnded?: boolean }) => void
  'agent.reconnectSession': (sessionId: string) => ReconnectResult
  /** With `unlessAtWork`, an agent at work is left alone, and so are words that wait in its terminal. */
  'agent.restartSession': (sessionId: string, options?: { reloadEnv?: boolean; unlessAtWork?: boolean }) => void
  'agent.resumeAnyway': (sessionId: string) => ReconnectResult
  'agent.terminate': (sessionId: string) => void
  'agent.closeSession': (sessionId: string) => void
  'agent.restoreSession': (sessionId: string) => void
  'agent.deleteSession': (sessionId: string) => void
  /** A location that can't be read is ignored. */
  'agent.setPanelLocation': (sessionId: string, location: unknown) => void
  'agent.continueConversation': (input: unknown) => unknown
  'agent.openArtifactPreview': (sessionId: string, toolCallId: string) => OpenedArtifact

  'agent.setSessionMode': (sessionId: string, modeId: string) => void
  'agent.setSessionConfigOption': (sessionId: string, configId: string, value: string | boolean) => void
  /** With null, the session follows the agent's own configuration again. */
  'agent.setSessionMcpServer': (sessionId: string, name: string, enabled: boolean | null) => void
  'agent.switchSessionStrategy': (
    sessionId: string,
    strategy: SessionStrategy,
    options?: { stopLiveWork?: boolean; start?: boolean },
  ) => { sessionId: string }

  'agent.cancel': (sessionId: string) => void
  'agent.stopTurnRetry': (sessionId: string) => void
  'agent.continueSessionAfterReset': (sessionId: string) => { queued: boolean }
  'agent.cancelContinueAfterReset': (sessionId: string) => { cancelled: boolean }
  'agent.removeQueuedPrompt': (sessionId: string, promptId: string) => void
  'agent.clearQueuedPrompts': (sessionId: string) => void
  /** Null when no prompt is held back. */
  'agent.restoreHeldPrompts': (sessionId: string) => HeldPrompts | null
  'agent.confirmHeldPromptRestore': (
    sessionId: string,
    restoreId: string,
    promptIds: string[],
    draft: ComposerDraft,
  ) => ComposerDraft | null
  'agent.rewindSession': (sessionId: string, request: RewindRequest) => void
  'agent.pasteReference': (sessionId: string, text: string) => boolean
  'agent.sendToSubagent': (
    sessionId: string,
    toolCallId: string,
    name: string,
    prompt: string,
    promptId?: string,
  ) => void
  /** Answers the outcome in one word, such as `nothing-unread`. */
  'agent.readInboxNow': (sessionId: string) => string
  'agent.resumeInboxWakes': (sessionId: string) => void
  'agent.revokeApprovalGrant': (grantId: string) => boolean

  'agent.submitStagedTerminalPrompt': (sessionId: string, deliveryId: string) => boolean
  'agent.getTerminalSubmissionRecovery': (sessionId: string) => ShownSubmissionAttempt[]
  'agent.saveTerminalSubmissionRecovery': (
    sessionId: string,
    attempt: NewSubmissionAttempt,
    replacesAttemptId?: string,
  ) => void
  'agent.clearTerminalSubmissionRecovery': (sessionId: string, attemptId: string) => void
}
