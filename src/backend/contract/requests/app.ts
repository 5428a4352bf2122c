/*
 * Declares the requests of the `app` group as one table: a method's name maps to its path, its
 * lane and the way its arguments travel, in a body or in the query string. Clients and handlers
 * are keyed by these same names, so renaming a key renames the method on both ends. The order of
 * names in `namedBody` and `positionalQuery` is the order of the call's arguments. Entries may
 * share a path when their verbs differ, as `listTasks`, `createTask` and `deleteTask` do.
 * `listFeatureFlags` needs a codec of its own, which is built first because the table refers to
 * it.
 */
import { isRecord } from '#common/json/read.ts'
import { defineRequestGroup } from './define.ts'
import { forceRefreshQuery, namedBody, optionalNamedBody, pickParameters, positionalQuery } from './forms.ts'
import type { QueryCodec } from './method.ts'

/**
 * Carries the one optional argument of `listFeatureFlags` through a query string and back. The two
 * functions must stay in step: a property that `toQuery` does not write never reaches the other
 * end, and one that `fromQuery` does not read is dropped there. A new option therefore needs a
 * change in both. `queryFields` names the argument as a whole, not the parameters inside it, so
 * `argumentNames` answers `options` for this method rather than `mode` and `forceRefresh`.
 */
const featureFlagsQuery: QueryCodec = {
  queryFields: ['options'],
  // Takes the argument list and uses its first element, which is undefined when the caller passed
  // nothing. `mode` is looked at only after `isRecord` has accepted the value, and a missing or
  // empty `mode` adds no parameter. The argument is wrapped in a list again for
  // `forceRefreshQuery.toQuery`, since a codec takes the whole argument list and not a single
  // value. That part is spread last, so its value would win if both parts ever wrote the same key.
  // `mode` is not compared with the accepted values here; `fromQuery` does that.
  toQuery: ([options]) => ({
    ...(isRecord(options) && options.mode ? pickParameters(options, { mode: 'string' }) : {}),
    ...forceRefreshQuery.toQuery([options]),
  }),
  // Rebuilds the argument list that `handleRequest` spreads into the handler, so it must answer an
  // array even for a single argument. Values that are not recognised are dropped without an error.
  // For example, `mode=anonymous&forceRefresh=1` gives `[{ mode: 'anonymous', forceRefresh: true
  // }]`, while `mode=other&forceRefresh=1` gives `[{ forceRefresh: true }]`, and the handler
  // cannot tell that a mode had been sent.
  fromQuery: (query) => {
    // Held in a constant so that the two comparisons below narrow its type from any string to the
    // two accepted words, which lets `{ mode }` carry the narrow type. The match is exact: a
    // missing parameter, an empty one and `Anonymous` with a capital all fail both comparisons and
    // count as no mode. Accepting a further mode means adding a comparison here, or it would be
    // lost on arrival.
    const mode = query.get('mode')
    // Each condition spreads either an object with one key or an empty object, so an option that
    // was not sent leaves no key behind. Writing `mode: undefined` instead would break the count
    // of keys below, which would then see an option where there is none. `forceRefresh` is set by
    // the text `1` alone: `true`, `0` and a missing parameter all leave it out. The result
    // therefore holds `forceRefresh: true` or nothing, and a false value sent by a caller arrives
    // as an absent one.
    const options = {
      ...(mode === 'authenticated' || mode === 'anonymous' ? { mode } : {}),
      ...(query.get('forceRefresh') === '1' ? { forceRefresh: true } : {}),
    }
    // With no recognised option the list is empty, so the handler is called with no argument at
    // all and a default value for its parameter would apply. With `mode=authenticated` there is
    // one key and the handler gets `[{ mode: 'authenticated' }]`. With `mode=other` alone there
    // are no keys and it gets `[]`, the same as for an empty query. A caller's empty options
    // object also ends up as no argument, so a handler must treat the two alike.
    return Object.keys(options).length > 0 ? [options] : []
  },
}

/** Everything that is neither an agent session, a git operation nor a provider read. */
export const appRequests = defineRequestGroup('app', {
  // Tasks
  listTasks: { get: true, path: '/api/tasks', lane: 'interactive' },
  findArchivedTasks: { reads: true, path: '/api/archived-tasks', lane: 'interactive', body: 'first-arg' },
  rankArchivedTasks: { reads: true, path: '/api/archived-tasks/ranked', lane: 'interactive', body: 'first-arg' },
  countArchivedTasks: { get: true, path: '/api/archived-task-count', lane: 'interactive' },
  countTasksOf: { reads: true, path: '/api/task-counts', lane: 'interactive', body: namedBody(['ids']) },
  matchTaskText: { reads: true, path: '/api/tasks/text-match', lane: 'interactive', body: 'first-arg' },
  getTask: { get: true, path: '/api/task', lane: 'interactive', query: positionalQuery(['id']) },
  getTaskCreatorAgent: {
    get: true,
    path: '/api/task-creator-agent',
    lane: 'interactive',
    query: positionalQuery(['taskId']),
  },
  createTask: {
    path: '/api/tasks',
    lane: 'interactive',
    body: namedBody(['name', 'prompt', 'projectId', 'worktrees']),
  },
  updateTask: { path: '/api/task-update', lane: 'interactive', body: namedBody(['id', 'updates']) },
  suggestTaskName: { path: '/api/task-suggest-name', lane: 'interactive', body: namedBody(['id']) },
  suggestBranchName: { path: '/api/branch-suggest-name', lane: 'interactive', body: namedBody(['input']) },
  setModelKey: { path: '/api/model-key', lane: 'interactive', body: namedBody(['key']) },
  getModelStatus: { get: true, path: '/api/model-status', lane: 'interactive' },
  checkBranchPrefix: { path: '/api/branch-prefix-check', lane: 'interactive', body: namedBody(['prefix', 'repoId']) },
  dismissArchiveSuggestion: {
    path: '/api/task-dismiss-archive-suggestion',
    lane: 'interactive',
    body: namedBody(['id']),
  },
  archiveTask: { path: '/api/task-archive', lane: 'interactive', body: namedBody(['id', 'options']) },
  unarchiveTask: { path: '/api/task-unarchive', lane: 'interactive', body: namedBody(['id']) },
  archiveTasks: { path: '/api/tasks-archive', lane: 'interactive', body: namedBody(['ids', 'options']) },
  unarchiveTasks: { path: '/api/tasks-unarchive', lane: 'interactive', body: namedBody(['ids']) },
  deleteTask: { delete: true, path: '/api/tasks', lane: 'interactive', body: namedBody(['id', 'options']) },
  deleteTasks: { path: '/api/tasks-delete', lane: 'interactive', body: namedBody(['ids', 'options']) },
  reportTaskStages: { path: '/api/task-stages', lane: 'interactive', body: namedBody(['reports']) },
  listTaskStages: { get: true, path: '/api/task-stages', lane: 'interactive' },
  setTaskStage: {
    path: '/api/task-stages/explicit',
    lane: 'interactive',
    body: namedBody(['taskId', 'stage', 'options']),
  },
  setTaskStarred: { path: '/api/tasks/starred', lane: 'interactive', body: namedBody(['taskId', 'starred']) },
  noteTaskOpened: { path: '/api/tasks/opened', lane: 'interactive', body: namedBody(['taskId']) },

  // Launching tasks, deep links and tasks made from existing sessions
  launchTask: { path: '/api/task-launch', lane: 'interactive', body: namedBody(['input']) },
  expandTask: { path: '/api/task-expand', lane: 'interactive', body: namedBody(['input']) },
  retryTaskLaunch: {
    path: '/api/task-launch-retry',
    lane: 'interactive',
    body: namedBody(['taskId', 'failureId', 'launchKey']),
  },
  getTaskStartFailures: {
    get: true,
    path: '/api/task-start-failures',
    lane: 'interactive',
    query: positionalQuery(['taskId']),
  },
  cancelTaskSignInWait: { path: '/api/task-sign-in-wait-cancel', lane: 'interactive', body: namedBody(['taskId']) },
  getPrLaunchState: {
    reads: true,
    path: '/api/pr-launch-state',
    lane: 'interactive',
    body: namedBody(['input', 'options']),
  },
  getLinkedTaskHistory: {
    reads: true,
    path: '/api/linked-task-history',
    lane: 'interactive',
    body: namedBody(['kind', 'urls', 'claims', 'redirects']),
  },
  resolveDeepLink: { path: '/api/deep-link-resolve', lane: 'interactive', body: namedBody(['intent']) },
  resolveSessionTask: {
    get: true,
    path: '/api/session-task',
    lane: 'interactive',
    query: positionalQuery(['sessionId']),
  },
  resolveNoteTask: { get: true, path: '/api/note-task', lane: 'interactive', query: positionalQuery(['noteId']) },
  orvaneizeExternalSession: { path: '/api/task-from-session', lane: 'interactive', body: namedBody(['input']) },
  orvaneizeStoredSession: { path: '/api/task-from-stored-session', lane: 'interactive', body: namedBody(['input']) },
  orvaneizeResumableSession: {
    path: '/api/task-from-resumable-session',
    lane: 'interactive',
    body: namedBody(['input']),
  },

  // Task places, folder resources and links
  addTaskWorktree: {
    path: '/api/task-worktree',
    lane: 'interactive',
    body: namedBody(['taskId', 'repoId', 'worktreeId']),
  },
  removeTaskWorktree: {
    delete: true,
    path: '/api/task-worktree',
    lane: 'interactive',
    body: namedBody(['taskId', 'worktreeId']),
  },
  createTaskWorktree: {
    path: '/api/task-worktree-create',
    lane: 'interactive',
    body: namedBody(['taskId', 'repoConfig', 'sessionId']),
  },
  removeTaskPlannedPlace: {
    path: '/api/task-planned-place-remove',
    lane: 'interactive',
    body: namedBody(['taskId', 'repoId']),
  },
  inspectTaskWorktrees: {
    get: true,
    path: '/api/task-worktree-guards',
    lane: 'interactive',
    query: positionalQuery(['taskId']),
  },
  inspectTasksWorktrees: { path: '/api/tasks-worktree-guards', lane: 'interactive' },
  listTasksForWorktree: {
    get: true,
    path: '/api/tasks-for-worktree',
    lane: 'interactive',
    query: positionalQuery(['worktreeId']),
  },
  bindTaskFsResource: { path: '/api/task-fs-resource', lane: 'interactive', body: namedBody(['taskId', 'resourceId']) },
  unbindTaskFsResource: {
    delete: true,
    path: '/api/task-fs-resource',
    lane: 'interactive',
    body: namedBody(['taskId', 'resourceId', 'options']),
  },
  recreateTaskFolder: {
    path: '/api/task-fs-resource-recreate',
    lane: 'interactive',
    body: namedBody(['taskId', 'resourceId']),
  },
  attachFolderToTask: { path: '/api/task-attach-folder', lane: 'interactive', body: namedBody(['input']) },
  renameOwnedFile: {
    path: '/api/owned-files/rename',
    lane: 'interactive',
    body: namedBody(['taskId', 'resourceId', 'name']),
  },
  listTaskResources: {
    get: true,
    path: '/api/task-resources',
    lane: 'interactive',
    query: positionalQuery(['taskId']),
  },
  listTasksResources: { reads: true, path: '/api/tasks-resources', lane: 'interactive' },
  setTaskResourceState: {
    path: '/api/task-resource-state',
    lane: 'interactive',
    body: namedBody(['taskId', 'ids', 'state']),
  },
  renewTaskResourceHolds: {
    path: '/api/task-resource-removals/renew',
    lane: 'interactive',
    body: namedBody(['taskId', 'ids']),
  },
  finalizeTaskResourceRemovals: {
    path: '/api/task-resource-removals/finalize',
    lane: 'interactive',
    body: namedBody(['taskId', 'ids']),
  },
  addTaskLink: { path: '/api/task-links', lane: 'interactive', body: namedBody(['taskId', 'input']) },
  setAsideTaskLink: { path: '/api/task-links/set-aside', lane: 'interactive', body: namedBody(['taskId', 'input']) },
  removeTaskLink: {
    delete: true,
    path: '/api/task-links',
    lane: 'interactive',
    body: namedBody(['taskId', 'bindingId']),
  },
  removeTaskLinks: {
    delete: true,
    path: '/api/task-links/batch',
    lane: 'interactive',
    body: namedBody(['taskId', 'bindingIds']),
  },
  setTaskLinkLabel: {
    path: '/api/task-links/label',
    lane: 'interactive',
    body: namedBody(['taskId', 'bindingId', 'label']),
  },
  refreshTaskLinks: {
    path: '/api/task-links/refresh',
    lane: 'upstream',
    body: namedBody(['taskId', 'linkKind', 'force', 'bindingId']),
  },
  refreshTaskProviderData: { path: '/api/task-provider-data/refresh', lane: 'upstream', body: namedBody(['taskId']) },

  // Task context items, note histories and review items
  getTaskContext: { get: true, path: '/api/task-context', lane: 'interactive', query: positionalQuery(['taskId']) },
  addTaskContextItem: { path: '/api/task-context/items', lane: 'interactive', body: namedBody(['taskId', 'input']) },
  updateTaskContextItem: {
    path: '/api/task-context/item-update',
    lane: 'interactive',
    body: namedBody(['taskId', 'itemId', 'patch']),
  },
  deleteTaskContextItem: {
    delete: true,
    path: '/api/task-context/items',
    lane: 'interactive',
    body: namedBody(['taskId', 'itemId']),
  },
  listTaskNoteHistories: {
    get: true,
    path: '/api/task-context/note-histories',
    lane: 'interactive',
    query: positionalQuery(['taskId']),
  },
  getTaskNoteHistory: {
    get: true,
    path: '/api/task-context/note-history',
    lane: 'interactive',
    query: positionalQuery(['taskId', 'noteId']),
  },
  getTaskNoteRevision: {
    reads: true,
    path: '/api/task-context/note-revision',
    lane: 'interactive',
    body: namedBody(['taskId', 'noteId', 'version']),
  },
  restoreTaskNoteRevision: {
    path: '/api/task-context/note-restore',
    lane: 'interactive',
    body: namedBody(['taskId', 'noteId', 'version', 'expectedVersion']),
  },
  listReviewItems: { get: true, path: '/api/review-items', lane: 'interactive', query: positionalQuery(['taskId']) },
  createReviewItem: { path: '/api/review-items', lane: 'interactive', body: namedBody(['input']) },
  updateReviewItemBody: {
    path: '/api/review-items/body',
    lane: 'interactive',
    body: namedBody(['taskId', 'id', 'body']),
  },
  deleteReviewItems: {
    delete: true,
    path: '/api/review-items',
    lane: 'interactive',
    body: namedBody(['taskId', 'ids']),
  },
  attachReviewItems: {
    path: '/api/review-items/attach',
    lane: 'interactive',
    body: namedBody(['taskId', 'ids', 'sessionId', 'reclaimPromptId']),
  },
  detachReviewItems: { path: '/api/review-items/detach', lane: 'interactive', body: namedBody(['taskId', 'ids']) },
  resolveReviewItems: { path: '/api/review-items/resolve', lane: 'interactive', body: namedBody(['taskId', 'ids']) },
  reopenReviewItems: { path: '/api/review-items/reopen', lane: 'interactive', body: namedBody(['taskId', 'ids']) },
  markReviewItemsRead: {
    path: '/api/review-items/read',
    lane: 'interactive',
    body: namedBody(['taskId', 'ids', 'upTo']),
  },
  markReviewItemUnread: { path: '/api/review-items/unread', lane: 'interactive', body: namedBody(['taskId', 'id']) },

  // Task sharing by link
  getTaskShareOptions: {
    get: true,
    path: '/api/task-sharing/options',
    lane: 'interactive',
    query: positionalQuery(['taskId']),
  },
  createTaskShare: { path: '/api/task-sharing/create', lane: 'interactive', body: 'first-arg' },
  previewTaskShare: { path: '/api/task-sharing/preview', lane: 'interactive', body: 'first-arg' },
  importTaskShare: { path: '/api/task-sharing/import', lane: 'interactive', body: 'first-arg' },
  revokeTaskShare: { path: '/api/task-sharing/revoke', lane: 'upstream', body: 'first-arg' },
  listTaskShares: { get: true, path: '/api/task-sharing/shares', lane: 'interactive' },

  // Task groups, projects and dashboard views
  listTaskGroups: { get: true, path: '/api/task-groups', lane: 'interactive' },
  createTaskGroup: { path: '/api/task-groups', lane: 'interactive', body: namedBody(['input']) },
  updateTaskGroup: { path: '/api/task-group-update', lane: 'interactive', body: namedBody(['id', 'patch']) },
  deleteTaskGroup: { delete: true, path: '/api/task-groups', lane: 'interactive', body: namedBody(['id']) },
  setTaskGroup: { path: '/api/task-group-members', lane: 'interactive', body: namedBody(['taskIds', 'groupId']) },
  reorderTaskGroup: { path: '/api/task-group-order', lane: 'interactive', body: namedBody(['groupId', 'anchor']) },
  listProjects: { get: true, path: '/api/projects', lane: 'interactive' },
  createProject: { path: '/api/projects', lane: 'interactive', body: namedBody(['name', 'repoIds']) },
  updateProject: { path: '/api/project-edit', lane: 'interactive', body: namedBody(['id', 'patch']) },
  setProjectRepoMembership: {
    path: '/api/project-repo-membership',
    lane: 'interactive',
    body: namedBody(['id', 'repoId', 'member']),
  },
  deleteProject: { delete: true, path: '/api/projects', lane: 'interactive', body: namedBody(['id']) },
  listDashboardViews: { get: true, path: '/api/dashboard-views', lane: 'interactive' },
  createDashboardView: { path: '/api/dashboard-views', lane: 'interactive', body: namedBody(['input']) },
  updateDashboardView: { path: '/api/dashboard-view-update', lane: 'interactive', body: namedBody(['id', 'patch']) },
  deleteDashboardView: { delete: true, path: '/api/dashboard-views', lane: 'interactive', body: namedBody(['id']) },
  reorderDashboardViews: {
    path: '/api/dashboard-views-reorder',
    lane: 'interactive',
    body: namedBody(['ids', 'anchor']),
  },
  ensureDashboardViews: { path: '/api/dashboard-views-ensure', lane: 'interactive', body: namedBody(['seeds']) },
  listDashboardViewTaskOrders: { get: true, path: '/api/dashboard-view-task-orders', lane: 'interactive' },
  reorderDashboardViewTask: {
    path: '/api/dashboard-view-task-order',
    lane: 'interactive',
    body: namedBody(['viewId', 'taskId', 'anchor', 'adopt', 'replaces']),
  },
  reorderDashboardViewTasks: {
    path: '/api/dashboard-view-task-order-many',
    lane: 'interactive',
    body: namedBody(['viewId', 'taskIds', 'anchor', 'adopt', 'replaces']),
  },

  // Repositories, onboarding and locations
  getRepos: { get: true, path: '/api/repos', lane: 'interactive' },
  addRepo: { path: '/api/repos', lane: 'interactive', body: 'first-arg' },
  updateRepo: { path: '/api/repo-update', lane: 'interactive', body: namedBody(['id', 'patch']) },
  removeRepo: { delete: true, path: '/api/repos', lane: 'interactive', body: namedBody(['id']) },
  removeUnusedRepos: { path: '/api/repos-remove-unused', lane: 'interactive', body: namedBody(['repoIds']) },
  rescanDefaultRepositoriesRoot: { path: '/api/repos-rescan', lane: 'interactive' },
  inspectRepoSource: { path: '/api/repo-source-inspect', lane: 'interactive', body: namedBody(['source']) },
  listOnboardingRepoCandidates: {
    reads: true,
    path: '/api/repos-onboarding-candidates',
    lane: 'interactive',
    body: optionalNamedBody(['options']),
  },
  completeOnboardingRepos: { path: '/api/repos-onboarding-complete', lane: 'interactive', body: namedBody(['input']) },
  importOnboardingRepos: { path: '/api/repos-import-onboarding', lane: 'interactive' },
  mergeOnboardingHostProjection: {
    path: '/api/onboarding-host-projection/merge',
    lane: 'interactive',
    body: namedBody(['projection']),
  },
  rememberTrackerProjectRepos: { path: '/api/tracker-project-repos', lane: 'interactive', body: namedBody(['merges']) },
  listFsResources: { get: true, path: '/api/fs-resources', lane: 'interactive' },
  addFsResource: { path: '/api/fs-resources', lane: 'interactive', body: 'first-arg' },
  addLocationByPath: { path: '/api/locations', lane: 'interactive', body: namedBody(['path']) },
  updateFsResource: { path: '/api/fs-resource-update', lane: 'interactive', body: namedBody(['id', 'patch']) },
  removeFsResource: { delete: true, path: '/api/fs-resources', lane: 'interactive', body: namedBody(['id']) },
  trustLocations: { path: '/api/locations-trust', lane: 'interactive', body: namedBody(['locations']) },
  listTrustedFolders: { get: true, path: '/api/trusted-folders', lane: 'interactive' },
  addTrustedFolder: { path: '/api/trusted-folders-add', lane: 'interactive', body: namedBody(['path']) },
  removeTrustedFolder: { path: '/api/trusted-folders-remove', lane: 'interactive', body: namedBody(['path']) },

  // Session metadata kept by the app
  saveSessionMetadata: { path: '/api/session-metadata', lane: 'interactive', body: 'first-arg' },
  getSessionMetadata: { get: true, path: '/api/session-metadata', lane: 'interactive', query: positionalQuery(['id']) },
  getSessionsForWorktree: {
    get: true,
    path: '/api/sessions-by-worktree',
    lane: 'interactive',
    query: positionalQuery(['worktreePath', 'taskId']),
  },

  // Files and folders of the back end's machine
  listDirectory: { get: true, path: '/api/list-directory', lane: 'interactive', query: positionalQuery(['path']) },
  getHomeDirectory: { get: true, path: '/api/home-directory', lane: 'interactive' },
  createDirectory: { path: '/api/create-directory', lane: 'interactive', body: namedBody(['parentPath', 'name']) },
  readFile: { path: '/api/read-file', lane: 'interactive', body: namedBody(['path', 'range']), ownHandler: ['http'] },
  readFileForPreview: {
    path: '/api/read-file-for-preview',
    lane: 'background',
    body: namedBody(['path', 'range']),
    ownHandler: ['http'],
  },
  statPaths: { reads: true, path: '/api/stat-paths', lane: 'interactive', body: namedBody(['paths', 'baseDir']) },
  locateFile: { path: '/api/locate-file', lane: 'interactive', body: namedBody(['path', 'baseDir']) },
  locateFileForPreview: { path: '/api/locate-file-for-preview', lane: 'background', body: namedBody(['path']) },
  openHtmlPreview: { path: '/api/html-preview/open', lane: 'interactive', body: namedBody(['path']) },
  resolveDesktopPath: { path: '/api/resolve-desktop-path', lane: 'interactive', body: namedBody(['path']) },
  listRootDir: {
    get: true,
    path: '/api/list-root-dir',
    lane: 'interactive',
    query: positionalQuery(['rootPath', 'relPath']),
  },
  searchRootFiles: {
    get: true,
    path: '/api/search-root-files',
    lane: 'interactive',
    query: positionalQuery(['rootPath', 'query']),
  },
  searchFiles: { reads: true, path: '/api/files/search', lane: 'interactive', body: 'first-arg' },
  warmFileSearch: { path: '/api/files/search-warm', lane: 'background', body: 'first-arg' },
  setFileWatch: { path: '/api/file-watch', lane: 'interactive', body: namedBody(['leaseId', 'paths', 'previewPaths']) },

  // Opening things on the local desktop and desktop hand-offs
  getInstalledEditors: { get: true, path: '/api/editors', lane: 'interactive' },
  openInEditor: {
    path: '/api/open-in-editor',
    lane: 'interactive',
    body: namedBody(['editorId', 'folderPath', 'position']),
    transports: 'local-only',
  },
  openInFileManager: {
    path: '/api/open-in-file-manager',
    lane: 'interactive',
    body: namedBody(['folderPath']),
    transports: 'local-only',
  },
  openInTerminal: {
    path: '/api/open-in-terminal',
    lane: 'interactive',
    body: namedBody(['folderPath']),
    transports: 'local-only',
  },
  revealInFileManager: {
    path: '/api/reveal-in-file-manager',
    lane: 'interactive',
    body: namedBody(['filePath']),
    transports: 'local-only',
  },
  openFileWithDefaultApp: {
    path: '/api/open-file-with-default-app',
    lane: 'interactive',
    body: namedBody(['filePath']),
    transports: 'local-only',
  },
  reportBrowserHost: {
    path: '/api/browser/host',
    lane: 'interactive',
    body: namedBody(['report']),
    transports: 'local-only',
  },
  answerBrowserRequest: {
    path: '/api/browser/answer',
    lane: 'interactive',
    body: namedBody(['requestId', 'answer']),
    transports: 'local-only',
  },
  reportDesktopLinkHost: { path: '/api/desktop-link-host', lane: 'background', body: namedBody(['host']) },
  showSystemNotification: { path: '/api/notify/system', lane: 'interactive', body: namedBody(['input']) },
  getHostCapabilities: { get: true, path: '/api/host-capabilities', lane: 'interactive' },

  // Settings, actions and requests that need the user
  getSettings: { get: true, path: '/api/settings', lane: 'interactive' },
  setSetting: { path: '/api/settings', lane: 'interactive', body: namedBody(['key', 'value']) },
  clearSetting: { path: '/api/settings/clear', lane: 'interactive', body: namedBody(['key']) },
  ackSettingApply: { path: '/api/settings/apply-ack', lane: 'interactive', body: namedBody(['requestId', 'outcome']) },
  claimUiRequest: { path: '/api/ui/claim', lane: 'interactive', body: namedBody(['requestId', 'decision']) },
  saveAction: { path: '/api/actions/save', lane: 'interactive' },
  mutateActions: { path: '/api/actions/mutate', lane: 'interactive' },
  getSleepBlockingStatus: { get: true, path: '/api/power/sleep-blocking', lane: 'interactive' },
  reportAttendance: { path: '/api/attendance', lane: 'interactive', body: namedBody(['attended', 'timeZone']) },

  // Themes
  listUserThemes: { get: true, path: '/api/user-themes', lane: 'interactive' },
  rescanUserThemes: { path: '/api/user-themes-rescan', lane: 'background' },
  readUserThemeFile: { get: true, path: '/api/user-theme-file', lane: 'interactive', query: positionalQuery(['file']) },
  ensureThemesFolder: { path: '/api/user-themes-folder', lane: 'interactive' },
  trashUserThemeFile: { path: '/api/user-theme-trash', lane: 'interactive', body: namedBody(['file']) },
  getThemeGallery: { get: true, path: '/api/theme-gallery', lane: 'upstream', query: forceRefreshQuery },
  installGalleryTheme: {
    path: '/api/theme-gallery-install',
    lane: 'interactive',
    body: namedBody(['slug', 'options']),
  },

  // Imports from other agent tools
  listImportSources: { get: true, path: '/api/import-sources', lane: 'interactive' },
  listImportWorkspaces: {
    get: true,
    path: '/api/import-workspaces',
    lane: 'interactive',
    query: positionalQuery(['sourceId']),
  },
  countImportable: {
    get: true,
    path: '/api/import-sources/importable',
    lane: 'interactive',
    query: positionalQuery(['sourceId']),
  },
  startImportRun: { path: '/api/import-runs', lane: 'interactive', body: namedBody(['request']) },
  getImportRun: { get: true, path: '/api/import-runs/current', lane: 'interactive' },
  stopImportRun: { path: '/api/import-runs/stop', lane: 'interactive', body: namedBody(['runId']) },
  retryImportItem: {
    path: '/api/import-runs/retry',
    lane: 'interactive',
    body: namedBody(['runId', 'sourceId', 'kind', 'key']),
  },
  dismissImportRun: { path: '/api/import-runs/dismiss', lane: 'interactive', body: namedBody(['runId']) },

  // Repository commands
  listRepoCommands: { get: true, path: '/api/repo-commands', lane: 'interactive', query: positionalQuery(['repoId']) },
  editRepoCommands: { path: '/api/repo-commands/edit', lane: 'interactive', body: namedBody(['repoId', 'edits']) },
  runRepoCommand: { path: '/api/repo-commands/run', lane: 'interactive', body: namedBody(['req']) },
  stopRepoCommand: { path: '/api/repo-commands/stop', lane: 'interactive', body: namedBody(['runId']) },
  listActiveCommandRuns: { get: true, path: '/api/repo-commands/active', lane: 'interactive' },

  // Editor and task drafts
  getEditorDraft: {
    get: true,
    path: '/api/editor-draft',
    lane: 'interactive',
    query: positionalQuery(['scope', 'scopeId', 'field']),
  },
  setEditorDraft: {
    path: '/api/editor-draft',
    lane: 'interactive',
    body: namedBody(['scope', 'scopeId', 'field', 'content', 'base']),
  },
  listTaskDrafts: { get: true, path: '/api/task-drafts', lane: 'interactive', query: positionalQuery(['taskId']) },
  getTaskDraft: {
    get: true,
    path: '/api/task-drafts/one',
    lane: 'interactive',
    query: positionalQuery(['taskId', 'draftId']),
  },
  putTaskDraft: {
    path: '/api/task-drafts/put',
    lane: 'interactive',
    body: namedBody(['taskId', 'draftId', 'draft', 'baseRev']),
  },
  deleteTaskDraft: {
    path: '/api/task-drafts/delete',
    lane: 'interactive',
    body: namedBody(['taskId', 'draftId', 'baseRev']),
  },

  // Logs, hooks, notices and usage events
  getLogPath: { get: true, path: '/api/log/path', lane: 'interactive' },
  clearLog: { path: '/api/log/clear', lane: 'interactive' },
  packageLogs: { path: '/api/log/package', lane: 'interactive' },
  recordRendererError: { path: '/api/log/renderer', lane: 'interactive', body: namedBody(['payload']) },
  repairHooks: { path: '/api/hooks/repair', lane: 'interactive', body: optionalNamedBody(['adapterId']) },
  dismissNotice: { path: '/api/notices/dismiss', lane: 'interactive', body: namedBody(['noticeId']) },
  track: { path: '/api/track', lane: 'interactive', body: namedBody(['event', 'data']) },

  // Sign-in with the maker's account, feature flags and experiments
  getAuthState: { get: true, path: '/api/auth/state', lane: 'interactive' },
  getConnectionRole: { get: true, path: '/api/auth/role', lane: 'interactive' },
  getLoginUrl: {
    get: true,
    path: '/api/auth/login-url',
    lane: 'interactive',
    query: positionalQuery(['redirectUri', 'mode']),
  },
  getCredentialEpoch: { get: true, path: '/api/auth/credential-epoch', lane: 'interactive' },
  getConnectUrl: {
    reads: true,
    path: '/api/auth/connect-url',
    lane: 'interactive',
    body: namedBody(['redirectUri', 'providerId', 'expectedEpoch']),
  },
  exchangeAuthCode: { path: '/api/auth/exchange-code', lane: 'interactive', body: namedBody(['code']) },
  setAccessToken: {
    path: '/api/auth/access-token',
    lane: 'interactive',
    body: namedBody(['token', 'expiresAt', 'holderId']),
    transports: 'http-only',
  },
  clearInMemoryAuth: {
    path: '/api/auth/access-token/clear',
    lane: 'interactive',
    body: optionalNamedBody(['opts']),
    transports: 'http-only',
  },
  logout: { path: '/api/auth/logout', lane: 'interactive' },
  listFeatureFlags: { get: true, path: '/api/feature-flags', lane: 'interactive', query: featureFlagsQuery },
  listExperimentArms: { get: true, path: '/api/experiments', lane: 'interactive' },
})
