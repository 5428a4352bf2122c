import { submitStagedTerminalPrompt } from './delivery/staged-prompts.ts'
import { interruptAndSend } from './delivery/interrupt-and-send.ts'
import { cancel, sendPrompt } from './delivery/send-prompt.ts'
import { confirmHeldPromptRestore, restoreHeldPrompts } from './delivery/held-prompts.ts'
import { readInboxNow } from './delivery/inbox-delivery.ts'
import { answerPermission } from './delivery/permission-answers.ts'
import { answerPlanReview, answerQuestion } from './delivery/question-answers.ts'
import { markSessionRead, markSessionUnread } from './delivery/read-marks.ts'
import { sendToSubagent, stopSubagent } from './delivery/subagents.ts'
import {
  getSessionHistory,
  getSessionHistoryAround,
  getSessionHistoryEarlier,
  getSubagentHistory,
  readWholeTranscript,
} from './history/session-history.ts'
import { listRecentTranscripts } from './history/recent-transcripts.ts'
import { continueSessionAs } from './limits/account-moves.ts'
import { readAccountPlanUsage } from './limits/plan-usage.ts'
import { createQuotaHoldPort } from './limits/quota-hold-port.ts'
import {
  cancelContinueAfterReset,
  continueSessionAfterReset,
  deliverContinuationsAfterReset,
} from './limits/reset-waits.ts'
import { createTerminalTurnReports } from './limits/terminal-turns.ts'
import { keepRetryingTurn, retryTurnNow, stopTurnRetry } from './limits/turn-retries.ts'
import type { ManagerContext } from './manager-context.ts'
import { continueConversation, discardImportedSession } from './naming/bind-conversation.ts'
import { startPanelSession, unattendedSignInBlock } from './naming/panel-chats.ts'
import { panelLocationBlock, setPanelLocation } from './naming/panel-locations.ts'
import { pasteReference } from './naming/references.ts'
import { renameSession } from './naming/rename-session.ts'
import { setSessionConfigOption, setSessionMode, setSessionOverrides } from './options/live-overrides.ts'
import { setSessionMcpServer } from './options/mcp-switches.ts'
import { relaunchOnBackgroundWorker } from './reconnect/background-worker.ts'
import { requestReconnect } from './reconnect/reconnect-session.ts'
import { restartSession } from './reconnect/restart-session.ts'
import { rewindSession } from './reconnect/rewind-session.ts'
import { switchSessionStrategy } from './reconnect/switch-strategy.ts'
import {
  findSessionRecord,
  getSessionCommands,
  hasBusySessions,
  listSessions,
  listTaskSessions,
} from './records/session-records.ts'
import { getLiveSessionsForWorktree, sessionsStillInWorktree } from './records/worktree-sessions.ts'
import { recoverOrbiterSessions } from './recovery/orbiter-recovery.ts'
import { beginShutdown, detachOrbitersForShutdown, endOrbitersForShutdown, terminateAll } from './recovery/shutdown.ts'
import { closeSession } from './removal/archive-session.ts'
import { listArchivedSessions } from './removal/archived-sessions.ts'
import { deleteSession } from './removal/delete-session.ts'
import { stopSession, stopTaskAgents, terminate } from './removal/end-session.ts'
import { accountRemovalImpact, removeAccountSessions } from './removal/remove-account.ts'
import { restoreSession } from './removal/restore-session.ts'
import { closeUntrackedAgentTerminals, removeRepositorySessions } from './removal/remove-repository.ts'
import { dropQueuedPrompts } from './start/queued-prompts.ts'
import { startSession } from './start/start-session.ts'
import { noteSignInRecovered } from './start/recovered-sign-in.ts'
import { bindTerminalConversation } from './stream/bind-terminal-conversation.ts'
import { probeSession } from './stream/probe-session.ts'
import { resumeAnyway } from './stopping/resume-anyway.ts'

/**
 * All that others may ask of the manager. To add an operation, export a function from the folder of its subject that
 * takes the `ManagerContext` first, and name it here.
 */
const operations = {
  startSession,
  startPanelSession,
  setPanelLocation,
  panelLocationBlock,
  unattendedSignInBlock,
  continueConversation,
  bindTerminalConversation,
  noteSignInRecovered,

  sendPrompt,
  interruptAndSend,
  cancel,
  dropQueuedPrompts,
  restoreHeldPrompts,
  confirmHeldPromptRestore,
  sendToSubagent,
  stopSubagent,
  probeSession,
  submitStagedTerminalPrompt,
  pasteReference,
  answerPermission,
  answerQuestion,
  answerPlanReview,
  readInboxNow,
  markSessionRead,
  markSessionUnread,
  renameSession,

  reconnectSession: requestReconnect,
  resumeAnyway,
  restartSession,
  rewindSession,
  switchSessionStrategy,
  relaunchOnBackgroundWorker,

  setSessionMode,
  setSessionConfigOption,
  setSessionOverrides,
  setSessionMcpServer,

  continueSessionAs,
  continueSessionAfterReset,
  cancelContinueAfterReset,
  deliverContinuationsAfterReset,
  retryTurnNow,
  keepRetryingTurn,
  stopTurnRetry,
  createQuotaHoldPort,
  createTerminalTurnReports,
  readAccountPlanUsage,

  stopSession,
  stopTaskAgents,
  terminate,
  closeSession,
  restoreSession,
  deleteSession,
  discardImportedSession,
  removeRepositorySessions,
  closeUntrackedAgentTerminals,
  accountRemovalImpact,
  removeAccountSessions,

  listSessions,
  listTaskSessions,
  listArchivedSessions,
  findSessionRecord,
  getSessionCommands,
  hasBusySessions,
  getLiveSessionsForWorktree,
  sessionsStillInWorktree,
  getSessionHistory,
  getSessionHistoryEarlier,
  getSessionHistoryAround,
  getSubagentHistory,
  readWholeTranscript,
  listRecentTranscripts,

  recoverOrbiterSessions,
  beginShutdown,
  detachOrbitersForShutdown,
  endOrbitersForShutdown,
  terminateAll,
}

type Operations = typeof operations
type WithContext<Operation> = Operation extends (context: ManagerContext, ...args: infer Args) => infer Answer
  ? (...args: Args) => Answer
  : never

/** Owns every agent session of the profile. Whatever else wants something of a session asks here. */
export type AgentSessionManager = { readonly [Name in keyof Operations]: WithContext<Operations[Name]> }

export function bindOperations(context: ManagerContext): AgentSessionManager {
  const bound = Object.entries(operations).map(([name, operation]) => [
    name,
    (...args: unknown[]) => (operation as (...all: unknown[]) => unknown)(context, ...args),
  ])
  return Object.fromEntries(bound) as AgentSessionManager
}
