/*
 * Builds, when the module loads, one table that gives every outgoing event its class and its
 * delivery rules. Small helper functions make the entries: the one for readable state turns lists
 * of cached reads into ordered recovery steps, the others only set a class and the defaults. The
 * table is checked against the payload types, so an event needs both a payload and an entry before
 * the code compiles. The event names, the run-time check of a name and the union of recovery
 * families are all derived from the table and need no upkeep. Nothing here sends an event; the
 * entries are data for the code that does.
 */
import type { BackendEventPayloads } from './event-payloads.ts'

export type { BackendEventPayloads } from './event-payloads.ts'

/**
 * The class of an event. `state` can be read again, `control` is a one-time fact or request that no read gives again,
 * and the other two are streams with a numbering of their own.
 */
export type EventClass = 'state' | 'control' | 'terminal-output' | 'session-stream'

/**
 * Which cached reads are repeated, from the fewest to the most: those in use, those whose last answer was empty, or
 * all.
 */
export type RecoveryOperation = 'refetch-active' | 'refetch-refused' | 'refetch-all'

/** One family of the pages' cached reads, which a client reads again after it missed an event. */
export interface RecoveryStep<Family extends string = string> {
  /**
   * Typed by `Family` and not by plain `string`, so the literal name given in the table survives
   * in the type. `RecoveryFamily` collects its members from here.
   */
  queryKey: Family
  /**
   * Belongs to the one family of this step, so a single event can ask for different treatment of
   * different families. After a missed `repos-changed`, for example, `repos` is read again whether
   * in use or not, but `gitRemotes` only where it is in use.
   */
  operation: RecoveryOperation
}

/** How a client catches up when the event has no recovery steps. */
export type EventRecovery = 'settings' | 'self-healing' | 'terminal-list' | 'host-themes'

/**
 * The part that all classes of event share. The optional members are absent unless an entry sets
 * them, and the flags among them have the type `true`, so there is one way to say no: leave the
 * member out. `orderedAfterTerminalOutput` and `why` are present on every entry, the first because
 * the helpers fill in `false`.
 */
interface DeliveryRules {
  /** Whether a client gets the event only after all terminal output that was queued for it before. */
  orderedAfterTerminalOutput: boolean
  /**
   * Not limited to state events, and not an alternative that excludes steps.
   * `terminal-state-changed` is a `control` event with `terminal-list`, and `user-themes-changed`
   * has both recovery steps and `host-themes`. Some state events, such as `issues-changed`, have
   * neither, so code that reads the table must accept a missing value.
   */
  recoverBy?: EventRecovery
  /** `settings-readers` are the clients that may call `app.getSettings`. */
  forAudience?: 'settings-readers'
  /** Set when the event travels over the desktop's send channel only, never to a WebSocket client. */
  ipcOnly?: true
  /** Set when the event goes to the owner's clients only. */
  ownerOnly?: true
  /** Why the entry is classified as it is; for maintainers, never sent or shown. */
  why: string
}

/**
 * The parameter keeps the exact family names of one entry. Its default of `string` gives the wide
 * form used in `EventSpec`, to which every narrower entry can be assigned, because the families
 * are only read and never written through this type.
 */
export interface StateEventSpec<Family extends string = string> extends DeliveryRules {
  /**
   * The tag that tells the two kinds of entry apart. Once it is compared with `'state'`, the
   * compiler allows `droppable` to be read.
   */
  class: 'state'
  /** False when the event must be delivered. Otherwise a slow client may miss it, and runs these steps. */
  droppable: false | { recovery: readonly RecoveryStep<Family>[] }
}

/**
 * Has no `droppable` member at all, because what these events carry cannot be fetched again by
 * repeating a cached read. The test of this table also checks that no such entry gains the member
 * at run time.
 */
export interface OtherEventSpec extends DeliveryRules {
  /**
   * Derived by exclusion, so a class added to `EventClass` lands here by itself, without
   * `droppable`. A new class whose events can be read again would need a type of its own.
   */
  class: Exclude<EventClass, 'state'>
}

/**
 * Use this wide form to walk over the table without caring for single names, as the test does. The
 * type of `EventCatalog` itself is narrower and keeps what each entry was given.
 */
export type EventSpec = StateEventSpec | OtherEventSpec

/**
 * What an entry may override. `why` is left out because the helpers take it as their first
 * argument and spread the rules last: a `why` in the rules would silently replace that argument.
 */
type Rules = Partial<Omit<DeliveryRules, 'why'>>

/**
 * The families to read again: `whole` ones whether in use or not, `refused` ones only where the last answer was empty.
 */
interface Recovery<Family extends string> {
  /**
   * Becomes `refetch-all`. It is the widest of the three, so a family listed here needs no second
   * mention under `active` or `refused`, and the test of the table rejects one.
   */
  whole?: readonly Family[]
  /**
   * Becomes `refetch-active`. Cached answers that nothing uses at that moment are not repeated by
   * such a step, which keeps the catch-up small for entries with many families, such as
   * `git-changed`.
   */
  active?: readonly Family[]
  /**
   * Becomes `refetch-refused`. One entry uses it: `providers-changed` names `providerImageRoot`,
   * so answers that were empty are asked for again after a connection changed, while images that
   * were found are not loaded anew.
   */
  refused?: readonly Family[]
}

/**
 * Makes an entry for state that can be read again. Pass `false` as the recovery when the event
 * must be delivered; pass the lists when a slow client may miss it. The `const` type parameter
 * infers the literal names from the arrays, so the caller needs no `as const` for `RecoveryFamily`
 * to see them. An empty object compiles but is not the same as `false`: it yields a droppable
 * event with no steps, which the test rejects.
 */
function state<const Family extends string = never>(
  why: string,
  recovery: Recovery<Family> | false,
  rules?: Rules,
): StateEventSpec<Family> {
  // Pairs every family of one list with the same operation. The default empty array lets an entry
  // leave out any of the three lists, which then adds no steps.
  const steps = (families: readonly Family[] = [], operation: RecoveryOperation) =>
    families.map((queryKey) => ({ queryKey, operation }))
  // `false` passes through `&&` unchanged, and an object is replaced by its steps. They come in a
  // fixed order: `whole`, `active`, `refused`. For `repos-changed` that gives four steps: `repos`
  // with `refetch-all`, then `gitRemotes`, `taskResourcesRoot` and `worktreeInventory` with
  // `refetch-active`. A family named in two lists would appear twice, as nothing is merged here.
  const droppable = recovery && {
    recovery: [
      ...steps(recovery.whole, 'refetch-all'),
      ...steps(recovery.active, 'refetch-active'),
      ...steps(recovery.refused, 'refetch-refused'),
    ],
  }
  // The rules are spread last so that they can replace the default `false`, as `terminals-changed`
  // does to be ordered after terminal output. With the spread placed first, the default would win
  // and that event could overtake output queued before it. Spreading `undefined` adds nothing, so
  // an entry without rules is fine.
  return { class: 'state', droppable, orderedAfterTerminalOutput: false, why, ...rules }
}

/**
 * Takes its arguments in two steps: the class first, which gives a helper for that class, then the
 * reason and rules of one entry. The table can so name the class by the helper it calls. The
 * result has no `droppable`, and as in `state` the rules come last to override the default order.
 */
const eventOf =
  (eventClass: OtherEventSpec['class']) =>
  (why: string, rules?: Rules): OtherEventSpec => ({
    class: eventClass,
    orderedAfterTerminalOutput: false,
    why,
    ...rules,
  })

/**
 * This helper and the two below are constants that the table calls while the module loads, so they
 * must stay above it. Moved below, they would throw on first use; `state` is a function
 * declaration and would not. Use `control` for what a client cannot ask for later, such as a
 * one-shot notice.
 */
const control = eventOf('control')
/**
 * Entries of this class leave `orderedAfterTerminalOutput` at `false`: they are the output that
 * other events wait for, as `terminal-geometry-changed` does.
 */
const terminalOutput = eventOf('terminal-output')
/**
 * Used for `session-update` alone, which overrides the default and waits for queued terminal
 * output. The events that restart such a stream, `session-history-changed` and `session-reset`,
 * are `control` events with the same ordering.
 */
const sessionStream = eventOf('session-stream')

/**
 * Every event that leaves the back end, and how it may be delivered. Both ends hold this same table. Events of the bus
 * that are not listed here stay inside the back end.
 */
export const EventCatalog = {
  'repos-changed': state('the whole repository catalogue; a removal also rewrites the resource lists of bound tasks', {
    whole: ['repos'],
    active: ['gitRemotes', 'taskResourcesRoot', 'worktreeInventory'],
  }),
  'fs-resources-changed': state('the whole folder catalogue', { whole: ['fsResources'] }),
  'trusted-folders-changed': state('the whole trusted-folder list', { whole: ['trustedFolders'] }),
  'settings-changed': state(
    'some effects of a changed setting (clearing remembered transcript positions) no read restores',
    false,
    { recoverBy: 'settings', forAudience: 'settings-readers' },
  ),
  'setting-apply-request': control('a one-shot request that a settings change waits on until a window applies it'),
  'ui-request': control('a one-shot request that one window claims within its wait'),
  'browser-request': control(
    'a one-shot request to the embedded browser pane that one desktop window answers within its wait',
    { ipcOnly: true },
  ),
  'worktrees-changed': state("one repository's whole worktree list, keyed by repository path", {
    active: ['gitWorktrees', 'prLaunchStatesBatchPrefix', 'worktreeInventory'],
  }),
  'worktree-inventory-inspected': state(
    'what one worktree inspection found, keyed by worktree id, merged into the inventory',
    { active: ['worktreeInventory'] },
  ),
  'projects-changed': state('the whole project list', { whole: ['projects'] }),
  'dashboard-views-changed': state('the whole list of saved dashboard views', { whole: ['dashboardViews'] }),
  'task-groups-changed': state('the whole task-group list', { whole: ['taskGroups'] }),
  'dashboard-view-task-order-changed': state(
    'the order keys one write set for one tab, laid over the orders of all tabs',
    { whole: ['dashboardViewTaskOrders'] },
  ),
  'tasks-changed': state('all open tasks and those that were archived last; others of the archive may be gone', {
    whole: ['tasks'],
    active: [
      'archivedTasks',
      'archivedTaskCount',
      'linkedTaskHistoryPrefix',
      'prLaunchStatesBatchPrefix',
      'worktreeCorrelationsRoot',
      'tasksForWorktreeRoot',
      'worktreeInventory',
      'taskShares',
    ],
  }),
  'task-rows-changed': state(
    'whole rows of the tasks a change named (rename, new task, archive, restore), merged by id',
    {
      whole: ['tasks'],
      active: [
        'archivedTasks',
        'archivedTaskCount',
        'linkedTaskHistoryPrefix',
        'prLaunchStatesBatchPrefix',
        'worktreeCorrelationsRoot',
        'tasksForWorktreeRoot',
        'worktreeInventory',
        'taskShares',
      ],
    },
  ),
  'task-stages-changed': state('only the stage rows one report stored, folded into stages read once', {
    whole: ['taskStages'],
  }),
  'task-context-changed': state(
    "signal: a task's context items, pending flags and dashboard text matches are read again",
    { active: ['taskContext', 'taskSessionPending', 'taskTextMatches'] },
  ),
  'review-items-changed': state("signal: a task's review comments are read again", { active: ['reviewItems'] }),
  'task-context-pending-changed': state('signal: the pending flags are read again', { active: ['taskSessionPending'] }),
  'task-start-failures-changed': state('signal: the task start failures are read again', {
    active: ['taskStartFailures'],
  }),
  'task-resources-changed': state(
    "signal: a task's resources, what derives from them and its text matches are read again",
    {
      active: [
        'taskResourcesRoot',
        'worktreeCorrelationsRoot',
        'taskIssueCorrelationsRoot',
        'taskPrCorrelationsRoot',
        'tasksForWorktreeRoot',
        'worktreeInventory',
        'taskTextMatches',
      ],
    },
  ),
  'task-name-generating': control('start and settle of automatic task naming, kept in a store without a query'),
  'task-cleanup-failed': control('one-shot error notice'),
  'worktree-moved': control('takes along what only the page holds: texts that are being written about the worktree'),
  'worktree-delete-failed': control('one-shot error notice'),
  'terminal-override-blocked': control('one-shot error notice'),
  'pr-branch-diverted': control('one-shot warning naming the branch a launch left untouched'),
  'branch-fetch-refused': control('one-shot warning that a launch began from what was fetched before'),
  'session-archive-failed': control('one-shot error notice'),
  'session-end-unconfirmed': control('one-shot warning about an agent that may outlive its session'),
  'notice-dismissed': control('closes a notice raised by a control event, in order with those events'),
  'terminal-submission-recovery-changed': state(
    'recovery attempts of a terminal submission, kept in memory and read when a session view first shows',
    false,
    { orderedAfterTerminalOutput: true, recoverBy: 'self-healing' },
  ),
  'session-update': sessionStream('one frame; a stream resumes by its cursor', {
    orderedAfterTerminalOutput: true,
    recoverBy: 'self-healing',
  }),
  'session-history-changed': control('restarts a session stream', { orderedAfterTerminalOutput: true }),
  'state-changed': control("a session's state change; drives notifications, draft retirement and resume", {
    orderedAfterTerminalOutput: true,
  }),
  'sessions-changed': control('the session list changed; also clears launch-phase and spawn-failure stores', {
    orderedAfterTerminalOutput: true,
  }),
  'archived-sessions-changed': state('signal: archived session listings are read again', {
    active: ['archivedSessions', 'taskSessions'],
  }),
  'approvals-changed': state('the pending approvals list, read whole', { whole: ['pendingApprovals'] }),
  'approval-grants-changed': state('signal: the standing approval grants are read again', {
    active: ['approvalGrants'],
  }),
  'session-reset': control('starts a new stream epoch of a session', { orderedAfterTerminalOutput: true }),
  'adapter-capabilities-changed': state("one adapter's capability record", { active: ['adapterCapabilities'] }),
  'agent-defaults-changed': state("one adapter's launch defaults per account and repository", {
    active: ['agentDefaults'],
  }),
  'repo-commands-changed': state('the command catalogue of one adapter and working folder', {
    active: ['repoAdapterCommands'],
  }),
  'adapters-changed': state('the whole agent adapter list', {
    whole: ['agentAdapters'],
    active: ['adapterUpdates', 'adapterBinaries', 'mcpServers'],
  }),
  'claude-accounts-changed': state('the whole list of Claude Code accounts', { whole: ['claudeAccounts'] }),
  'git-changed': state('signal: the reads of every changed scope, never commit-addressed ones', {
    active: [
      'gitStatus',
      'worktreeSignals',
      'gitWorktrees',
      'gitLogScopedRoot',
      'gitBranches',
      'gitStashes',
      'gitRemotes',
      'gitDiffStaged',
      'gitDiffUnstaged',
      'gitDiffWorking',
      'gitDiffBaseRoot',
      'gitFileContentsRoot',
      'gitTrackedRoot',
      'gitIgnoredEntries',
      'gitFolderHoldsIgnoredRoot',
      'gitMergeBaseRoot',
      'gitMergeTargetStateRoot',
      'prLaunchStatesBatchPrefix',
      'syncDetectRoot',
      'syncLandedRoot',
      'syncConflictPreviewRoot',
      'syncStatusRoot',
      'syncBaseCandidates',
    ],
  }),
  'worktree-signals-changed': state("one worktree's whole signals value, keyed by path", {
    active: ['worktreeSignals'],
  }),
  'worktree-gone': state("signal: every repository's worktree list is read again", { active: ['gitWorktrees'] }),
  'auth-changed': control('the signed-in identity changed; every credential-scoped cache is cleared'),
  'auth-credential-rejected': state('the account credential was refused; the verdict is part of the auth state', {
    whole: ['authState'],
  }),
  'provider-projects-changed': state('provider project discovery changed', {
    active: ['providerProjectsRoot', 'providerAutolinksRoot', 'linearProjectsRoot'],
  }),
  'providers-changed': state(
    'the whole provider connection list; everything found through a connection is read again',
    {
      whole: ['providers'],
      active: [
        'allIssuesFilteredRoot',
        'orgs',
        'providerProjectsRoot',
        'providerAutolinksRoot',
        'linearProjectsRoot',
        'providerReposRoot',
        'issueSearchCapabilitiesRoot',
        'pullRequestSearchCapabilitiesRoot',
        'issueCountsRoot',
        'prCountsRoot',
        'worktreeCorrelationsRoot',
        'taskIssueCorrelationsRoot',
        'taskPrCorrelationsRoot',
        'providerItemRoot',
        'providerIssue',
        'providerPullRequest',
        'issueCommentsRoot',
      ],
      refused: ['providerImageRoot'],
    },
  ),
  'provider-visibility-changed': state('the scope of visible providers', { whole: ['providerVisibility'] }),
  'todo-read-health-changed': state('the whole health snapshot of the to-do reads', { active: ['todoReadHealth'] }),
  'account-changed': control('the account changed; raises a one-shot notice'),
  'experiment-arms-changed': state('signal: the pinned experiment arms are read again', { active: ['experimentArms'] }),
  'ai-credits-changed': state('signal: the AI credit meter is read again', { active: ['aiCreditsRoot'] }),
  'assigned-issues-page-changed': state('an accepted page of assigned issues, applied to loaded pages', {
    active: ['allIssues'],
  }),
  'issues-changed': state('issue list results that feed the transient health state', false),
  'all-visible-issues-changed': state('drops and warning replacements of the all-issues view, ordered by token', false),
  'all-visible-issues-auth-verdict': state(
    'a credential verdict patched onto an all-issues page, ordered by token',
    false,
  ),
  'pull-requests-changed': state('pull request list results that feed the transient health state', false),
  'repo-pull-requests-changed': state("signal: a repository's open pull requests are read again", {
    active: ['repoPullRequests'],
  }),
  'repo-issues-changed': state("signal: a repository's open issues are read again", { active: ['repoIssues'] }),
  'github-issues-invalidated': state('GitHub issue reads to refresh after a superseded write', false),
  'github-pull-request-written': state(
    'the coordinate of a written GitHub pull request, for every pull request read',
    false,
  ),
  'github-issue-written': state('a written GitHub issue; on deletion, the retired node', false),
  'github-enterprise-issues-changed': state(
    'issue changes on one GitHub Enterprise installation, deleted nodes included',
    false,
  ),
  'closed-pull-requests-changed': state('signal: correlations derived from closed pull requests are read again', {
    active: ['worktreeCorrelationsRoot', 'taskPrCorrelationsRoot'],
  }),
  'provider-correlations-changed': state('signal: lookups fed by a revalidated issue or pull request are read again', {
    active: [
      'worktreeCorrelationsRoot',
      'taskIssueCorrelationsRoot',
      'taskPrCorrelationsRoot',
      'providerIssue',
      'providerPullRequest',
      'providerItemRoot',
    ],
  }),
  'provider-warnings-changed': state('the whole registry of observed provider warnings', {
    whole: ['providerWarnings'],
  }),
  'provider-warnings-observed': state('observed warnings that feed the auth-health state machine', false),
  'providers-partially-refreshed': state('cache patches applied in place, never a re-read', false),
  'editor-draft-changed': state('an editor draft changed; drafts are read only when their editor mounts', false),
  'task-draft-changed': state('ids of changed task drafts', false, { recoverBy: 'self-healing' }),
  'command-started': control('a repository command run started'),
  'snippet-run-changed': state('one snippet run, whole', { active: ['sessionSnippetRuns'] }),
  'command-ready': control('a repository command run is ready'),
  'commands-executed': control('a run ended; may raise a one-shot setup-failure notice'),
  'gpg-passphrase-requested': control('one-shot passphrase prompt a signing operation waits on'),
  'gpg-passphrase-cancelled': control('withdraws that prompt'),
  'terminal-output': terminalOutput('terminal output, older form'),
  'terminal-output-v2': terminalOutput('sequenced terminal output'),
  'terminal-geometry-changed': control('resize and hand-off of control of a mounted terminal view', {
    orderedAfterTerminalOutput: true,
  }),
  'terminal-state-changed': control("a terminal's state changed; sign-in terminals watch it for their exit", {
    orderedAfterTerminalOutput: true,
    recoverBy: 'terminal-list',
  }),
  'terminals-changed': state(
    'the terminal list changed; also releases parked views of terminals that are gone',
    false,
    { orderedAfterTerminalOutput: true, recoverBy: 'terminal-list' },
  ),
  'terminal-reveal-requested': control('one-shot request to select a terminal an agent opened', {
    orderedAfterTerminalOutput: true,
  }),
  'terminal-close-abandoned': control("one-shot warning about a terminal's lifecycle", {
    orderedAfterTerminalOutput: true,
  }),
  'terminal-program-status-changed': state(
    "one terminal's program status, patched into the terminal list",
    { active: ['terminalProgramStatus'] },
    { recoverBy: 'terminal-list' },
  ),
  'terminal-foreground-changed': state(
    "one terminal's name in the terminal list; at most two a second per terminal",
    false,
    { recoverBy: 'terminal-list' },
  ),
  'agent-install-started': control('install progress'),
  'agent-install-output': control('install log chunks'),
  'agent-install-complete': control('end of an install'),
  'agent-install-failed': control('end of an install'),
  'agent-upgrade-started': control('upgrade progress'),
  'agent-upgrade-complete': control('end of an upgrade'),
  'agent-upgrade-failed': control('end of an upgrade'),
  'adapter-auth-changed': state("one adapter account's sign-in state", {
    active: [
      'adapterAuthMethods',
      'adapterAuthEnvNames',
      'adapterAuthFormValues',
      'adapterIsAuthenticatedRoot',
      'adapterAuthStatusRoot',
      'agentDefaults',
    ],
  }),
  'mcp-servers-changed': state("signal: the agents' MCP server configuration is read again", {
    active: ['mcpServers', 'mcpTools', 'mcpAuthStatus'],
  }),
  'mcp-login-changed': control('live phase of an MCP sign-in flow, kept in a store without a query'),
  'task-session-spawn-failed': control('a failure a launch waits on, kept in a store without a query'),
  'task-launch-phase': control('opens and closes a launch placeholder'),
  'task-sign-in-wait-cancelled': control('withdraws a spawn failure'),
  'copilot-device-auth-state': control('a step of the GitHub Copilot device sign-in'),
  'adapter-sign-in-url': control("the address to open and a device flow's one-time code", { ownerOnly: true }),
  'adapter-sign-in-complete': control('the outcome of a sign-in flow', { ownerOnly: true }),
  'adapter-updates-changed': state('the whole agent update state', {
    whole: ['adapterUpdates'],
    active: ['mcpServers'],
  }),
  'notification-clicked': control('the user clicked a system notification'),
  'agent-usage-updated': state("one adapter account's usage result", { active: ['agentUsage'] }),
  'tunnel-state-changed': state('the whole relay tunnel state', { whole: ['tunnelState'] }),
  'tunnel-devices-changed': state('signal: the paired devices are read again', { active: ['tunnelDevices'] }),
  'sync-progress': state('branch sync progress; only its completion step is used', { active: ['syncStatusRoot'] }),
  'sync-status-changed': state("signal: a branch's sync status is read again", { active: ['syncStatusRoot'] }),
  'sync-batch-progress': state('the whole batch update run, each time', false),
  'import-run-progress': state('the whole import run, each time', false),
  'sleep-blocking-status-changed': state('the whole keep-awake status', { whole: ['sleepBlockingStatus'] }),
  'file-changed': state('one settled change of a watched file, keyed by path', {
    active: ['fileView', 'fileLocation'],
  }),
  'user-themes-changed': state(
    'signal: the theme lists are read again, in use or not',
    { whole: ['userThemes', 'boundHostThemes'] },
    { recoverBy: 'host-themes' },
  ),
  'insights-changed': state(
    'signal: once per batch of insights writes, and when insights are cleared, turned on or off',
    { active: ['insightsMetrics', 'insightsStatus'] },
  ),
  'transcript-search-changed': state('the whole transcript search status', {
    active: ['transcriptSearchStatus', 'transcriptMatches'],
  }),
  'catalog-remotes-changed': state('signal: the remotes of the whole repository catalogue are read again', {
    active: ['catalogRemotes'],
  }),
  'ai-triggers-changed': state('the whole automation trigger list', { active: ['aiTriggers', 'automationRuns'] }),
  'ai-trigger-launches-changed': state('every task an automation launched, with its newest trigger', {
    active: ['aiTriggerLaunchedTasks', 'automationRuns'],
  }),
  'task-shares-changed': state('signal: the published task shares are read again', { active: ['taskShares'] }),
  'task-share-import-progress': control('progress text of a task share import'),
  'automation-runs-changed': state('signal: the automation run inbox is read again', { active: ['automationRuns'] }),
} as const satisfies Record<keyof BackendEventPayloads, EventSpec>

/**
 * Taken from the table itself. `satisfies` checks the entries without widening the table to a
 * general record, so the keys stay literal names and a misspelt event is a compile error where
 * this type is used.
 */
export type EventName = keyof typeof EventCatalog

/**
 * `Object.keys` is typed as returning plain strings, so the cast restores the names. It holds
 * because the table is a literal whose keys the compiler has checked. The order is that of the
 * entries above.
 */
export const eventNames = Object.keys(EventCatalog) as readonly EventName[]

/**
 * Narrows a string from outside, such as a name in a message, before it is used to index the
 * table. `Object.hasOwn` looks at the entries alone; the `in` operator would also accept inherited
 * names like `toString`, and the lookup would then give a function where a spec is expected.
 */
export const isEventName = (name: string): name is EventName => Object.hasOwn(EventCatalog, name)

/**
 * The families that some recovery step names. The pages' registry of cached reads has each of them. `string` stands for
 * the families of events that need none.
 */
export type RecoveryFamily = {
  /**
   * Maps each event to its families and then indexes by all names, which joins the results into
   * one union. `fs-resources-changed` gives `'fsResources'`, while `ui-request` is no state event
   * and gives `never`, which vanishes from a union. The inner test drops an entry whose family is
   * the wide `string`: a single one would absorb all literal names, and the type would then accept
   * any text. A family that several events name, such as `worktreeInventory`, counts once.
   */
  [Name in EventName]: (typeof EventCatalog)[Name] extends StateEventSpec<infer Family>
    ? string extends Family
      ? never
      : Family
    : never
}[EventName]
