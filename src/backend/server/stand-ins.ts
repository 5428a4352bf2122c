/**
 * What stands where a service is still to be built. Ports and callbacks are required, so whoever has nothing to pass yet
 * passes one of these by name. This file only shrinks: who builds the real side deletes its stand-in.
 */
import { AdapterLaunchError } from '#backend/agents/launch/launch-errors.ts'
import type { NativeHooks } from '#backend/agents/sessions/chat/session-services.ts'
import type { ManagerPorts, ChatObservers } from '#backend/agents/sessions/manager/manager-ports.ts'
import type { ObservedConversations } from '#backend/agents/sessions/manager/ports/observed-conversations.ts'
import type { TerminalAgents } from '#backend/agents/sessions/manager/ports/terminal-agents.ts'
import type { TranscriptFeeds } from '#backend/agents/sessions/manager/ports/transcript-feeds.ts'
import type { TranscriptFiles } from '#backend/agents/sessions/manager/ports/transcript-files.ts'
import { SessionNotFoundError } from '#backend/agents/sessions/manager/session-errors.ts'
import type { LinkSnapshots } from './providers/write-refreshers.ts'
import type { BranchSyncEngine } from '#backend/repos/batch/ports.ts'
import type { PullRequestFacts } from '#backend/repos/inventory/parts.ts'
import type { PushWatcher } from '#backend/repos/discovery/push-watch.ts'
import type { Telemetry } from './services.ts'

/** Nothing collects usage events. */
export const noTelemetry: Telemetry = { track() {} }

/** The desktop runs no speech models. */
export const noVoiceRuntime = { createVoiceRuntime: () => null, mirrorVoiceRuntime() {} }

/** Windows of the desktop have no origin for pages that agents made; the HTTP server serves them. */
export const noArtifactOrigin = (): void => {}

/** Tasks keep no copies of the pull requests and issues that they are linked to. */
export const noLinkSnapshots: LinkSnapshots = {
  applyGitHubPullRequestWrite: () => [],
  afterLinksMerged() {},
  applyGitHubIssueWrite() {},
  applyGitHubIssueIdentityDeletion() {},
}

/** Nobody asks the git hosts for the pull requests of branches, so none counts as covering unpushed work. */
export const noPullRequestFacts: PullRequestFacts = {
  withBranchPullRequests: async (guards) => guards,
  listBranchPullRequests: async () => new Map(),
}

/** No engine syncs branches: a batch update can detect nothing, and skips every item with `error`. */
export const noBranchSync = (): BranchSyncEngine => ({
  status: async () => ({ locked: false, state: 'idle', hasResolved: false }),
  detect: async () => undefined,
  update: () => Promise.reject(new Error('Branches cannot be synced here.')),
  rollback: () => Promise.reject(new Error('Branches cannot be synced here.')),
})

/** Every agent runs as a chat. */
export const noTerminalAgents: TerminalAgents = {
  async launch({ request: { adapterId } }) {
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
  stagedPromptAhead: () => 'none',
  stagesUnattendedPrompt: () => false,
  deliveryPending: () => false,
  firstTurnHold: () => 'none',
  holdUnattendedSend: () => {},
  claimStagedTerminalPrompt: () => undefined,
  pasteStagedInput: async () => false,
  settleStagedSubmission: () => {},
  attachToTerminal: async () => false,
  prefillTerminalInput: async () => false,
  unconfirmedStopProof: () => undefined,
  retireUnconfirmedStop: async () => false,
  findBackgroundWorker: async () => undefined,
  hasPlatformSession: () => false,
  async resumeDiscoveredSession() {
    throw new AdapterLaunchError('Conversations of agent programs cannot be resumed here.', 'launch_refused')
  },
  recordObservation: () => {},
  recordTranscriptTitle: () => {},
  recordPromptCache: () => {},
  noteTranscriptContinuation: () => {},
  settleOpenPrompts: () => {},
  answerRequest: () => 'already-decided',
  relaunchBlocker: () => undefined,
  forgetSession: () => {},
  markSessionsForShutdown: () => {},
}

/** No hooks report conversations that were begun outside. */
export const nothingObserved: ObservedConversations = {
  getSessionByOrvaneId: () => undefined,
  listSessions: () => [],
  claimSession: () => {},
  releaseToAgent: () => false,
  suppress: () => () => {},
  markRead: () => {},
  markUnread: () => {},
  async adopt(sessionId) {
    throw new SessionNotFoundError(sessionId)
  },
}

/** Nobody reads along in the transcripts of agent programs. */
export const noTranscriptFeeds: TranscriptFeeds = {
  start: () => {},
  stop: () => {},
  poke: () => {},
  endProcess: () => {},
  continuationSource: () => undefined,
  readTitle: async () => ({ title: null, available: false }),
  isOutsidePreview: () => false,
  feedOf: () => undefined,
  feedPlatformIdOf: () => undefined,
  settlePreviewStart: async () => {},
  noteSnapshotRead: () => {},
}

/** Sessions take no history from the transcripts that agents write themselves. */
export const noTranscriptFiles: TranscriptFiles = {
  read: async () => ({ epoch: null, log: [], transcriptStatus: 'unreadable', transcriptTruncated: false }),
  locate: async () => undefined,
  readWhole: (source) => noTranscriptFiles.read(source),
}

/** Nothing is known of the prompt caches of accounts. */
export const noPromptCache: ManagerPorts['promptCacheOf'] = () => undefined

/** Chats are launched without hooks. */
export const noNativeHooks: NativeHooks | undefined = undefined

/** Nobody tells tasks of the pushes from their worktrees. */
export const noPushWatcher: PushWatcher = { onGitChanged() {}, dispose() {} }

/** Nobody links the pull requests that agents publish to their tasks. */
export const noPublishedPullRequests = { parseCodeChangePublished: () => undefined, onPublishedPr: () => {} }

/** Only the account service knows of organisations, and it sends no rules for agents. */
export const noOrgPolicy = (): null => null

/** Nobody follows the agent programs that an agent starts. */
export const noSubagentRunTracking: ChatObservers['onSubagentRunEnded'] = () => {}

/** Nobody follows the transcripts of agent programs. */
export const noTailedTranscript = (): undefined => undefined

/** The insights know chats only, and no agent's own folder. */
export const noTerminalInsights = { terminals: undefined, readSubagents: undefined, agentConfigDir: () => null }
