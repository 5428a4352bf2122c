/*
 * Builds cache keys as arrays that go from the broad to the particular, so that a shorter key is
 * the beginning of longer ones and an invalidation by it reaches them. In most entries `family`
 * gets the fixed words, with `null` where an argument belongs between them; further arguments
 * follow at the end. Where an argument has to be reshaped, or the order depends on its kind, the
 * array is written by hand, as `diffKey` does for diffs. Such arrays must agree with the `family`
 * entries that spell out their beginnings. `matcher` goes the other way, from a key back to named
 * arguments.
 */
import type { TerminalPlaces } from '#common/terminal/calls.ts'
import type { DiffFileReference, DiffSource } from '#common/git/diffs.ts'
import type { FileContentsRequest } from '#common/git/file-contents.ts'
import type { FindOptions } from '#common/text/find-in-text.ts'
import type { RecoveryFamily } from '#contract/events.ts'
import { keyFamily as family, toKeyPart, type CacheKey, type KeyFamily, type KeyPart } from './key-family.ts'

/**
 * An argument that may be absent, in both ways that callers express it, so that they need not
 * convert one into the other first. In `worktreeCorrelations`, a `null` keeps its place and is
 * read back as `askedBy: null`.
 */
type Id = string | null | undefined

/** Reads about one checkout begin with "git" and its path. */
const git = <Arguments extends readonly unknown[] = []>(...name: (string | null)[]) =>
  family<[repoPath: string, ...Arguments]>('git', null, ...name)

/**
 * The keys of everything that pages have read from the back end. Readers, writers and the event bridge name the same data
 * by the same key. A name that ends in `Root`, `Prefix`, `All` or `Provider` answers what many keys begin with: operations
 * of the cache on it reach them all.
 */
export const queryKeys = {
  // Agents, their programs and accounts
  agentAdapters: family('agentAdapters'),
  adapterBinaries: family<[adapterId?: string]>('adapterBinaries'),
  adapterUpdates: family('adapterUpdates'),
  orbiterAvailability: family('orbiterAvailability'),
  adapterCapabilities: family<[adapterId: string]>('adapterCapabilities'),
  adapterAuthMethods: family<[adapterId: string]>('adapterAuthMethods'),
  adapterAuthEnvNames: family<[adapterId: string, accountId: Id]>('adapterAuthEnvNames'),
  adapterAuthFormValues: family<[adapterId: string, methodId: string, accountId: Id]>('adapterAuthFormValues'),
  adapterAuthStatus: family<[adapterId: string, accountId: Id]>('adapterAuthStatus'),
  adapterAuthStatusRoot: family<[adapterId?: string]>('adapterAuthStatus'),
  adapterIsAuthenticatedRoot: family<[adapterId?: string]>('adapterIsAuthenticated'),
  agentDefaults: family<[adapterId: string, accountId?: Id, repoId?: Id]>('agentDefaults'),
  agentUsage: family<[adapterId: string, accountId: Id]>('agentUsage'),
  claudeAccounts: family('claudeAccounts'),
  claudeAccountRemovalImpact: family<[accountId: string]>('claudeAccountRemovalImpact'),
  repoAdapterCommands: family<[adapterId: string, cwd: string]>('repoAdapterCommands'),
  mcpServers: family<[adapterId?: string, cwd?: Id, accountId?: Id]>('mcpServers'),
  mcpTools: family<[adapterId?: string, cwd?: Id, accountId?: Id, scope?: string, server?: string]>('mcpTools'),
  mcpAuthStatus: family<[adapterId?: string, cwd?: Id, accountId?: Id]>('mcpAuthStatus'),

  // Agent sessions
  agentSessions: family('agentSessions'),
  taskSessions: family<[taskId: string]>('taskSessions'),
  archivedSessions: Object.assign(family('archivedSessions'), {
    forTask: family<[taskId: string]>('archivedSessions', 'task'),
    panel: family('archivedSessions', 'panel'),
    all: family('archivedSessions', 'all'),
    loose: family('archivedSessions', 'loose'),
  }),
  discoveredSessions: family<[folder: string, forSessionId?: string]>('discoveredSessions'),
  discoveredSessionHistory: family<[adapterId: string, sessionId: string]>('discoveredSessionHistory'),
  resumableSessions: family('resumableSessions'),
  sessionStream: family<[sessionId: string]>('sessionStream'),
  sessionStreamAnchored: family<[sessionId: string]>('sessionStreamAnchored'),
  subagentPanels: family<[sessionId: string]>('subagentPanels'),
  subagentPanel: family<[sessionId: string, toolCallId: string]>('subagentPanels', null, null),
  sessionCommands: family<[sessionId: string, version?: number]>('sessionCommands'),
  pendingRequestDetail: family<[sessionId: string, requestId: string]>('pendingRequestDetail'),
  sessionSnippetRuns: family<[sessionId: string]>('sessionSnippetRuns'),
  sessionTask: family<[sessionId: string]>('sessionTask'),
  sessionVitals: family<[sessionId: string]>('sessionVitals'),
  transcriptFileWindows: family<[sessionId: string]>('transcriptFileWindows'),
  pendingApprovals: family('pendingApprovals'),
  approvalGrants: family('approvalGrants'),
  terminals: family('terminals'),
  activeCommandRuns: family('activeCommandRuns'),
  terminalProgramStatus: family<[terminalId: string]>('terminalProgramStatus'),

  // Search of transcripts
  transcriptSearchStatus: family('transcriptSearchStatus'),
  transcriptMatches: family<[request: unknown]>('transcriptMatches'),
  transcriptMatchesRoot: family('transcriptMatches'),
  transcriptSearchResultsRoot: family('transcriptSearchResults'),
  transcriptSearchResults: family<[text: string, filters: unknown]>('transcriptSearchResults'),
  sessionTranscriptMatches: family<[sessionId: string, text: string]>('sessionTranscriptMatches'),
  sessionTranscriptMatchesRoot: family<[sessionId?: string]>('sessionTranscriptMatches'),

  // Tasks. One task's key adds its id to that of the list.
  tasks: family('tasks'),
  task: family<[taskId: string]>('tasks'),
  archivedTasks: family('archivedTasks'),
  archiveSearchRoot: family('archiveSearch'),
  archiveSearch: family<[search: unknown, order: string]>('archiveSearch', 'found'),
  rankedArchive: family<[text: string, linkedKey: Id]>('archiveSearch', 'ranked'),
  archivedTaskCount: family('archivedTaskCount'),
  taskCounts: family<[ids: readonly string[]]>('taskCounts'),
  taskCountsRoot: family('taskCounts'),
  taskStages: family('taskStages'),
  taskGroups: family('taskGroups'),
  taskShares: family('taskShares'),
  taskContext: family<[taskId: string]>('taskContext'),
  taskNoteHistory: family<[taskId: string, noteId: string]>('taskContext', null, 'history'),
  taskNoteHistories: family<[taskId: string]>('taskContext', null, 'histories'),
  noteTask: family<[noteId: string]>('noteTask'),
  taskNoteRevision: family<[taskId: string, noteId: string, version: Id | number]>('taskNoteRevision'),
  taskCreatorAgent: family<[taskId: string]>('taskCreatorAgent'),
  taskLaunchPhase: family<[taskId: string]>('taskLaunchPhase'),
  taskLinkRefreshGroups: family<[taskId: string]>('taskLinkRefreshGroups'),
  taskRelatedRefresh: family<[taskId: string]>('taskRelatedRefresh'),
  taskResources: family<[taskId: string]>('taskResources'),
  taskResourcesRoot: family('taskResources'),
  taskSessionPending: family<[taskId?: string]>('taskSessionPending'),
  taskSessionSpawnFailure: family<[taskId: string]>('taskSessionSpawnFailure'),
  taskStartFailures: family<[taskId: string]>('taskStartFailures'),
  taskTextMatches: family<[text: string]>('taskTextMatches'),
  taskIssueCorrelations: family<[taskId: string]>('taskIssueCorrelations'),
  taskIssueCorrelationsRoot: family('taskIssueCorrelations'),
  taskPrCorrelations: family<[taskId: string]>('taskPrCorrelations'),
  taskPrCorrelationsRoot: family('taskPrCorrelations'),
  taskPrLinkCheckouts: family<[taskId: string]>('taskPrLinkCheckouts'),
  taskWorktreeGuards: family<[taskId: string]>('taskWorktreeGuards'),
  tasksWorktreeGuards: family<[taskIds: readonly string[]]>('tasksWorktreeGuards'),
  busyTerminals: family<[places: TerminalPlaces]>('busyTerminals'),
  tasksForWorktree: family<[worktreeId: string]>('tasksForWorktree'),
  tasksForWorktreeRoot: family('tasksForWorktree'),
  linkedTaskHistoryPrefix: family('linkedTaskHistory'),
  linkedTaskHistory: family<[kind: 'pr' | 'issue', urls: readonly string[], evidence: string]>(
    'linkedTaskHistory',
    'batch',
  ),
  panelLinkedTaskHistory: family<[kind: 'pr' | 'issue', panelId: string]>('linkedTaskHistory', 'panel'),
  reviewItems: family<[taskId: string]>('reviewItems'),
  dashboardViews: family('dashboardViews'),
  dashboardViewTaskOrders: family('dashboardViewTaskOrders'),

  // Automations
  aiTriggers: family('aiTriggers'),
  aiTriggerRunsFor: family<[triggerId: string]>('aiTriggerRuns'),
  aiTriggerLaunchedTasks: family('aiTriggerLaunchedTasks'),
  automationRuns: family('automationRuns'),

  // Repositories, folders and worktrees
  repos: family('repos'),
  repoCommands: family<[repoId: string]>('repoCommands'),
  projects: family('projects'),
  fsResources: family('fsResources'),
  trustedFolders: family('trustedFolders'),
  repoSource: family<[source: string]>('repoSource'),
  cloneTarget: family<[url: string, parentPath: string]>('cloneTarget'),
  defaultRoot: family<[of: 'repositories' | 'worktrees']>('defaultRoot'),
  catalogRemotes: family('catalogRemotes'),
  branchConflicts: family<[repoPath: string, branch: string]>('branchConflicts'),
  batchUpdatePlan:
    family<[repoId: string, worktreeIds: readonly string[], operation: string, publish: boolean]>('batchUpdatePlan'),
  repositoriesRootMissing: family<[path: string]>('repositoriesRootMissing'),
  worktreeInventory: family('worktreeInventory'),
  worktreeSignals: family<[worktreePath: string]>('worktreeSignals'),
  worktreeCorrelations: family<[repoId: string, worktreeId: string, askedBy: Id]>('worktreeCorrelations'),
  worktreeCorrelationsRoot: family('worktreeCorrelations'),
  worktreeDeletionGuard: family<[worktreePath: string, excludeTaskId: Id]>('worktreeDeletionGuard'),
  branchInventory: family<[repoId: string]>('branchInventory'),
  branchInventoryRoot: family('branchInventory'),
  branchLanded: family<[repoId: string, branch: string, tip: string]>('branchInventory', 'landed'),
  latestBatchUpdateRun: family<[repoId: string]>('latestBatchUpdateRun'),
  prLaunchStatesBatchPrefix: family('prLaunchStatesBatch'),

  // Git
  gitRoot: git(),
  gitStatus: git('status'),
  gitOperation: git('operation'),
  gitWorktrees: git('worktrees'),
  gitBranches: git('branches'),
  gitDefaultBranch: git('defaultBranch'),
  branchNameSuggestion: family<[repoId: string, prompt: string]>('branchNameSuggestion'),
  gitRemotes: git('remotes'),
  gitStashes: git('stashes'),
  gitPublishTarget: git('publishTarget'),
  gitHeadPushed: git('headPushed'),
  gitLastCommit: git('lastCommit'),
  gitLogScopedRoot: git('log'),
  gitLogScoped:
    git<
      [
        maxCount: number | undefined,
        targetBranch: Id,
        includeStats: boolean,
        baseSha: Id,
        localOnly: boolean,
        headSha: Id,
      ]
    >('log'),
  gitMergeBaseRoot: git('mergeBase'),
  gitMergeTargetStateRoot: git('mergeTargetState'),
  gitMergeTargetState: git<[branch: string]>('mergeTargetState'),
  gitIgnoredEntries: git('ignoredEntries'),
  gitFolderHoldsIgnoredRoot: git('folderHoldsIgnored'),
  gitFolderHoldsIgnored: git<[folder: string]>('folderHoldsIgnored'),
  gitUntrackedFolderFilesRoot: git('untrackedFolderFiles'),
  gitUntrackedFolderFiles: git<[folder: string]>('untrackedFolderFiles'),
  gitFileContentsRoot: git<[kind?: string]>('fileContents'),
  /** With where the files are read from: those of two commits have the same paths. */
  gitFileContents: (repoPath: string, request: FileContentsRequest): CacheKey => [
    'git',
    repoPath,
    'fileContents',
    request.kind ?? 'unstaged',
    toKeyPart(request),
  ],
  gitTrackedRoot: git('tracked'),
  gitTrackedSummary: git('tracked', 'summary'),
  gitTrackedLevel: git<[folder: string]>('tracked', 'level'),
  gitTrackedFilter: git<[filter: string]>('tracked', 'filter'),
  gitTrackedLookup: git<[paths: readonly string[]]>('tracked', 'lookup'),
  gitTrackedRank: git<[paths: readonly string[]]>('tracked', 'rank'),
  gitDiffStaged: git('diff', 'staged'),
  gitDiffUnstaged: git('diff', 'unstaged'),
  gitDiffWorking: git('diff', 'working'),
  gitLinesOnDisk: git<[request: string]>('diff', 'working', 'lines'),
  gitLinesInCommits: git<[request: string]>('lines'),
  gitDiffBaseRoot: git('diff', 'base'),
  gitDiffBaseSummary: git<[baseSha: Id]>('diff', 'base', 'summary'),
  gitDiffCommitSummary: git<[hash: string]>('diff', 'commit', null, 'summary'),
  gitDiffRangeSummary: git<[from: string, to: string]>('diff', 'range', null, null, 'summary'),
  // A renamed file is named by both paths, as its diff depends on what it is compared with. They
  // are joined by a NUL character, which no path can contain, so two different pairs can't end in
  // the same text: `new` that was `old` gives `['git', '/repo', 'diff', 'working', 'file',
  // 'new\0old']`. Without an old path the last part is the path alone. Only `undefined` counts as
  // absent here, so an empty old path would still add the separator and make another key.
  gitDiffFile: (repoPath: string, source: DiffSource, { path, oldPath }: DiffFileReference) =>
    diffKey(repoPath, source, 'file', oldPath === undefined ? path : `${path}\0${oldPath}`),
  // The defaults are filled in before the key is made, so a caller who leaves an option out shares
  // the read of one who passes `false`. A search for `q` without options in the working tree ends
  // in `'search', 'q', false, false, false, 'changes'`. The three switches stand there as bare
  // values and are told apart by their position alone; whatever else comes to influence the result
  // needs a place of its own, or two different searches would answer each other. The same words in
  // the other scope are another read.
  gitDiffSearch: (
    repoPath: string,
    source: DiffSource,
    query: string,
    { matchCase = false, wholeWord = false, regex = false }: FindOptions = {},
    scope: 'changes' | 'files' = 'changes',
  ) => diffKey(repoPath, source, 'search', query, matchCase, wholeWord, regex, scope),

  // Bringing a branch up to date
  syncDetect: family<[repoPath: string, target: Id, operation?: Id]>('syncDetect'),
  syncDetectRoot: family<[repoPath?: string]>('syncDetect'),
  syncLanded: family<[repoPath: string, target: Id, head: Id]>('syncLanded'),
  syncLandedRoot: family<[repoPath?: string]>('syncLanded'),
  syncLandedOnTarget: family<[repoPath: string, target: Id]>('syncLandedOnTarget'),
  syncLandedOnTargetRoot: family<[repoPath?: string]>('syncLandedOnTarget'),
  syncConflictPreview: family<[repoPath: string, target: Id, operation?: Id]>('syncConflictPreview'),
  syncConflictPreviewRoot: family<[repoPath?: string]>('syncConflictPreview'),
  syncStatus: family<[repoPath: string, branch: Id]>('syncStatus'),
  syncReview: family<[repoPath: string, branch: Id, resultSha: Id]>('syncReview'),
  syncStatusRoot: family<[repoPath?: string]>('syncStatus'),
  syncBaseCandidates: family<[repoPath: string]>('syncBaseCandidates'),
  modelStatus: family<[]>('modelStatus'),
  syncUndoPushRetry: family<[repoPath: string, branch: string]>('syncUndoPushRetry'),

  // Files
  fileView: family<[path: string, request?: unknown]>('fileView'),
  fileViewOf: family<[path: string]>('fileView'),
  fileLocation: family<[path: string]>('fileLocation'),
  filePreviewLocation: family<[path: string]>('filePreviewLocation'),
  filePreviewImage: family<[path: string, sizeBytes: number, mtimeMs: number]>('filePreviewImage'),
  fileThumbnail: family<[path: string, request?: unknown]>('fileThumbnail'),
  directoryHome: family('directoryHome'),
  directoryListings: family<[path: string]>('directoryListings'),

  // Git hosts and issue trackers
  providers: family('providers'),
  providerVisibility: family('providerVisibility'),
  providerWarnings: family('providerWarnings'),
  providerReadFaults: family('providerReadFaults'),
  todoReadHealth: family('todoReadHealth'),
  orgs: family('orgs'),
  providerOrgs: family<[providerId: string]>('providerOrgs'),
  /** The last part is the connections' fingerprint: what other connections had read is no longer true. */
  providerProjects: family<[providerId: string, org: Id, fingerprint: string]>('providerProjects'),
  providerProjectsRoot: family('providerProjects'),
  providerRepos: family<[providerId: string, request?: unknown]>('providerRepos'),
  providerReposRoot: family('providerRepos'),
  providerAutolinks: family<[provider: unknown, input: unknown]>('providerAutolinks'),
  providerAutolinksRoot: family('providerAutolinks'),
  providerAvatar: family<[tokenKey: string, url: string]>('providerAvatar'),
  providerImage: family<[reference: unknown]>('providerImage'),
  providerImageRoot: family('providerImage'),
  providerItemRoot: family('providerItem'),
  providerIssue: family<[lookup: unknown]>('providerIssue'),
  providerPullRequest: family<[lookup: unknown]>('providerPullRequest'),
  linearProjects: family<[connectionId: string]>('linearProjects'),
  linearProjectsRoot: family('linearProjects'),

  issuesRoot: family('issues'),
  allIssues: family('issues', 'all'),
  allVisibleIssues: family('issues', 'visible'),
  // The provider goes before the filter in the key, though it is the second argument: `('open',
  // 'p')` gives `['issues', 'filtered', 'p', 'open']`. Only so is `allIssuesFilteredRoot('p')` the
  // beginning of what was read for that provider, whatever the filter, and `issuesRoot` the
  // beginning of them all. Both arguments are strings, so the compiler does not notice when a
  // caller swaps them; the read would then be out of reach for its provider's root.
  allIssuesFiltered: (filterKey: string, providerId: string): CacheKey => ['issues', 'filtered', providerId, filterKey],
  allIssuesFilteredRoot: family<[providerId?: string]>('issues', 'filtered'),
  repoIssues: family<[request: unknown]>('repoIssues'),
  repoIssuesRoot: family('repoIssues'),
  issueComments: family<[providerId: string, issueUrl: string, nodeId: Id]>('issueComments'),
  issueCommentsRoot: family('issueComments'),
  // The provider's id stands by itself before the search, although the search holds it too.
  // `issueSearchProvider` needs it there to reach one provider's searches, and the matcher
  // `issueSearch` reads it back from that place. The type asks only for the id, but the object
  // goes into the last part whole, so whatever other fields it carries tell searches apart as
  // well.
  issueSearch: (search: { providerId: string }): CacheKey => ['issueSearch', search.providerId, toKeyPart(search)],
  issueSearchProvider: family<[providerId: string]>('issueSearch'),
  issueSearchCapabilitiesRoot: family('issueSearchCapabilities'),
  issueCountsRoot: family('issueCounts'),
  issueCountsProvider: family<[providerId: string]>('issueCounts'),

  pullRequestsRoot: family('pullRequests'),
  allPullRequests: family('pullRequests', 'all'),
  repoPullRequests: family<[request: unknown]>('repoPullRequests'),
  pullRequestSearchCapabilities: family<[providerId: string]>('pullRequestSearchCapabilities'),
  pullRequestSearchCapabilitiesRoot: family('pullRequestSearchCapabilities'),
  prCounts: family<[providerId: string, scopeSetKey: string]>('prCounts'),
  prCountsRoot: family('prCounts'),

  // The person's account
  authState: family('authState'),
  whoami: family('whoami'),
  qmUser: family('qmUser'),
  aiCredits: family<[organizationId: Id]>('aiCredits'),
  aiCreditsRoot: family('aiCredits'),
  aiUsageBreakdown: family<[organizationId: Id, usageId: string]>('aiUsageBreakdown'),
  experimentArms: family('experimentArms'),

  // Insights
  insightsStatus: family('insightsStatus'),
  insightsMetrics: family('insightsMetrics'),
  insightsMetricList: family('insightsMetrics', 'list'),
  insightsMetricRequest: family<[request: unknown]>('insightsMetrics', 'request'),

  // Settings, themes and the host
  settings: family('settings'),
  hostCapabilities: family('hostCapabilities'),
  featureFlags: family('featureFlags'),
  onboardingCandidates: family<[folder: string | null]>('onboardingCandidates'),
  hostOnboardingSettings: family('hostOnboardingSettings'),
  shellCapabilities: family<[configId: Id]>('shellCapabilities'),
  sleepBlockingStatus: family('sleepBlockingStatus'),
  userThemes: family('userThemes'),
  themeCapabilities: family('themeCapabilities'),
  themeGallery: family('themeGallery'),
  hostOwnedThemes: family('hostOwnedThemes'),
  boundHostThemes: family<[connectionId: string]>('boundHostThemes'),
  boundHostThemesAll: family('boundHostThemes'),
  importSources: family('importSources'),
  importableCount: family<[sourceId: string]>('importableCount'),
  importWorkspaces: family<[sourceId: string]>('importWorkspaces'),
  importRun: family('importRun'),

  // Access from elsewhere
  connectionRole: family('connectionRole'),
  tunnelState: family('tunnelState'),
  tunnelDevices: family('tunnelDevices'),
  phonePush: family('phonePush'),
} as const

/** A family that is missing above fails to compile here. */
export const recoveryFamilies: Record<RecoveryFamily, Pick<KeyFamily, 'match'>> = queryKeys

/** Recognise the keys of some families, and read back what they were made from. */
export const queryKeyMatchers = {
  sessionStream: matcher(queryKeys.sessionStream, 'sessionId'),
  subagentPanel: matcher(queryKeys.subagentPanel, 'sessionId', 'toolCallId'),
  sessionCommands: matcher(queryKeys.sessionCommands, 'sessionId'),
  worktreeCorrelationsRoot: matcher(queryKeys.worktreeCorrelationsRoot, 'repoId', 'worktreeId', 'askedBy'),
  issueCommentsRoot: matcher(queryKeys.issueCommentsRoot, 'providerId'),
  issueSearch: matcher(queryKeys.issueSearchProvider, 'providerId'),
  directoryListings: matcher(queryKeys.directoryListings, 'path'),
}

/**
 * Turns the parts that a family reads from a key, which are known by position, into an object with
 * names. The names must be given in the order of the parts: with `toolCallId` before `sessionId`
 * the code would still compile, and each would hold the other's value. `const` keeps the names as
 * literal types, so that a caller gets exactly these properties and a misspelt one is an error.
 * Both functions are taken off the family and called without it, so they can't rely on `this`.
 */
function matcher<const Names extends readonly string[]>(
  { match, parse }: Pick<KeyFamily, 'match' | 'parse'>,
  ...names: Names
) {
  // `match` is handed on unchanged, for callers who only ask whether a key belongs here. It is as
  // strict as its family: that of `subagentPanel` refuses the shorter key of `subagentPanels`.
  return {
    match,
    parse(key: readonly unknown[]): Record<Names[number], KeyPart> | undefined {
      // A key of another family gives `undefined`, which is passed on, so one call both tests a
      // key and reads it. A family without further parts is still recognised, since an empty array
      // is truthy.
      const parts = parse(key)
      // Goes through the names and not the parts, so parts beyond the last name are dropped: with
      // only `providerId` named, the key `['issueComments', 'p', 'url', null]` gives `{
      // providerId: 'p' }`. When a key is shorter than the names, those left over are there with
      // the value `undefined`, so a matcher made from a root has to expect them. The values are
      // the parts as they are, `null` included. The cast is needed because `Object.fromEntries`
      // forgets which names it was given.
      return parts && (Object.fromEntries(names.map((name, index) => [name, parts[index]])) as never)
    },
  }
}

/** What names a commit stands before the kind of read, except for a base: all its reads are made anew together. */
function diffKey(repoPath: string, source: DiffSource, read: 'file' | 'search', ...rest: KeyPart[]): CacheKey {
  // These four parts are what `gitDiffWorking` and `gitDiffBaseRoot` answer for their kinds, so an
  // invalidation by one of them reaches the files and searches made here. The path comes second,
  // as in the other keys about a checkout; `gitRoot` relies on that to reach the diffs together
  // with the rest.
  const start = ['git', repoPath, 'diff', source.kind]
  // There is no default on purpose of the types: each kind returns its own order, and a kind added
  // to `DiffSource` leaves a way out of the function without a key, which strict null checks
  // refuse to compile.
  switch (source.kind) {
    case 'working':
      // A checkout has one working tree, so nothing but the kind is needed to name it. The reads
      // differ from `gitLinesOnDisk`, which shares this beginning, by the word that follows.
      return [...start, read, ...rest]
    case 'base':
      // The order is that of `gitDiffBaseSummary`, which also has the kind of read before the
      // commit. A base that is not known keeps its place as `null`: file `a` then ends in `'file',
      // null, 'a'`. If the place were left out, the path would stand where the commit is expected,
      // and a key's parts would mean something else depending on whether the base is known.
      return [...start, read, source.baseSha ?? null, ...rest]
    case 'commit':
      // Puts the hash where `gitDiffCommitSummary` has it. So `['git', '/repo', 'diff', 'commit',
      // 'h']` is the beginning of that commit's summary, files and searches alike, and none of
      // another commit's.
      return [...start, source.hash, read, ...rest]
    case 'range':
      // Both ends are needed, in this order, which is also that of `gitDiffRangeSummary`. From `a`
      // to `b` and from `b` to `a` are two reads, as one shows as added what the other shows as
      // removed.
      return [...start, source.from, source.to, read, ...rest]
  }
}
