import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type {
  AlwaysGrant,
  ApprovalAnswer,
  ApprovalChoice,
  ApprovalGrantScope,
  PendingApproval,
} from '#common/approvals/approval.ts'
import type { ActionFired, InsightsStatus, SessionLinks, TaskFamilyRecord } from '#common/insights/insights.ts'
import type { MetricAnswer, MetricDescriptor, MetricRequest } from '#common/insights/metrics.ts'
import type { AttachmentUpload } from '#common/records/attachment-upload.ts'
import type {
  DeleteTaskDraftResult,
  PutTaskDraftResult,
  TaskDraft,
  TaskDraftRecord,
} from '#common/records/task-draft.ts'
import type { NewReviewItem, ReviewItem } from '#common/reviews/review-item.ts'
import type { ConnectionRole } from '#common/server/access.ts'
import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { PromptAttachment } from '#common/session/attachments.ts'
import type { PendingRequestDetail } from '#common/session/pending-request-detail.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { StartSessionRequest, StartSessionResult } from '#common/session/start-request.ts'
import type {
  SessionHistoryAround,
  SessionHistoryEarlier,
  SessionHistoryPage,
  SessionHistorySince,
} from '#common/session/stream.ts'
import type {
  FileWindowRequest,
  InSessionMatches,
  SessionMatches,
  SessionMatchesRequest,
  TranscriptFileWindow,
  TranscriptSearchPage,
  TranscriptSearchRequest,
  TranscriptSearchStatus,
} from '#common/transcript-search/records.ts'
import type { TerminalActionReceipt, TerminalActionRequest } from '#common/terminal/actions.ts'
import type {
  BusyTerminal,
  ListedTerminal,
  PageTerminalStart,
  TerminalBusyProbe,
  TerminalPlaces,
  TerminalProtocolInfo,
} from '#common/terminal/calls.ts'
import type { ProgramStatusRecord } from '#common/terminal/program-status.ts'
import type {
  ReplayCursor,
  TerminalAttachRequest,
  TerminalAttachResult,
  TerminalViewBinding,
  TerminalViewRef,
} from '#common/terminal/views.ts'
import type { UsageEventName } from '#contract/usage-events.ts'
import type { DirectoryListing, PathFacts } from './directories.ts'
import type { AttachmentUploadInput, FileRange, FileWindow } from './file-bytes.ts'
import type { AutomationSignatures } from './signatures/automations.ts'
import type { BranchSyncSignatures } from './signatures/branch-sync.ts'
import type { CatalogSignatures } from './signatures/catalog.ts'
import type { ChangesSignatures } from './signatures/changes.ts'
import type { DeepLinkSignatures } from './signatures/deep-links.ts'
import type { DiscoverySignatures } from './signatures/discovery.ts'
import type { TaskSearchSignatures } from './signatures/task-search.ts'
import type { FileWatchSignatures } from './signatures/file-watch.ts'
import type { HostSignatures } from './signatures/host.ts'
import type { GitWriteSignatures } from './signatures/git-writes.ts'
import type { AgentAccountSignatures } from './signatures/agent-accounts.ts'
import type { AccountSignatures } from './signatures/account.ts'
import type { AgentCatalogueSignatures } from './signatures/agent-catalogue.ts'
import type { OnboardingSignatures } from './signatures/onboarding.ts'
import type { RepoCommandSignatures } from './signatures/repo-commands.ts'
import type { ProviderActionSignatures } from './signatures/provider-actions.ts'
import type { InventorySignatures } from './signatures/inventories.ts'
import type { ProviderReadSignatures } from './signatures/provider-reads.ts'
import type { CopilotDeviceAuthSignatures } from './signatures/copilot-device-auth.ts'
import type { McpServerSignatures } from './signatures/mcp-servers.ts'
import type { RemoteAccessSignatures } from './signatures/remote-access.ts'
import type { SessionSignatures } from './signatures/sessions.ts'
import type { TerminalAgentSignatures } from './signatures/terminal-agents.ts'
import type { TaskSharingSignatures } from './signatures/task-sharing.ts'
import type { TaskSignatures } from './signatures/tasks.ts'
import type { TaskContentSignatures } from './signatures/task-content.ts'
import type { TrackedPathSignatures } from './signatures/tracked-paths.ts'
import type { WorktreeSignatures } from './signatures/worktrees.ts'

/**
 * What a method takes and answers, by its dotted name; handlers and clients are checked against it. A method without a
 * line here takes the arguments that its table names (see `ArgumentTypes`) and answers `unknown`. No handler
 * can be written for it: whoever builds one adds the line, in the file of its area under `signatures`.
 *
 * Over HTTP an argument of a GET arrives as text, and a missing one as null: types of such arguments say so.
 */
export interface RequestSignatures
  extends
    AccountSignatures,
    AgentAccountSignatures,
    AutomationSignatures,
    BranchSyncSignatures,
    DeepLinkSignatures,
    ProviderReadSignatures,
    CatalogSignatures,
    AgentCatalogueSignatures,
    RepoCommandSignatures,
    RemoteAccessSignatures,
    ChangesSignatures,
    DiscoverySignatures,
    FileWatchSignatures,
    TaskSearchSignatures,
    GitWriteSignatures,
    HostSignatures,
    InventorySignatures,
    OnboardingSignatures,
    ProviderActionSignatures,
    TaskSharingSignatures,
    TaskSignatures,
    TaskContentSignatures,
    TrackedPathSignatures,
    WorktreeSignatures,
    CopilotDeviceAuthSignatures,
    McpServerSignatures,
    TerminalAgentSignatures,
    SessionSignatures {
  'agent.startSession': (request: FromPage<StartSessionRequest>) => StartSessionResult
  'agent.startPanelSession': (request: StartSessionRequest & { location?: unknown }) => StartSessionResult
  'agent.sendPrompt': (...args: [...PromptArguments, delivery?: string]) => void
  'agent.answerRequest': (sessionId: string, requestId: string, answer: RequestAnswer) => 'answered' | 'already-decided'
  /** Null once the request is answered. */
  'agent.getPendingRequestDetail': (sessionId: string, requestId: string) => PendingRequestDetail | null
  'agent.listAdapters': () => AgentListEntry[]
  'agent.checkAdapters': () => AgentListEntry[]
  'agent.listSessions': () => SessionRecord[]
  'agent.listTaskSessions': (taskId: string) => SessionRecord[]
  'agent.interruptAndSend': (...args: PromptArguments) => void
  'agent.sendReviewReply': (input: ReviewReplyInput) => void
  'agent.stopSubagent': (
    sessionId: string,
    toolCallId: string,
    name: string,
  ) => { outcome: 'requested' | 'stopped' | 'not-running' }
  /** `retried` is false when there is no failed turn. */
  'agent.retryTurnNow': (sessionId: string) => { retried: boolean }
  'agent.keepRetryingTurn': (sessionId: string) => { armed: boolean }
  'agent.continueSessionAs': (
    sessionId: string,
    accountId: string | null,
    options?: { stopLiveWork?: boolean; resumeWork?: boolean; trigger?: string },
  ) => { releasedHeldPrompts: number }
  'agent.discardImportedSession': (sessionId: string) => { deletedTaskId?: string } | undefined
  'agent.stopBackgroundTask': (sessionId: string, taskId: string) => boolean
  /** `outcome` says how the person reacted to the offer. */
  'agent.settleUiOffer': (sessionId: string, offerId: string, outcome: string) => void
  /** This call is always refused. */
  'agent.resetSession': (sessionId: string) => never
  'agent.listPendingApprovals': () => PendingApproval[]
  'agent.resolveApproval': (
    approvalId: string,
    decision: 'approve' | 'deny',
    grant?: ApprovalGrantScope,
    choice?: ApprovalChoice,
  ) => ApprovalAnswer
  'agent.listApprovalGrants': () => AlwaysGrant[]
  'agent.listArchived': (worktreePath: string, taskId?: string | null) => ArchivedSession[]
  'agent.listArchivedForTask': (taskId: string) => ArchivedSession[]
  /** The archived sessions without a task, except for the assistant's chats. */
  'agent.listLooseArchived': () => ArchivedSession[]
  'agent.listArchivedPanelChats': () => ArchivedSession[]
  'agent.getSessionHistory': (
    sessionId: string,
    since?: SessionHistorySince,
    options?: HistoryBudget,
  ) => SessionHistoryPage
  'agent.getSessionHistoryEarlier': (sessionId: string, before: SessionHistoryEarlier) => SessionHistoryPage
  'agent.getSessionHistoryAround': (
    sessionId: string,
    request: { around?: SessionHistoryAround; later?: SessionHistoryAround } & HistoryBudget,
  ) => SessionHistoryPage
  'agent.getSubagentHistory': (
    sessionId: string,
    toolCallId: string,
    cursor?: SessionHistoryEarlier,
    budget?: HistoryBudget,
  ) => SessionHistoryPage
  'agent.readTranscriptFileWindow': (sessionId: string, request: FileWindowRequest) => TranscriptFileWindow
  'agent.searchTranscripts': (request: TranscriptSearchRequest) => TranscriptSearchPage
  'agent.searchTranscriptMatches': (request: SessionMatchesRequest) => SessionMatches
  'agent.transcriptSearchOpened': () => TranscriptSearchStatus
  'agent.transcriptSearchStatus': () => TranscriptSearchStatus
  'agent.searchSessionTranscript': (sessionId: string, query: string) => InSessionMatches
  'agent.uploadAttachment': (
    input: AttachmentUploadInput,
    options?: { onProgress?: (fraction: number) => void },
  ) => PromptAttachment
  'agent.uploadAttachmentFromPath': (input: AttachmentUpload & { path: string }) => PromptAttachment

  'app.readFile': (path: string, range: FileRange) => FileWindow
  'app.readFileForPreview': (path: string, range: FileRange) => FileWindow
  'app.listReviewItems': (taskId: string) => ReviewItem[]
  'app.createReviewItem': (input: NewReviewItem) => ReviewItem
  'app.updateReviewItemBody': (taskId: string, id: string, body: string) => ReviewItem
  /**
   * Attaches review items to a prompt. Items that were sent can be attached again when they are taken back from the
   * prompt with which they were sent.
   */
  'app.attachReviewItems': (taskId: string, ids: string[], sessionId: string, reclaimPromptId?: string) => void
  'app.deleteReviewItems': (taskId: string, ids: string[]) => void
  'app.detachReviewItems': (taskId: string, ids: string[]) => void
  'app.resolveReviewItems': (taskId: string, ids: string[]) => void
  'app.reopenReviewItems': (taskId: string, ids: string[]) => void
  'app.markReviewItemUnread': (taskId: string, id: string) => void
  /** Marks the replies up to this time as read. The time is in milliseconds. */
  'app.markReviewItemsRead': (taskId: string, ids: string[], upTo: number) => void
  /** Null when there is no draft. */
  'app.getEditorDraft': (scope: string, scopeId: string, field: string) => string | null
  /**
   * `base` is the text from which the writer started. When the back end has another one by now, it keeps that one and
   * answers it; otherwise it answers null. Without a `base`, the draft is replaced in any case.
   */
  'app.setEditorDraft': (
    scope: string,
    scopeId: string,
    field: string,
    content: string | null,
    base?: string,
  ) => string | null
  'app.listTaskDrafts': (taskId: string) => TaskDraftRecord[]
  'app.getTaskDraft': (taskId: string, draftId: string) => TaskDraftRecord | null
  /** `baseRev` is the revision from which the writer started; null when they know of none. */
  'app.putTaskDraft': (taskId: string, draftId: string, draft: TaskDraft, baseRev: number | null) => PutTaskDraftResult
  'app.deleteTaskDraft': (taskId: string, draftId: string, baseRev: number | null) => DeleteTaskDraftResult
  'app.getLogPath': () => string
  'app.clearLog': () => void
  'app.dismissNotice': (noticeId: string) => void
  'app.getSettings': () => { key: string; value: string }[]
  /** The value is JSON text, except for the few keys of `isPlainTextSetting`. */
  'app.setSetting': (key: string, value: string) => void
  'app.clearSetting': (key: string) => void
  'app.getConnectionRole': () => ConnectionRole
  'app.getHomeDirectory': () => string
  /** Lists a folder. Without a path, this is the person's home folder. */
  'app.listDirectory': (path?: string | null) => DirectoryListing
  /** Relative paths start at `baseDir`, or at the person's home folder. */
  'app.statPaths': (paths: string[], baseDir?: string) => PathFacts[]
  'app.recordRendererError': (payload: unknown) => void
  'app.track': (event: UsageEventName, data?: Record<string, unknown>) => void

  'terminal.list': () => ListedTerminal[]
  'terminal.start': (request: FromPage<PageTerminalStart>) => { terminalId: string }
  'terminal.sendInput': (terminalId: string, input: string) => void
  'terminal.resize': (terminalId: string, cols: number, rows: number) => void
  /** Answers the text to type into the terminal. */
  'terminal.stageAttachments': (terminalId: string, attachments: PromptAttachment[]) => { text: string }
  'terminal.getBuffer': (terminalId: string) => string
  'terminal.getProtocol': () => TerminalProtocolInfo
  /** The programs that would end with the terminals of these places. */
  'terminal.listBusy': (places: TerminalPlaces) => BusyTerminal[]
  'terminal.probeBusy': (terminalId: string) => TerminalBusyProbe
  'terminal.getTerminalProgramStatus': (terminalId: string) => ProgramStatusRecord[]
  'terminal.close': (terminalId: string, options?: { force?: boolean }) => void
  'terminal.attachView': (terminalId: string, request: TerminalAttachRequest) => TerminalAttachResult
  'terminal.renewView': (view: TerminalViewRef) => TerminalViewBinding
  'terminal.resumeProducer': (view: TerminalViewRef, nextSeq: number) => void
  'terminal.setViewAnswering': (view: TerminalViewRef, answering: boolean, cursor?: ReplayCursor) => void
  'terminal.closeView': (view: TerminalViewRef) => void
  'terminal.claimGeometry': (
    view: TerminalViewRef,
    cols: number,
    rows: number,
    ifVacant?: boolean,
  ) => TerminalActionReceipt
  'terminal.applyAction': (action: TerminalActionRequest) => TerminalActionReceipt
  'terminal.reconcileAction': (request: TerminalActionRequest) => TerminalActionReceipt
  'terminal.viewAttached': (terminalId: string) => void
  'terminal.viewDetached': (terminalId: string) => void

  'insights.status': () => InsightsStatus
  'insights.listMetrics': () => MetricDescriptor[]
  'insights.metric': (request: MetricRequest) => MetricAnswer
  /** Null for a task about which the insights know nothing. */
  'insights.taskRelations': (taskId: string) => TaskFamilyRecord | null
  'insights.sessionLinks': (sessionId: string) => SessionLinks | null
  'insights.recordActionFired': (action: ActionFired) => void
  'insights.refresh': () => void
  'insights.clear': () => void
}

/**
 * The types of arguments that mean the same in every method that has them. An argument that is not listed is `unknown`.
 */
export type ArgumentTypes = Record<TextArgument, string> &
  Record<TextListArgument, string[]> & {
    /** Null or absent for the agent's default account. */
    accountId?: string | null
  }

type TextArgument =
  | 'adapterId'
  | 'approvalId'
  | 'attemptId'
  | 'bindingId'
  | 'callerId'
  | 'configId'
  | 'connectionId'
  | 'deviceId'
  | 'draftId'
  | 'editorId'
  | 'filePath'
  | 'flowId'
  | 'folderPath'
  | 'grantId'
  | 'id'
  | 'itemId'
  | 'leaseId'
  | 'loginId'
  | 'methodId'
  | 'modeId'
  | 'name'
  | 'noteId'
  | 'noticeId'
  | 'offerId'
  | 'organizationId'
  | 'passphrase'
  | 'path'
  | 'promptId'
  | 'providerId'
  | 'repoId'
  | 'repoPath'
  | 'requestId'
  | 'resourceId'
  | 'restoreId'
  | 'rootPath'
  | 'runId'
  | 'sessionId'
  | 'sourceId'
  | 'taskId'
  | 'terminalId'
  | 'text'
  | 'tokenId'
  | 'toolCallId'
  | 'usageId'
  | 'viewId'
  | 'worktreeId'
  | 'worktreePath'

type TextListArgument = 'ids' | 'paths' | 'promptIds' | 'providerIds' | 'repoIds' | 'taskIds' | 'worktreeIds'

/** A request to start something that runs in a terminal. Pages add how they are connected. */
type FromPage<Request> = Request & { connectionTransport?: unknown }

type PromptArguments = [
  sessionId: string,
  prompt: string,
  attachments?: PromptAttachment[],
  promptId?: string,
  reviewItemIds?: string[],
]

export interface ReviewReplyInput {
  taskId: string
  itemId: string
  sessionId: string
  body: string
  promptId: string
  seenUpTo?: number
}

/** The person's answer to a request for which an agent waits. */
export type RequestAnswer =
  | { kind: 'permission'; optionId: string; cacheForSession?: boolean }
  /** The keys of `answers` are the texts of the questions. */
  | { kind: 'question'; decision: { kind: 'answer'; answers: QuestionAnswers } | { kind: 'decline' } }
  | { kind: 'plan'; decision: { kind: 'accept' } | { kind: 'reject'; feedback?: string } }

export type QuestionAnswers = Record<string, string | string[]>

interface HistoryBudget {
  budgetBytes?: number
}
