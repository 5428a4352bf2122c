/*
 * Builds the session manager and the service for agents in terminals, and connects both to the
 * services around them. The two need each other: the terminal service gets the manager through a
 * callback, and the manager gets the finished terminal service. Hook reports go from the observing
 * services to the terminal service, while chats get their own hooks and observers. On release the
 * manager ends its sessions.
 */
import { mkdirSync } from 'node:fs'
import { proveConversationAccount } from '#backend/agents/launch/accounts/conversation-proof.ts'
import type { ApprovalQueue } from '#backend/agents/sessions/approvals/approval-queue.ts'
import { createArtifactObserver } from '#backend/agents/sessions/artifacts/observe-artifact-result.ts'
import { createFolderPreTrust } from '#backend/agents/sessions/chat/places/folder-pre-trust.ts'
import { panelWorkspaceOf } from '#backend/repos/provenance/own-folders.ts'
import type { ChatSessionServices, WorkspaceMcp } from '#backend/agents/sessions/chat/session-services.ts'
import type { InboxService } from '#backend/agents/sessions/inbox/inbox-service.ts'
import type { AgentSessionManager } from '#backend/agents/sessions/manager/agent-session-manager.ts'
import { createAgentSessionManager } from '#backend/agents/sessions/manager/create-manager.ts'
import type { ManagerPorts, ChatObservers } from '#backend/agents/sessions/manager/manager-ports.ts'
import { createStoredPlaces } from '#backend/agents/sessions/manager/ports/stored-places.ts'
import {
  createTerminalAgentService,
  type TerminalAgentService,
} from '#backend/agents/terminal/terminal-agent-service.ts'
import type { TerminalAgentPorts } from '#backend/agents/terminal/ports.ts'
import type { TerminalService } from '#backend/terminals/service/terminal-service.ts'
import type { SessionGitHooks } from '#backend/repos/session-hooks/session-git-hooks.ts'
import type { InsightsService } from '#backend/storage/insights/insights-service.ts'
import type { AttachmentFolders } from '#backend/tasks/attachments/attachment-folders.ts'
import { needsYouItems, needsYouSummary } from '#backend/tools/text/needs-you.ts'
import { parseCodeChangePublished } from '#backend/tasks/links/snapshots/code-change-notice.ts'
import { readArtifactCall } from '#common/agents/artifact-result.ts'
import type { Telemetry } from '#contract/usage-events.ts'
import { parseDiscoveredResume } from '#backend/agents/terminal/transcripts/discovery/conversation-schemas.ts'
import type { ServiceContext } from '../services.ts'
import type { Observing } from './observing.ts'

export interface Sessions {
  agent: AgentSessionManager
  terminalAgents: TerminalAgentService
}

/** Creates the session manager for the agent sessions of this data folder. */
export function createSessions(
  { dataDir, db, logger, onRelease, started, telemetry: { appInfo } }: ServiceContext,
  neighbours: Pick<
    ManagerPorts,
    | 'accounts'
    | 'catchUpWorktree'
    | 'events'
    | 'finishCheckout'
    | 'observeUpdate'
    | 'launching'
    | 'listTaskResources'
    | 'noteSeen'
    | 'onTasksArchived'
    | 'orbiters'
    | 'placeTrust'
    | 'search'
    | 'submissions'
  > & {
    readCommitted: ChatSessionServices['readCommitted']
    insights: ManagerPorts['insights'] & Pick<InsightsService, 'recordSessionFact'>
    telemetry: Telemetry | undefined
    agentTerminals: TerminalService
    isWatched: TerminalAgentPorts['isWatched']
    reviewItems: TerminalAgentPorts['reviewItems']
    /**
     * Also picked from the manager's ports above, so the value has to satisfy both types. It is
     * passed to the terminal service and, within `services`, to the manager.
     */
    submissions: TerminalAgentPorts['submissions']
    refreshLogin: TerminalAgentPorts['refreshLogin']
    inboxService: InboxService
    approvals: ApprovalQueue
    observing: Observing
    workspaceMcp: WorkspaceMcp
    folders: AttachmentFolders
    sessionHooks: SessionGitHooks
    onFileWrite: ChatObservers['onFileWrite']
    onPublishedPr: ChatObservers['onPublishedPr']
    onQuotaHoldChange: ChatObservers['onQuotaHoldChange']
  },
): Sessions {
  // What is taken out here is passed on under another name or in another shape. The rest stays in
  // `services`, which is spread into the manager's options first, so that options written after it
  // win.
  const {
    observing,
    telemetry,
    inboxService,
    approvals,
    folders,
    sessionHooks,
    onFileWrite,
    onQuotaHoldChange,
    ...services
  } = neighbours
  const { events, launching, orbiters } = services
  const { inbox } = inboxService
  const sessionLogger = logger.child('sessions')
  const observeArtifactResult = createArtifactObserver({
    db,
    logger: sessionLogger,
    // Sends one event for each task, so a result that touches three tasks is announced three
    // times.
    announceLinksChanged(taskIds) {
      for (const taskId of taskIds) events.emit('task-resources-changed', { taskId })
    },
  })
  const { placeTrust } = services
  // A path counts as trusted when the search for something untrusted comes back empty, hence the
  // negation.
  const folderTrust = createFolderPreTrust({ db, isPathMarkedTrusted: (path) => !placeTrust.findUntrusted(path) })
  const panelChats = { workspace: panelWorkspaceOf(dataDir), stagingRoot: folders.staging }
  // Only the owner may enter the folder. The mode applies when it is created; a folder that exists
  // already is left as it is and causes no error.
  mkdirSync(panelChats.workspace, { recursive: true, mode: 0o700 })
  // Shared by chats and terminal agents, so that both get the same environment, folder trust,
  // recorded facts and workspace MCP.
  const forEveryAgent: Pick<ChatSessionServices, 'agentEnvironment' | 'preTrusts' | 'recordFact' | 'workspaceMcp'> = {
    agentEnvironment: ({ id: sessionId, repoId, worktreeId, taskId, worktreePath }, baseEnv) =>
      sessionHooks.terminalWorktreeHookEnv({ sessionId, repoId, worktreeId, taskId, worktreePath }, baseEnv),
    preTrusts: (path) => folderTrust.preTrusts(path),
    recordFact: (id, fact) => neighbours.insights.recordSessionFact(id, fact),
    workspaceMcp: neighbours.workspaceMcp,
  }
  const terminalAgents = createTerminalAgentService({
    ...forEveryAgent,
    db,
    events,
    logger: logger.child('terminal-agents'),
    launching,
    terminals: neighbours.agentTerminals,
    orbiters,
    hooks: observing.hooks,
    feeds: observing.feeds,
    childRuns: observing.childRuns,
    inbox,
    reviewItems: neighbours.reviewItems,
    submissions: neighbours.submissions,
    // `manager` is declared below and needs this service for its own creation. The callback must
    // not run before that, as reading the constant early would throw.
    manager: () => manager.terminalReports,
    folders: observing.terminalFolders,
    attachments: folders,
    isWatched: neighbours.isWatched,
    refreshLogin: neighbours.refreshLogin,
    track: telemetry?.track,
  })
  // The hook server was built before this service existed, so its receiver is handed over only
  // now.
  observing.hooks.deliverTo(terminalAgents)
  // Runs in the background once the back end has started. A failure leaves files behind but does
  // not stop any session, so a warning is enough.
  started
    .then(() => terminalAgents.sweepFolders())
    .catch((err: unknown) => sessionLogger.warn('the files of deleted terminal sessions were not removed', { err }))
  // The type is written out because the options refer to `manager` in their callbacks, and
  // TypeScript could not infer it from an initializer that names itself.
  const manager: AgentSessionManager = createAgentSessionManager({
    ...services,
    db,
    logger: sessionLogger,
    chat: {
      ...launching,
      logger: sessionLogger,
      database: db,
      version: appInfo.version,
      orbiters,
      ...forEveryAgent,
      placeTrust,
      nativeHooks: observing.chatHooks,
      parseCodeChangePublished,
      // The chats report whether a message reached the agent: told up to the given id, or not
      // told, in which case the inbox is armed again.
      inboxTold: (id, throughId) => inbox.told(id, throughId),
      inboxNotTold: (id) => inbox.rearm(id),
      readCommitted: neighbours.readCommitted,
      panelLocationBlock(id) {
        // Looked up at each call, since both the location and the sessions that need the person
        // change over time.
        const location = manager.panelLocationBlock(id)
        // A session without a location gets that empty answer back and no summary. Otherwise the
        // summary follows on a new line after the location.
        return location && `${location}\n${needsYouSummary(needsYouItems(manager.listSessions(), id))}`
      },
    },
    inbox: { ...inbox, bindAgent: (port) => inboxService.bindAgent(port) },
    awaitingApprovalOf: (id) => approvals.awaitingApprovalOf(id),
    observeArtifact(session, update) {
      // Only a session update can carry an artifact in its `_meta`. For anything else the result
      // is undefined and null tells the manager that there is nothing to observe.
      const result = update.type === 'session_update' ? readArtifactCall(update.update._meta)?.result : undefined
      return result ? observeArtifactResult(session, result) : null
    },
    observeChats: {
      onFileWrite,
      onPublishedPr: neighbours.onPublishedPr,
      onModeLoweringFailed: (report) => sessionLogger.warn("an agent runs above its organisation's cap", { ...report }),
      onQuotaHoldChange,
      // The chats notice the end of a subagent, but its run is kept by the recorder of the
      // observing services, so the end is passed on there.
      onSubagentRunEnded: ({ id }, { adapterId, conversationId }) =>
        observing.childRuns.ended(id, adapterId, conversationId),
    },
    places: createStoredPlaces(db),
    terminals: terminalAgents,
    observed: observing.external,
    // The input is parsed first, so the take-over works on the parsed form and not on what the
    // caller sent.
    resumeDiscoveredSession: (input) => observing.takeOver.resumeDiscoveredSession(parseDiscoveredResume(input)),
    feeds: observing.feeds,
    transcripts: observing.files,
    agentVersions: launching.agentVersions,
    // Reads the session's metadata at the time of the proof, not when the manager is built.
    proveConversation: (id, conversationId) =>
      proveConversationAccount(launching, db.getSessionMetadata(id), conversationId),
    // Prompt cache figures come from the transcript feeds, so the manager asks there and keeps no
    // count of its own here.
    promptCacheOf: (record) => observing.feeds.promptCacheOf(record),
    panelChats,
    attachmentRootOf: folders.ofTask,
    track: telemetry?.track,
  })
  // Hands the result of the termination back to the release, which can then wait for the sessions
  // to end.
  onRelease(() => manager.terminateAll())
  return { agent: manager, terminalAgents }
}
