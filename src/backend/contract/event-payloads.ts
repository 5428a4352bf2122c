/*
 * Maps event names to the types of the data they carry, so that code which sends or handles an
 * event by name can be checked by the compiler. It holds types alone, so nothing here exists at
 * run time and a received value is not checked against it. The main interface takes in the session
 * events by extension and adds the rest itself. Small shared shapes for warnings, written issues
 * and bare signals are combined into the payloads that need them. The catalogue in `events.ts` is
 * checked against the same keys, so a name added or removed here has to change there too.
 */
import type { AiTrigger, LaunchedTaskEntry } from '#common/automations/automation.ts'
import type { TunnelState } from '#common/remote-access/tunnel.ts'
import type { SleepBlockingStatus } from '#common/settings/sleep-blocking.ts'
import type { TaskShareImportProgress } from '#common/sharing/task-share.ts'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { AdapterUpdateStatus } from '#common/agents/installs.ts'
import type { AdapterAuthChange, SignInAddress, SignInFlowIdentity, SignInFlowOutcome } from '#common/agents/sign-in.ts'
import type { UsageResult } from '#common/agents/usage.ts'
import type { CapabilityWireRecord } from '#common/agents/capabilities.ts'
import type { McpLogin } from '#common/agents/mcp-servers.ts'
import type { ObservedWarnings, ProviderWarning } from '#common/providers/coverage/provider-warnings.ts'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import type { IssuePage } from '#common/providers/read-answers.ts'
import type { AllVisibleToken, TodoReadHealth } from '#common/providers/read-health.ts'
import type { VisibilitySnapshot } from '#common/providers/visibility/visibility-snapshot.ts'
import type { AuthChange, AuthState } from '#common/account/auth-state.ts'
import type { BatchUpdateRun } from '#common/git/batch-update.ts'
import type { SyncProgress } from '#common/git/branch-sync.ts'
import type { GitChangedEvent } from '#common/git/change-scopes.ts'
import type { PassphraseRequestedEvent } from '#common/git/signing.ts'
import type { WorktreeInspection } from '#common/git/worktree-inventory.ts'
import type { WorktreeSignals } from '#common/git/worktree-summary.ts'
import type { MovedWorktree, WorktreeDeleteFailedEvent, WorktreeEntry } from '#common/git/worktrees.ts'
import type { BrowserCall } from '#common/browser/operations.ts'
import type { PageRequest, SettingApplyRequest, UiRequest } from '#common/page-requests/page-requests.ts'
import type { ApprovalChange } from '#common/approvals/approval.ts'
import type { ImportRun } from '#common/onboarding/import.ts'
import type { FsResourceRecord, RepoRecord, TrustedFolder } from '#common/repositories/catalog.ts'
import type { CommandsExecutedEvent, StartedCommandRun } from '#common/repositories/commands.ts'
import type { SessionEventPayloads } from '#common/session/events.ts'
import type { ShownSubmissionAttempt } from '#common/session/session-requests.ts'
import type { SnippetRun } from '#common/session/snippet-run.ts'
import type { CleanupFailure } from '#common/tasks/cleanup.ts'
import type { TaskLaunchPhaseEvent, TaskSpawnFailedEvent } from '#common/tasks/launch.ts'
import type { DashboardView, Project, TaskGroup, TaskOrderKeys } from '#common/tasks/organising.ts'
import type { StoredTaskStage } from '#common/tasks/task-stages.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import type { ProgramStatusSummary } from '#common/terminal/program-status.ts'
import type { TerminalRecord } from '#common/terminal/records.ts'
import type { TerminalOutputFrame } from '#common/terminal/views.ts'
import type { TranscriptSearchStatus } from '#common/transcript-search/records.ts'

/** The warnings from a read of the providers. */
interface Warned {
  /**
   * This can be a whole payload, as in `pull-requests-changed`, or one part of a larger one, as in
   * `issues-changed`, which adds `pagePublished`. A member added here therefore reaches every
   * event built on `Warned`. The list is required, so a read without warnings is told by an empty
   * array and not by a missing member.
   */
  warnings: readonly ProviderWarning[]
}

/** An event that only says that something changed. */
export type Signal = Record<string, never>

/**
 * Names one numbered item on GitHub. All three members are needed together, because numbers are
 * counted per repository: number 12 exists in many repositories at once. The shape is also used
 * for issues, through `GitHubIssueWritten`.
 */
interface PullRequestCoordinate {
  /**
   * The account part of the pair `owner/repo`. Two owners can have repositories of the same name,
   * so `repo` should not be used as a key without it.
   */
  owner: string
  /**
   * The bare repository name, since the owner has a member of its own.
   */
  repo: string
  /**
   * The number people see after the `#`, which is not the node id that `GitHubIssueWritten`
   * carries beside it.
   */
  number: number
}

/**
 * Describes one written issue, both for `github-issue-written` and, next to a `domain`, for
 * `github-enterprise-issues-changed`. `Partial` makes owner, repo and number optional one by one,
 * so the type does not promise that they come together. Check all three before building a
 * coordinate from them.
 */
interface GitHubIssueWritten extends Partial<PullRequestCoordinate> {
  /**
   * The one required member. A reader that gets no coordinate still has this id to find the issue
   * by.
   */
  nodeId: string
  /** The id of the issue that was known before, when the write found another one. */
  expectedNodeId?: string
  /**
   * Absent and `false` are both allowed, so test whether it is true and not whether the member
   * exists. The catalogue entry says that on deletion the event tells of the retired node, so the
   * issue should then not be handled as a live one.
   */
  deleted?: boolean
  /**
   * Complete whenever it is there: unlike the optional owner, repo and number of the issue itself,
   * this nested coordinate cannot be given in part.
   */
  previous?: PullRequestCoordinate
}

/**
 * What each event of the catalogue carries. A payload (or a member) is `unknown` until the package that emits it names
 * its type here.
 */
export interface BackendEventPayloads extends SessionEventPayloads {
  'repos-changed': readonly RepoRecord[]
  'fs-resources-changed': readonly FsResourceRecord[]
  'trusted-folders-changed': readonly TrustedFolder[]
  'settings-changed': readonly { key: string; value: string }[]
  'setting-apply-request': SettingApplyRequest
  'ui-request': UiRequest
  'browser-request': PageRequest<BrowserCall>
  'worktrees-changed': { repoPath: string; worktrees: readonly WorktreeEntry[] }
  'worktree-inventory-inspected': WorktreeInspection
  'projects-changed': readonly Project[]
  'dashboard-views-changed': readonly DashboardView[]
  'task-groups-changed': readonly TaskGroup[]
  'dashboard-view-task-order-changed': { viewId: string; keys: TaskOrderKeys }
  'tasks-changed': readonly TaskSummary[]
  'task-rows-changed': readonly TaskSummary[]
  'task-stages-changed': readonly StoredTaskStage[]
  'task-context-changed': { taskId: string }
  'review-items-changed': { taskId: string }
  'task-context-pending-changed': { taskId: string }
  'task-start-failures-changed': { taskId: string }
  'task-resources-changed': { taskId: string }
  /** `failure` says why the model suggested no name. It is told once, until the reason changes. */
  'task-name-generating': { taskId: string; active: boolean; failure?: string }
  'task-cleanup-failed': { taskName: string; failures: readonly CleanupFailure[] }
  'worktree-moved': MovedWorktree
  'worktree-delete-failed': WorktreeDeleteFailedEvent
  'terminal-override-blocked': unknown
  'pr-branch-diverted': { repoId: string; repoPath: string; branch: string; divertedTo: string }
  'branch-fetch-refused': { repoId: string; branch: string; reason: string }
  'session-archive-failed': { sessionId: string; message: string }
  'session-end-unconfirmed': { sessionId: string; taskId: string | null; label: string; pid: number | null }
  'notice-dismissed': { noticeId: string }
  'terminal-submission-recovery-changed': { sessionId: string; attempts: readonly ShownSubmissionAttempt[] }
  'archived-sessions-changed': unknown
  'approvals-changed': { changes: readonly ApprovalChange[] }
  'approval-grants-changed': unknown
  'adapter-capabilities-changed': { adapterId: string; record: CapabilityWireRecord }
  'agent-defaults-changed': { adapterId: string }
  'repo-commands-changed': { adapterId: string; cwd: string }
  'adapters-changed': unknown
  'claude-accounts-changed': ListedAgentAccount[]
  'git-changed': GitChangedEvent
  'worktree-signals-changed': { worktreePath: string; signals: WorktreeSignals }
  'worktree-gone': { worktreePath: string }
  'auth-changed': AuthChange
  'auth-credential-rejected': AuthState
  'provider-projects-changed': { providerId: ProviderId }
  'providers-changed': { providers: readonly ProviderSummary[] }
  'provider-visibility-changed': VisibilitySnapshot & { allVisibleDropToken?: number }
  'todo-read-health-changed': TodoReadHealth
  'account-changed': { reason: string }
  'experiment-arms-changed': Record<string, string>
  'ai-credits-changed': Signal
  'assigned-issues-page-changed': IssuePage
  'issues-changed': Warned & { pagePublished?: true }
  'all-visible-issues-changed': { dropToken: AllVisibleToken }
  'all-visible-issues-auth-verdict': Warned & { probedProviderIds: ProviderId[]; readToken: AllVisibleToken }
  'pull-requests-changed': Warned
  'repo-pull-requests-changed': Signal
  'repo-issues-changed': Signal
  'github-issues-invalidated': { deletedNodeId?: string }
  'github-pull-request-written': { coordinate?: PullRequestCoordinate }
  'github-issue-written': GitHubIssueWritten
  'github-enterprise-issues-changed': { domain: string; issue: GitHubIssueWritten }
  'closed-pull-requests-changed': Warned
  'provider-correlations-changed': Signal
  'provider-warnings-changed': ObservedWarnings
  'provider-warnings-observed': Warned & {
    /**
     * Any string is accepted here, so the compiler will not catch a misspelt source or one that a
     * reader does not know.
     */
    source: string
    signIn: TodoReadHealth['signIn']
    /**
     * Optional here, while `all-visible-issues-auth-verdict` requires a token of the same type.
     * Handle the missing case before comparing it with another token.
     */
    readToken?: AllVisibleToken
  }
  'providers-partially-refreshed': unknown
  'editor-draft-changed': { scope: string; scopeId: string; field: string }
  'task-draft-changed': { taskId: string; draftId: string }
  'command-started': StartedCommandRun
  'snippet-run-changed': SnippetRun
  'command-ready': { runId: string }
  'commands-executed': CommandsExecutedEvent
  'gpg-passphrase-requested': PassphraseRequestedEvent
  'gpg-passphrase-cancelled': { sessionId: string; originatorId: string; reason: string }
  'terminal-output': unknown
  'terminal-output-v2': TerminalOutputFrame
  'terminal-geometry-changed': {
    /**
     * Other terminal events also name their terminal by a `terminalId`, but this payload carries
     * the incarnation with it. Keep the two together when matching the event to a view.
     */
    terminalId: string
    /**
     * A string, unlike the numeric `version` of the program-status and foreground events. It can
     * be compared for equality, but nothing in its type gives it an order.
     */
    incarnation: string
    /**
     * Width in character cells, not pixels. It travels with `rows`, so a reader can apply one
     * resize and need not pass through a size with the new width and the old height.
     */
    cols: number
    /**
     * Height in character cells. Both dimensions are required even when the event was raised for a
     * change of control alone.
     */
    rows: number
    /**
     * Required but nullable: the sender has to state it each time, and a reader must expect that
     * no view is named. The catalogue uses this event for the hand-off of control as well as for
     * resizing, so a payload with an unchanged size can still matter.
     */
    controlViewId: string | null
  }
  'terminal-state-changed': TerminalRecord
  /** All terminals, not only those that changed. */
  'terminals-changed': readonly ListedTerminal[]
  'terminal-reveal-requested': { taskId: string; terminalId: string }
  'terminal-close-abandoned': { terminalId: string; taskId: string | null; label: string; pid: number | null }
  'terminal-program-status-changed': { terminalId: string; summary: ProgramStatusSummary; version: number }
  /** `foreground` is null while the shell waits for a command. */
  'terminal-foreground-changed': { terminalId: string; foreground: string | null; version: number }
  'agent-install-started': { adapterId: string; methodId: string }
  'agent-install-output': { adapterId: string; chunk: string }
  'agent-install-complete': { adapterId: string; methodId: string; exitCode: number }
  'agent-install-failed': { adapterId: string; methodId: string; message: string; cancelled?: true }
  'agent-upgrade-started': { adapterId: string }
  'agent-upgrade-complete': { adapterId: string; exitCode: number }
  'agent-upgrade-failed': { adapterId: string; message: string; cancelled?: true }
  'adapter-auth-changed': AdapterAuthChange
  'mcp-servers-changed': { adapterId: string; cwd: string | null; accountId: string | null }
  'mcp-login-changed': McpLogin
  'task-session-spawn-failed': TaskSpawnFailedEvent
  'task-launch-phase': TaskLaunchPhaseEvent
  'task-sign-in-wait-cancelled': { taskId: string }
  'copilot-device-auth-state': {
    /**
     * Ties the states of one sign-in together. Compare it with the flow that is being shown, so
     * that a late state of an earlier attempt does not change the current one.
     */
    flowId: string
    /**
     * `pending` leaves the flow open, while `success` and `failed` are its two outcomes. The event
     * is a `control` one, which no read gives again, so a missed outcome cannot be fetched later.
     */
    state: 'pending' | 'success' | 'failed'
    /**
     * The type does not tie this to `failed`, so a failure may come without a reason and needs a
     * text of its own for that case.
     */
    failureReason?: string
  }
  'adapter-sign-in-url': SignInAddress
  'adapter-sign-in-complete': SignInFlowIdentity & SignInFlowOutcome
  'adapter-updates-changed': AdapterUpdateStatus[]
  'notification-clicked': unknown
  'agent-usage-updated': { adapterId: string; accountId: string | null; result: UsageResult }
  'tunnel-state-changed': TunnelState
  'tunnel-devices-changed': Signal
  'sync-progress': SyncProgress
  'sync-status-changed': { repoPath: string; branch: string }
  'sync-batch-progress': BatchUpdateRun
  'import-run-progress': ImportRun
  'sleep-blocking-status-changed': SleepBlockingStatus
  'file-changed': {
    /**
     * The key of the event: the catalogue describes it as one settled change of a watched file,
     * keyed by path.
     */
    path: string
    /**
     * Look at this first. Size and time below are required numbers even when it is `false`, and
     * they then describe no present file.
     */
    exists: boolean
    /**
     * Counts bytes, which differs from the length of the text: "é" is one character but two bytes
     * in UTF-8.
     */
    sizeBytes: number
    /**
     * Milliseconds, as in the file stats of Node, where the value can have a fraction. Do not rely
     * on it being a whole number.
     */
    mtimeMs: number
    /** The session that wrote the file; null when no agent session did. */
    changedBySessionId: string | null
    /** Whether a `git-changed` was announced for the same write. */
    gitAnnounced: boolean
  }
  'user-themes-changed': Signal
  'insights-changed': Signal
  'transcript-search-changed': TranscriptSearchStatus
  'catalog-remotes-changed': Signal
  'ai-triggers-changed': { triggers: readonly AiTrigger[] }
  'ai-trigger-launches-changed': { launches: readonly LaunchedTaskEntry[] }
  'task-shares-changed': Signal
  'task-share-import-progress': TaskShareImportProgress
  'automation-runs-changed': Signal
}
