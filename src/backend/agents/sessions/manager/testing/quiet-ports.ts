/*
 * Provides neighbours for a session manager that do nothing and report nothing, so that it can run
 * without terminals, an inbox, observed conversations or transcript files. Notifications are
 * swallowed, and questions get the answer that means there is nothing to act on. Launching in a
 * terminal and adopting a conversation fail instead, since neither has a result to give. The
 * single ports are gathered in one object, which is checked against the manager's ports but is
 * only part of them: whoever builds a manager adds the rest, such as the database and the logger.
 * Spread it first, because properties that come later replace those given here.
 */
import { AdapterLaunchError } from '#backend/agents/launch/launch-errors.ts'
import type { TerminalAgents } from '../ports/terminal-agents.ts'
import type { ManagerPorts } from '../manager-ports.ts'
import type { SessionInbox } from '../ports/session-inbox.ts'
import type { ObservedConversations } from '../ports/observed-conversations.ts'
import type { TranscriptFeeds } from '../ports/transcript-feeds.ts'
import type { KeptTranscriptFiles } from '../ports/transcript-files.ts'
import { SessionNotFoundError } from '../session-errors.ts'

/** No agents in terminals: all run as chats. */
export const noTerminalAgents: TerminalAgents = {
  async launch({ request: { adapterId } }) {
    // Since the method is async, the caller gets a rejected promise and not a synchronous throw.
    throw new AdapterLaunchError(`${adapterId} cannot be started in a terminal here.`, 'launch_refused')
  },
  closeOwnedTerminals: async () => {},
  teardown: async () => {},
  reportEnd: () => {},
  emitStateChanged: () => {},
  applyOverrides: async () => {},
  send: async () => {},
  isInputOccupied: () => false,
  interrupt: async () => {},
  // Answers with the word 'none' and not undefined, as does `firstTurnHold`; a caller that tests
  // only for truthiness would take it for a prompt.
  stagedPromptAhead: () => 'none',
  stagesUnattendedPrompt: () => false,
  deliveryPending: () => false,
  firstTurnHold: () => 'none',
  holdUnattendedSend: () => {},
  storedPromptDelivery: () => undefined,
  keepsUnsentPrompt: () => false,
  keepForStart() {},
  handOverStagedPrompt: () => {},
  claimStagedTerminalPrompt: () => undefined,
  pasteStagedInput: async () => false,
  settleStagedSubmission: () => {},
  attachToTerminal: async () => false,
  prefillTerminalInput: async () => false,
  unconfirmedStopProof: () => undefined,
  retireUnconfirmedStop: async () => false,
  findBackgroundWorker: async () => undefined,
  hasPlatformSession: () => false,
  recordObservation: () => {},
  recordTranscriptTitle: () => {},
  recordPromptCache: () => {},
  noteTranscriptContinuation: () => {},
  settleOpenPrompts: () => {},
  findRequest: () => 'unknown',
  // Fits the 'unknown' above: no request is ever open here, so an answer to one changes nothing.
  answerRequest: () => 'already-decided',
  relaunchBlocker: () => undefined,
  forgetSession: () => {},
  markSessionsForShutdown: () => {},
}

/**
 * Nothing is ever unread or owed. `turns.begin` is the one member that answers true, so this inbox
 * does not refuse a turn.
 */
export const noInbox: SessionInbox = {
  bindAgent: () => {},
  turns: { begin: () => true, follow: () => {}, letGo: () => {}, waitsFor: () => undefined },
  stateChanged: () => {},
  noteStopped: () => {},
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

/** No conversations that were begun outside. */
export const nothingObserved: ObservedConversations = {
  getSessionByOrvaneId: () => undefined,
  listSessions: () => [],
  claimSession: () => {},
  releaseToAgent: () => false,
  // Returns a function that does nothing, because the caller expects one back that it can call
  // later.
  suppress: () => () => {},
  markRead: () => {},
  markUnread: () => {},
  async adopt(sessionId) {
    // Rejects with the id that was asked for, in line with the empty list and the undefined lookup
    // above.
    throw new SessionNotFoundError(sessionId)
  },
}

/** No followers of the transcripts of agent programs. */
export const noTranscriptFeeds: TranscriptFeeds = {
  start: () => {},
  stop: () => {},
  poke: () => {},
  endProcess: () => {},
  continuationSource: () => undefined,
  // `available: false` tells a title that cannot be read from one that was read and is empty.
  readTitle: async () => ({ title: null, available: false }),
  isOutsidePreview: () => false,
  feedOf: () => undefined,
  feedPlatformIdOf: () => undefined,
  settlePreviewStart: async () => {},
}

/** No transcripts that agents write themselves. */
export const noTranscriptFiles: KeptTranscriptFiles = {
  restore: async () => {},
  // The log is empty because the transcript is unreadable, not because the conversation has no
  // entries; the status keeps the two apart.
  read: async () => ({ epoch: null, log: [], transcriptStatus: 'unreadable', transcriptTruncated: false }),
  locate: async () => undefined,
  // Refers to the constant by name, which works because the function runs only after the object
  // has been assigned. A copy of this object with another `read` would still use this one here.
  readWhole: (source) => noTranscriptFiles.read(source),
  // Infinity is later than every finite time, so in a comparison the file counts as newer than any
  // stored moment.
  changedAt: async () => Infinity,
}

const ignore = () => {}

/** The ports of a manager whose neighbours have nothing to say. A test replaces those that it is about. */
export const quietPorts = {
  inbox: noInbox,
  terminals: noTerminalAgents,
  observed: nothingObserved,
  resumeDiscoveredSession: async () => undefined,
  feeds: noTranscriptFeeds,
  transcripts: noTranscriptFiles,
  accounts: { list: () => [], async readLogin() {}, noteMove() {} },
  agentVersions: { stampProcess: () => null, refresh: ignore, forget: ignore },
  agentTerminals: {
    listTerminals: () => [],
    sendInput: ignore,
    // Closing succeeds at once as if the terminal had gone before, which agrees with the empty
    // list of terminals.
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
    terminalTurnLanded: ignore,
    terminalProcessEnded: ignore,
    beforeSessionsDeleted: ignore,
  },
  insights: {
    turnChanged: ignore,
    turnCompleted: ignore,
    // These two return promises, unlike the ignored calls beside them, so they can be awaited or
    // chained.
    beforeSessionsDeleted: async () => {},
    sessionLogRewritten: async () => {},
  },
  submissions: { clearAllTerminalSubmissions: ignore, list: () => [], save: ignore },
  proveConversation: async () => undefined,
  finishCheckout: async () => {},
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
