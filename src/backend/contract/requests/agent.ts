import {
  attachmentUploadQuery,
  discoveredHistoryQuery,
  discoveredSessionsQuery,
  earlierHistoryQuery,
  sessionHistoryQuery,
  subagentHistoryQuery,
} from './agent-queries.ts'
import { defineRequestGroup } from './define.ts'
import { namedBody, optionalNamedBody, positionalQuery } from './forms.ts'

/** Agent sessions, agent programs, their accounts and MCP servers. */
export const agentRequests = defineRequestGroup('agent', {
  // Starting, prompting and steering chat sessions
  startSession: { path: '/agent/sessions', lane: 'interactive', body: 'first-arg' },
  startPanelSession: { path: '/agent/panel-sessions', lane: 'interactive', body: 'first-arg' },
  setPanelLocation: { path: '/agent/panel-location', lane: 'interactive', body: namedBody(['sessionId', 'location']) },
  sendPrompt: {
    lane: 'interactive',
    body: namedBody(['sessionId', 'prompt', 'attachments', 'promptId', 'reviewItemIds', 'delivery']),
  },
  interruptAndSend: {
    lane: 'interactive',
    body: namedBody(['sessionId', 'prompt', 'attachments', 'promptId', 'reviewItemIds']),
  },
  sendReviewReply: { path: '/agent/review-reply', lane: 'interactive', body: namedBody(['input']) },
  removeQueuedPrompt: { lane: 'interactive', body: namedBody(['sessionId', 'promptId']) },
  restoreHeldPrompts: { lane: 'interactive', body: namedBody(['sessionId']) },
  confirmHeldPromptRestore: { lane: 'interactive', body: namedBody(['sessionId', 'restoreId', 'promptIds', 'draft']) },
  rewindSession: { lane: 'interactive', body: namedBody(['sessionId', 'request']) },
  clearQueuedPrompts: { lane: 'interactive', body: namedBody(['sessionId']) },
  releaseQuotaHold: { lane: 'interactive', body: namedBody(['sessionId']) },
  cancel: { lane: 'interactive', body: namedBody(['sessionId']) },
  stopBackgroundTask: { lane: 'interactive', body: namedBody(['sessionId', 'taskId']) },
  sendToSubagent: { lane: 'interactive', body: namedBody(['sessionId', 'toolCallId', 'name', 'prompt', 'promptId']) },
  stopSubagent: { lane: 'interactive', body: namedBody(['sessionId', 'toolCallId', 'name']) },
  settleUiOffer: {
    path: '/agent/ui-offer/settle',
    lane: 'interactive',
    body: namedBody(['sessionId', 'offerId', 'outcome']),
  },
  probeSession: { path: '/agent/probe', lane: 'interactive', body: namedBody(['sessionId']) },
  answerRequest: { lane: 'interactive', body: namedBody(['sessionId', 'requestId', 'answer']) },
  getPendingRequestDetail: {
    get: true,
    path: '/agent/pending-request-detail',
    lane: 'interactive',
    query: positionalQuery(['sessionId', 'requestId']),
  },

  // Agents in terminals: staged prompts, held messages, submission recovery and typed input
  getStagedTerminalPrompt: {
    get: true,
    path: '/agent/staged-terminal-prompt',
    lane: 'interactive',
    query: positionalQuery(['sessionId']),
  },
  submitStagedTerminalPrompt: {
    path: '/agent/staged-terminal-prompt/submit',
    lane: 'interactive',
    body: namedBody(['sessionId', 'expectedDeliveryId']),
  },
  sendHeldTerminalMessages: {
    path: '/agent/held-terminal-messages/send',
    lane: 'interactive',
    body: namedBody(['sessionId']),
  },
  cancelStagedTerminalPrompt: {
    path: '/agent/staged-terminal-prompt/cancel',
    lane: 'interactive',
    body: namedBody(['sessionId', 'expectedDeliveryId', 'expectedStatus']),
  },
  getTerminalSubmissionRecovery: {
    get: true,
    path: '/agent/terminal-submission-recovery',
    lane: 'interactive',
    query: positionalQuery(['sessionId']),
  },
  saveTerminalSubmissionRecovery: {
    path: '/agent/terminal-submission-recovery',
    lane: 'interactive',
    body: namedBody(['sessionId', 'attempt', 'replacesAttemptId']),
  },
  clearTerminalSubmissionRecovery: {
    delete: true,
    path: '/agent/terminal-submission-recovery',
    lane: 'interactive',
    body: namedBody(['sessionId', 'attemptId']),
  },
  attachToTerminal: { lane: 'interactive', body: namedBody(['sessionId', 'attachments']) },
  pasteReference: { lane: 'interactive', body: namedBody(['sessionId', 'text']) },
  dictateToTerminal: { lane: 'interactive', body: namedBody(['sessionId', 'text']) },
  submitTerminalInput: { lane: 'interactive', body: namedBody(['sessionId']) },

  // Snippet runs inside a session's worktree
  runSessionSnippet: {
    path: '/agent/snippet-runs/run',
    lane: 'interactive',
    body: namedBody(['sessionId', 'command']),
  },
  stopSessionSnippet: { path: '/agent/snippet-runs/stop', lane: 'interactive', body: namedBody(['runId']) },
  listSessionSnippetRuns: {
    get: true,
    path: '/agent/snippet-runs',
    lane: 'interactive',
    query: positionalQuery(['sessionId']),
  },

  // Read marks, inbox and names
  markSessionRead: { path: '/agent/mark-read', lane: 'interactive', body: namedBody(['sessionId']) },
  markSessionUnread: { path: '/agent/mark-unread', lane: 'interactive', body: namedBody(['sessionId']) },
  resumeInboxWakes: { path: '/agent/inbox/resume-wakes', lane: 'interactive', body: namedBody(['sessionId']) },
  readInboxNow: { path: '/agent/inbox/read-now', lane: 'interactive', body: namedBody(['sessionId']) },
  renameSession: { lane: 'interactive', body: namedBody(['sessionId', 'name']) },

  // Approvals of risky workspace-tool calls and their standing grants
  listPendingApprovals: { get: true, path: '/agent/approvals', lane: 'interactive' },
  resolveApproval: {
    path: '/agent/approvals/resolve',
    lane: 'interactive',
    body: namedBody(['approvalId', 'decision', 'grant', 'choice']),
  },
  listApprovalGrants: { get: true, path: '/agent/approval-grants', lane: 'background' },
  revokeApprovalGrant: { path: '/agent/approval-grants/revoke', lane: 'interactive', body: namedBody(['grantId']) },

  // Session lifecycle, archive and recovery
  terminate: { lane: 'interactive', body: namedBody(['sessionId']) },
  closeSession: { lane: 'interactive', body: namedBody(['sessionId']) },
  stopSession: { path: '/agent/stop', lane: 'interactive', body: namedBody(['sessionId', 'opts']) },
  restartSession: { path: '/agent/restart', lane: 'interactive', body: namedBody(['sessionId', 'opts']) },
  deleteSession: { delete: true, path: '/agent/session', lane: 'interactive', body: namedBody(['sessionId']) },
  reconnectSession: { path: '/agent/reconnect', lane: 'interactive', body: namedBody(['sessionId']) },
  resumeAnyway: { path: '/agent/resume-anyway', lane: 'interactive', body: namedBody(['sessionId']) },
  resetSession: { path: '/agent/reset', lane: 'interactive', body: namedBody(['sessionId']) },
  restoreSession: { path: '/agent/restore', lane: 'interactive', body: namedBody(['sessionId']) },
  discardImportedSession: { lane: 'interactive', body: namedBody(['sessionId']) },
  listArchived: {
    get: true,
    path: '/agent/archived',
    lane: 'background',
    query: positionalQuery(['worktreePath', 'taskId']),
  },
  listArchivedForTask: {
    get: true,
    path: '/agent/archived-for-task',
    lane: 'background',
    query: positionalQuery(['taskId']),
  },
  listLooseArchived: { get: true, path: '/agent/archived-loose', lane: 'background' },
  listArchivedPanelChats: { get: true, path: '/agent/archived-panel-chats', lane: 'background' },

  // Per-session settings, account moves and turn retries
  setSessionMode: { path: '/agent/session-mode', lane: 'interactive', body: namedBody(['sessionId', 'modeId']) },
  setSessionConfigOption: {
    path: '/agent/session-config-option',
    lane: 'interactive',
    body: namedBody(['sessionId', 'configId', 'value']),
  },
  setSessionMcpServer: {
    path: '/agent/session-mcp-server',
    lane: 'interactive',
    body: namedBody(['sessionId', 'name', 'enabled']),
  },
  applySessionPreset: { path: '/agent/session-preset', lane: 'interactive', body: namedBody(['sessionId', 'preset']) },
  switchSessionStrategy: {
    path: '/agent/session-strategy',
    lane: 'interactive',
    body: namedBody(['sessionId', 'strategy', 'opts']),
  },
  continueSessionAs: {
    path: '/agent/session-account',
    lane: 'interactive',
    body: namedBody(['sessionId', 'accountId', 'opts']),
  },
  continueSessionAfterReset: {
    path: '/agent/session-continue-after-reset',
    lane: 'interactive',
    body: namedBody(['sessionId']),
  },
  cancelContinueAfterReset: {
    path: '/agent/session-cancel-continue-after-reset',
    lane: 'interactive',
    body: namedBody(['sessionId']),
  },
  retryTurnNow: { path: '/agent/session-retry-turn-now', lane: 'interactive', body: namedBody(['sessionId']) },
  keepRetryingTurn: { path: '/agent/session-keep-retrying-turn', lane: 'interactive', body: namedBody(['sessionId']) },
  stopTurnRetry: { path: '/agent/session-stop-turn-retry', lane: 'interactive', body: namedBody(['sessionId']) },

  // Agent programs: discovery, installation and updates
  listAdapters: { get: true, path: '/agent/adapters', lane: 'interactive' },
  getOrbiterAvailability: { get: true, path: '/agent/orbiter-availability', lane: 'interactive' },
  checkAdapters: { path: '/agent/adapters/check', lane: 'interactive', body: optionalNamedBody(['opts']) },
  listAdapterBinaries: {
    get: true,
    path: '/agent/adapter-binaries',
    lane: 'interactive',
    query: positionalQuery(['adapterId']),
  },
  listAdapterUpdates: { get: true, path: '/agent/adapters/updates', lane: 'background' },
  dismissAdapterUpdateNotice: { path: '/agent/adapters/updates/dismiss-notice', lane: 'interactive' },
  validateBinaryPath: { lane: 'interactive', body: namedBody(['path']) },
  installAdapter: { path: '/agent/adapters/install', lane: 'interactive', body: namedBody(['adapterId', 'methodId']) },
  upgradeAdapter: { path: '/agent/adapters/upgrade', lane: 'interactive', body: namedBody(['adapterId']) },
  cancelAdapterMutation: { path: '/agent/adapters/cancel', lane: 'interactive', body: namedBody(['adapterId']) },

  // Claude accounts
  listClaudeAccounts: { get: true, path: '/agent/claude-accounts', lane: 'interactive' },
  createClaudeAccount: {
    path: '/agent/claude-accounts/create',
    lane: 'interactive',
    body: namedBody(['baseAdapterId', 'label', 'historyMode']),
  },
  renameClaudeAccount: { path: '/agent/claude-accounts/rename', lane: 'interactive', body: namedBody(['id', 'label']) },
  setClaudeAccountColor: {
    path: '/agent/claude-accounts/color',
    lane: 'interactive',
    body: namedBody(['id', 'color']),
  },
  setClaudeAccountHistoryMode: {
    path: '/agent/claude-accounts/history-mode',
    lane: 'interactive',
    body: namedBody(['id', 'historyMode']),
  },
  relinkClaudeAccountSharedConfig: {
    path: '/agent/claude-accounts/relink-shared-config',
    lane: 'interactive',
    body: namedBody(['id', 'name']),
  },
  keepClaudeAccountOwnConfig: {
    path: '/agent/claude-accounts/keep-own-config',
    lane: 'interactive',
    body: namedBody(['id', 'name']),
  },
  getClaudeAccountRemovalImpact: {
    get: true,
    path: '/agent/claude-accounts/removal-impact',
    lane: 'interactive',
    query: positionalQuery(['id']),
  },
  deleteClaudeAccount: {
    path: '/agent/claude-accounts/delete',
    lane: 'interactive',
    body: namedBody(['id', 'allowedDeletions']),
  },

  // Signing agent programs in
  getAdapterAuthMethods: {
    get: true,
    path: '/agent/adapters/auth-methods',
    lane: 'interactive',
    query: positionalQuery(['adapterId']),
  },
  checkAdapterAuth: {
    get: true,
    path: '/agent/adapters/check-auth',
    lane: 'interactive',
    query: positionalQuery(['adapterId', 'accountId']),
  },
  confirmAdapterTerminalAuth: {
    path: '/agent/adapters/confirm-terminal-auth',
    lane: 'interactive',
    body: namedBody(['adapterId', 'terminalId', 'accountId']),
  },
  revalidateAdapterLogin: {
    path: '/agent/adapters/revalidate-login',
    lane: 'interactive',
    body: namedBody(['adapterId', 'accountId']),
  },
  authenticateAdapter: {
    path: '/agent/adapters/authenticate',
    lane: 'interactive',
    body: namedBody(['adapterId', 'methodId', 'vars', 'accountId']),
  },
  startAdapterAuthentication: {
    path: '/agent/adapters/authenticate/start',
    lane: 'interactive',
    body: namedBody(['adapterId', 'methodId', 'vars', 'accountId']),
  },
  waitAdapterAuthentication: {
    path: '/agent/adapters/authenticate/wait',
    lane: 'background',
    body: namedBody(['adapterId', 'requestId']),
  },
  cancelAdapterAuthentication: {
    path: '/agent/adapters/authenticate/cancel',
    lane: 'interactive',
    body: namedBody(['adapterId', 'requestId']),
  },
  completeAuthCallback: {
    path: '/agent/adapters/complete-auth-callback',
    lane: 'interactive',
    body: namedBody(['terminalId', 'pastedUrl']),
  },
  startCopilotDeviceAuth: {
    path: '/agent/copilot/device-auth/start',
    lane: 'interactive',
    body: optionalNamedBody(['accountId']),
  },
  cancelCopilotDeviceAuth: {
    path: '/agent/copilot/device-auth/cancel',
    lane: 'interactive',
    body: namedBody(['flowId']),
  },
  startAdapterSignIn: {
    path: '/agent/adapter-sign-in/start',
    lane: 'interactive',
    body: namedBody(['adapterId', 'methodId', 'accountId']),
  },
  submitAdapterSignInCode: {
    path: '/agent/adapter-sign-in/submit-code',
    lane: 'interactive',
    body: namedBody(['flowId', 'code']),
  },
  cancelAdapterSignIn: { path: '/agent/adapter-sign-in/cancel', lane: 'interactive', body: namedBody(['flowId']) },
  pushAdapterAuthCache: {
    path: '/agent/adapter-auth-cache',
    lane: 'interactive',
    body: namedBody(['adapterId', 'json', 'opts', 'accountId']),
  },
  getAdapterAuthCacheMtime: {
    get: true,
    path: '/agent/adapter-auth-cache/mtime',
    lane: 'interactive',
    query: positionalQuery(['adapterId', 'accountId']),
  },
  clearAdapterAuth: {
    path: '/agent/adapters/clear-auth',
    lane: 'interactive',
    body: namedBody(['adapterId', 'accountId']),
  },
  listAdapterAuthEnvNames: {
    get: true,
    path: '/agent/adapters/auth-env-names',
    lane: 'interactive',
    query: positionalQuery(['adapterId', 'accountId']),
  },
  getAdapterAuthFormValues: {
    get: true,
    path: '/agent/adapters/auth-form-values',
    lane: 'interactive',
    query: positionalQuery(['adapterId', 'methodId', 'accountId']),
  },
  answerLaunchWait: { path: '/agent/launch-wait/answer', lane: 'interactive', body: namedBody(['answer']) },
  isAdapterAuthenticated: {
    get: true,
    path: '/agent/adapters/is-authenticated',
    lane: 'interactive',
    query: positionalQuery(['adapterId', 'accountId']),
  },
  getAdapterAuthStatus: {
    get: true,
    path: '/agent/adapters/auth-status',
    lane: 'interactive',
    query: positionalQuery(['adapterId', 'accountId']),
  },

  // Capabilities, defaults and slash commands
  getAgentDefaults: {
    get: true,
    path: '/agent/agent-defaults',
    lane: 'interactive',
    query: positionalQuery(['adapterId', 'accountId', 'repoId']),
  },
  getAdapterCapabilities: {
    get: true,
    path: '/agent/adapter-capability',
    lane: 'interactive',
    query: positionalQuery(['adapterId']),
  },
  refreshAdapterCapabilities: {
    path: '/agent/adapter-capabilities/refresh',
    lane: 'background',
    body: namedBody(['adapterId', 'opts']),
  },
  getRepoCommands: {
    get: true,
    path: '/agent/repo-commands',
    lane: 'interactive',
    query: positionalQuery(['adapterId', 'cwd']),
  },
  getSessionCommands: {
    get: true,
    path: '/agent/session-commands',
    lane: 'interactive',
    query: positionalQuery(['sessionId']),
  },
  refreshRepoCommands: {
    path: '/agent/repo-commands/refresh',
    lane: 'background',
    body: namedBody(['adapterId', 'cwd', 'opts']),
  },
  refreshDefaultEffort: {
    path: '/agent/defaults/effort/refresh',
    lane: 'background',
    body: namedBody(['adapterId', 'accountId', 'repoId']),
  },

  // MCP servers configured for agent programs
  listMcpServers: {
    get: true,
    path: '/agent/mcp-servers',
    lane: 'interactive',
    query: positionalQuery(['adapterId', 'cwd', 'accountId']),
  },
  setMcpEnabled: { path: '/agent/mcp-servers/enabled', lane: 'interactive', body: namedBody(['input']) },
  addMcpServer: { path: '/agent/mcp-servers/add', lane: 'interactive', body: namedBody(['input']) },
  copyMcpServer: { path: '/agent/mcp-servers/copy', lane: 'interactive', body: namedBody(['input']) },
  removeMcpServer: { path: '/agent/mcp-servers/remove', lane: 'interactive', body: namedBody(['ref']) },
  listMcpTools: {
    reads: true,
    path: '/agent/mcp-servers/tools',
    lane: 'interactive',
    body: namedBody(['ref', 'force']),
  },
  listMcpAuthStatus: {
    reads: true,
    path: '/agent/mcp-servers/auth-status',
    lane: 'background',
    body: namedBody(['ref', 'force']),
  },
  startMcpLogin: { path: '/agent/mcp-servers/login', lane: 'interactive', body: namedBody(['input']) },
  submitMcpLoginCallback: {
    path: '/agent/mcp-servers/login/callback',
    lane: 'interactive',
    body: namedBody(['loginId', 'callbackUrl']),
  },
  approveMcpLoginConsent: {
    path: '/agent/mcp-servers/login/consent',
    lane: 'interactive',
    body: namedBody(['loginId']),
  },
  cancelMcpLogin: { path: '/agent/mcp-servers/login/cancel', lane: 'interactive', body: namedBody(['loginId']) },
  logoutMcpServer: { path: '/agent/mcp-servers/logout', lane: 'interactive', body: namedBody(['ref']) },

  // Session lists, history and transcripts
  listSessions: { get: true, path: '/agent/sessions', lane: 'interactive' },
  listTaskSessions: {
    get: true,
    path: '/agent/task-sessions',
    lane: 'interactive',
    query: positionalQuery(['taskId']),
  },
  getSessionHistory: { get: true, path: '/agent/session-history', lane: 'interactive', query: sessionHistoryQuery },
  getSessionHistoryEarlier: {
    get: true,
    path: '/agent/session-history/earlier',
    lane: 'interactive',
    query: earlierHistoryQuery,
  },
  getSessionHistoryAround: {
    reads: true,
    path: '/agent/session-history/around',
    lane: 'interactive',
    body: namedBody(['sessionId', 'request']),
  },
  getSubagentHistory: { get: true, path: '/agent/subagent-history', lane: 'interactive', query: subagentHistoryQuery },
  readTranscriptFileWindow: {
    path: '/agent/transcript-file-window',
    lane: 'interactive',
    body: namedBody(['sessionId', 'request']),
  },
  openArtifactPreview: {
    path: '/api/artifact-preview/open',
    lane: 'interactive',
    body: namedBody(['sessionId', 'toolCallId']),
  },

  // Transcript search
  searchTranscripts: { reads: true, path: '/agent/transcript-search', lane: 'interactive', body: 'first-arg' },
  searchTranscriptMatches: {
    reads: true,
    path: '/agent/transcript-search/matches',
    lane: 'interactive',
    body: 'first-arg',
  },
  transcriptSearchOpened: { path: '/agent/transcript-search/opened', lane: 'interactive' },
  transcriptSearchStatus: { get: true, path: '/agent/transcript-search/status', lane: 'interactive' },
  searchSessionTranscript: {
    reads: true,
    path: '/agent/transcript-search/session',
    lane: 'interactive',
    body: namedBody(['sessionId', 'query']),
  },

  // Conversations that agent programs stored themselves (discovered, resumable and external sessions)
  listDiscoveredSessions: {
    get: true,
    path: '/agent/discovered-sessions',
    lane: 'background',
    query: discoveredSessionsQuery,
  },
  listResumableSessions: {
    reads: true,
    path: '/agent/resumable-sessions',
    lane: 'interactive',
    body: optionalNamedBody(['options']),
  },
  getDiscoveredSessionHistory: {
    get: true,
    path: '/agent/discovered-session-history',
    lane: 'interactive',
    query: discoveredHistoryQuery,
  },
  getQualifiedDiscoveredSessionHistory: {
    get: true,
    path: '/agent/qualified-discovered-session-history',
    lane: 'interactive',
    query: discoveredHistoryQuery,
  },
  continueConversation: { path: '/agent/continue-conversation', lane: 'interactive', body: namedBody(['input']) },
  resumeDiscoveredSession: { path: '/agent/resume-discovered', lane: 'interactive', body: namedBody(['input']) },
  adoptExternalSession: { path: '/agent/adopt-external', lane: 'interactive', body: namedBody(['input']) },

  // Files of a session and attachments
  listSessionDir: { get: true, lane: 'interactive', query: positionalQuery(['sessionId', 'relPath']) },
  searchSessionFiles: { get: true, lane: 'interactive', query: positionalQuery(['sessionId', 'query']) },
  searchTaskFolderFiles: { get: true, lane: 'interactive', query: positionalQuery(['taskId', 'query']) },
  uploadAttachment: {
    path: '/api/attachments/upload',
    lane: 'interactive',
    query: attachmentUploadQuery,
    ownHandler: ['http'],
  },
  uploadAttachmentFromPath: { path: '/agent/attachments/from-path', lane: 'interactive', body: 'first-arg' },

  // Plan usage of agent accounts
  getUsageSnapshot: {
    get: true,
    path: '/agent/usage',
    lane: 'interactive',
    query: positionalQuery(['adapterId', 'accountId']),
  },
  subscribeUsage: {
    path: '/agent/usage/subscribe',
    lane: 'interactive',
    body: namedBody(['adapterId', 'callerId', 'accountId']),
  },
  unsubscribeUsage: {
    path: '/agent/usage/unsubscribe',
    lane: 'interactive',
    body: namedBody(['adapterId', 'callerId', 'accountId']),
  },
  refreshUsage: { path: '/agent/usage/refresh', lane: 'interactive', body: namedBody(['adapterId', 'accountId']) },
  redeemUsageReset: {
    path: '/agent/usage/redeem-reset',
    lane: 'interactive',
    body: namedBody(['adapterId', 'creditId', 'requestId', 'accountId']),
  },
})
