import { noTerminalAgents, nothingObserved, noTranscriptFeeds, noTranscriptFiles } from '#backend/server/stand-ins.ts'
import type { ManagerPorts } from '../manager-ports.ts'
import type { SessionInbox } from '../ports/session-inbox.ts'

export const noInbox: SessionInbox = {
  bindAgent: () => {},
  stateChanged: () => {},
  rearm: () => {},
  newsCount: () => 0,
  readsInbox: () => false,
  unreadCount: () => 0,
  pointerFor: () => undefined,
  told: () => {},
  recheckOwedWake: () => {},
  starterToTell: () => undefined,
  tellSender: async () => {},
}

const ignore = () => {}

/** The ports of a manager whose neighbours have nothing to say. A test replaces those that it is about. */
export const quietPorts = {
  inbox: noInbox,
  terminals: noTerminalAgents,
  observed: nothingObserved,
  feeds: noTranscriptFeeds,
  transcripts: noTranscriptFiles,
  accounts: { list: () => [] },
  agentVersions: { stampProcess: () => null, refresh: ignore, forget: ignore },
  agentTerminals: {
    listTerminals: () => [],
    sendInput: ignore,
    closeTerminalAndWait: async () => ({ status: 'already_absent' }),
    waitForTerminalExit: async () => {},
    readTerminalProcesses: async () => undefined,
  },
  observeChats: {
    onFileWrite: ignore,
    onModeLoweringFailed: ignore,
    onPublishedPr: ignore,
    onQuotaHoldChange: ignore,
    onSubagentRunEnded: ignore,
  },
  search: {
    turnLanded: ignore,
    logRewritten: ignore,
    logCleared: ignore,
    bindTerminalConversation: ignore,
    beforeSessionsDeleted: ignore,
  },
  insights: { turnCompleted: ignore, beforeSessionsDeleted: async () => {}, sessionLogRewritten: async () => {} },
  submissions: { clearAllTerminalSubmissions: ignore },
  proveConversation: async () => undefined,
  catchUpWorktree: () => undefined,
  listTaskResources: () => [],
  awaitingApprovalOf: () => undefined,
  promptCacheOf: () => undefined,
  observeArtifact: () => null,
  observeUpdate: ignore,
  noteSeen: ignore,
  onTasksArchived: ignore,
  track: ignore,
} satisfies Partial<ManagerPorts>
