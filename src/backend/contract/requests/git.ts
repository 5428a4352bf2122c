/*
 * Declares how git calls travel: every entry sets a lane and, where it takes arguments, a codec
 * that turns them into a query or a body and back. defineRequestGroup copies the codec's functions
 * onto the entry and derives a path where none is given, so diffStaged is found at
 * /git/diff-staged and renaming such an entry moves its path. Names in a codec stand for argument
 * positions, so their order has to match the order in which callers and handlers pass them.
 * Several entries may share a path if their verbs differ, as the three on /git/worktrees do. The
 * two codecs defined here serve calls whose second argument is an optional record.
 */
import { isRecord } from '#common/json/read.ts'
import { defineRequestGroup } from './define.ts'
import { forceRefreshQuery, namedBody, numberParameter, pickParameters, positionalQuery } from './forms.ts'
import type { QueryCodec } from './method.ts'

/** The arguments: repository path, optional {`offset`, `limit`}. */
const trackedPageQuery: QueryCodec = {
  queryFields: ['repoPath', 'page'],
  // The page is flattened into the same query as the repository path, since positionalQuery would
  // turn a record into the text [object Object]. A member of the wrong type is left out rather
  // than converted, so a limit passed as the text 200 isn't sent. Zero is kept, because only null
  // and undefined are dropped: '/r' with offset 0 and limit 200 gives repoPath /r, offset 0 and
  // limit 200, in that order. Without a page, pickParameters returns an empty record and the path
  // travels alone. Names and types here have to stay in step with what fromQuery reads.
  toQuery: ([repoPath, page]) => ({
    ...pickParameters({ repoPath }, { repoPath: 'string' }),
    ...pickParameters(page, { offset: 'number', limit: 'number' }),
  }),
  // The handler gets two arguments even if the caller passed one: an absent page arrives as offset
  // 0 and limit 0, so the two cases look alike to it. The fallback replaces only undefined, which
  // stands for a missing parameter. An empty offset or a limit of x reads as NaN and stays NaN, so
  // the handler can still tell a malformed number from an absent one; falling back with || would
  // hide that. Negative and fractional numbers pass unchanged, so range checks are left to the
  // handler. A missing repository path reads as null.
  fromQuery: (query) => [
    query.get('repoPath'),
    { offset: numberParameter(query, 'offset') ?? 0, limit: numberParameter(query, 'limit') ?? 0 },
  ],
}

/** The arguments: repository id, optional {`pullRequests`, true by default}. */
const branchInventoryQuery: QueryCodec = {
  queryFields: ['repoId', 'options'],
  // Only an explicit false is sent, because true is the default: 'r1' with pullRequests true gives
  // just repoId=r1, the same as 'r1' without options. The comparison is strict, so null, 0 or a
  // missing member also count as the default. The flag is written as the text 0, which fromQuery
  // compares literally, so both sides have to change together. The record check comes first
  // because options may be undefined, and reading a member of that would throw. A repository id
  // that is no string is left out instead of being converted.
  toQuery: ([repoId, options]) => ({
    ...pickParameters({ repoId }, { repoId: 'string' }),
    ...(isRecord(options) && options.pullRequests === false ? { pullRequests: '0' } : {}),
  }),
  // The length of the list depends on the query. With pullRequests=0 the handler gets the id and a
  // record that says false; otherwise it gets the id alone, so its own default applies. Thus
  // repoId=r1 decodes to one argument, not to r1 followed by undefined. Any other text, such as 1
  // or false, counts as the default too, and no decoding fails on it. A missing id becomes an
  // empty text here, whereas the tracked page hands on null, so a handler that checks for absence
  // has to test for the form its own codec gives.
  fromQuery: (query) => [
    query.get('repoId') ?? '',
    ...(query.get('pullRequests') === '0' ? [{ pullRequests: false }] : []),
  ],
}

/** Reads and writes of repositories and worktrees. */
export const gitRequests = defineRequestGroup('git', {
  // Status, log and diffs
  status: { get: true, lane: 'background', query: positionalQuery(['repoPath']) },
  worktreeSignals: { get: true, lane: 'background', query: positionalQuery(['worktreePath']) },
  log: { reads: true, lane: 'interactive', body: namedBody(['repoPath', 'params']) },
  diffStaged: { get: true, lane: 'interactive', query: positionalQuery(['repoPath']) },
  diffUnstaged: { get: true, lane: 'interactive', query: positionalQuery(['repoPath']) },
  diffFiles: { reads: true, lane: 'interactive', body: namedBody(['repoPath', 'params']) },
  diffSearch: { reads: true, lane: 'interactive', body: namedBody(['repoPath', 'params']) },
  diffSearchPrepare: { reads: true, lane: 'background', body: namedBody(['repoPath', 'params']) },
  diffWorkingSummary: { get: true, lane: 'background', query: positionalQuery(['repoPath']) },
  diffBaseSummary: { get: true, lane: 'interactive', query: positionalQuery(['repoPath', 'baseSha']) },
  diffCommitSummary: { get: true, lane: 'interactive', query: positionalQuery(['repoPath', 'hash']) },
  diffRangeSummary: { reads: true, lane: 'interactive', body: namedBody(['repoPath', 'params']) },

  // Tracked, untracked and ignored files
  readTrackedLevel: {
    get: true,
    path: '/git/tracked-level',
    lane: 'interactive',
    query: positionalQuery(['repoPath', 'folder', 'known']),
  },
  trackedSummary: {
    get: true,
    path: '/git/tracked-summary',
    lane: 'interactive',
    query: positionalQuery(['repoPath']),
  },
  filterTrackedFiles: {
    reads: true,
    path: '/git/tracked-filter',
    lane: 'interactive',
    body: namedBody(['repoPath', 'filter', 'limit']),
  },
  lookupTrackedPaths: {
    reads: true,
    path: '/git/tracked-lookup',
    lane: 'interactive',
    body: namedBody(['repoPath', 'paths']),
  },
  readTrackedPage: { get: true, path: '/git/tracked-page', lane: 'interactive', query: trackedPageQuery },
  rankTrackedPaths: {
    reads: true,
    path: '/git/tracked-rank',
    lane: 'interactive',
    body: namedBody(['repoPath', 'paths']),
  },
  listIgnoredEntries: {
    get: true,
    path: '/git/ignored-entries',
    lane: 'background',
    query: positionalQuery(['repoPath']),
  },
  folderHoldsIgnored: { get: true, lane: 'interactive', query: positionalQuery(['repoPath', 'folder']) },
  listUntrackedFolderFiles: {
    get: true,
    path: '/git/untracked-folder-files',
    lane: 'background',
    query: positionalQuery(['repoPath', 'folder']),
  },
  classifyUntrackedFile: {
    path: '/git/untracked-file-kind',
    lane: 'interactive',
    body: namedBody(['repoPath', 'path']),
  },

  // Files of a worktree
  getFileContents: {
    reads: true,
    path: '/git/file-contents',
    lane: 'interactive',
    body: namedBody(['repoPath', 'params']),
  },
  findLines: { reads: true, lane: 'interactive', body: namedBody(['repoPath', 'params']) },
  writeWorktreeFile: { path: '/git/worktree-file', lane: 'interactive', body: namedBody(['repoPath', 'params']) },
  deleteWorktreeFiles: {
    path: '/git/worktree-files/delete',
    lane: 'interactive',
    body: namedBody(['repoPath', 'paths', 'options']),
  },

  // Staging, commits and signing
  stage: { lane: 'interactive', body: namedBody(['repoPath', 'files', 'seen']) },
  unstage: { lane: 'interactive', body: namedBody(['repoPath', 'files']) },
  discard: { lane: 'interactive', body: namedBody(['repoPath', 'files', 'options']) },
  commit: { lane: 'interactive', body: namedBody(['repoPath', 'message', 'options']) },
  stopRemoteWork: { path: '/git/remote-work/stop', lane: 'interactive', body: namedBody(['place']) },
  cancelCommit: { path: '/git/commit/cancel', lane: 'interactive', body: namedBody(['repoPath']) },
  getLastCommit: { get: true, path: '/git/last-commit', lane: 'interactive', query: positionalQuery(['repoPath']) },
  isHeadPushed: { get: true, path: '/git/head-pushed', lane: 'interactive', query: positionalQuery(['repoPath']) },
  provideGpgPassphrase: {
    path: '/git/signing/passphrase',
    lane: 'interactive',
    body: namedBody(['sessionId', 'passphrase']),
  },

  // Merge targets, upstreams, conflicts and paused operations
  mergeBase: { get: true, lane: 'interactive', query: positionalQuery(['repoPath', 'target']) },
  getMergeTargetState: {
    get: true,
    path: '/git/merge-target-state',
    lane: 'interactive',
    query: positionalQuery(['repoPath', 'branch']),
  },
  setMergeTarget: { path: '/git/merge-target', lane: 'interactive', body: namedBody(['repoPath', 'branch', 'target']) },
  setUpstream: { path: '/git/upstream', lane: 'interactive', body: namedBody(['repoPath', 'branch', 'upstream']) },
  merge: { lane: 'interactive', body: namedBody(['repoPath', 'branch']) },
  rebase: { lane: 'interactive', body: namedBody(['repoPath', 'upstream']) },
  getOperationStatus: {
    get: true,
    path: '/git/operation-status',
    lane: 'interactive',
    query: positionalQuery(['repoPath']),
  },
  abortOperation: { lane: 'interactive', body: namedBody(['repoPath']) },
  continueOperation: { lane: 'interactive', body: namedBody(['repoPath', 'options']) },
  getConflictingFiles: {
    get: true,
    path: '/git/conflicting-files',
    lane: 'interactive',
    query: positionalQuery(['repoPath']),
  },
  conflictMarkers: { lane: 'interactive', body: namedBody(['repoPath', 'paths']) },
  resolveConflicts: { lane: 'interactive', body: namedBody(['repoPath', 'paths', 'side', 'options']) },

  // Remotes and branches
  push: { lane: 'interactive', body: namedBody(['repoPath', 'options']) },
  pull: { lane: 'interactive', body: namedBody(['repoPath']) },
  fetch: { lane: 'interactive', body: namedBody(['repoPath']) },
  fetchRepoRemotes: { path: '/git/fetch-remotes', lane: 'upstream-slow', body: namedBody(['repoIds', 'intent']) },
  listRemotes: { get: true, path: '/git/remotes', lane: 'background', query: positionalQuery(['repoPath']) },
  listCatalogRemotes: { get: true, path: '/git/catalog-remotes', lane: 'background' },
  getPublishTarget: {
    get: true,
    path: '/git/publish-target',
    lane: 'background',
    query: positionalQuery(['repoPath']),
  },
  branchList: { get: true, path: '/git/branches', lane: 'interactive', query: positionalQuery(['repoPath']) },
  getDefaultBranch: {
    get: true,
    path: '/git/default-branch',
    lane: 'interactive',
    query: positionalQuery(['repoPath']),
  },
  branchRename: { lane: 'interactive', body: namedBody(['repoPath', 'params']) },

  // Repositories and default folders
  inspectCloneTarget: { lane: 'interactive', body: namedBody(['opts']) },
  cloneRepo: { path: '/git/clone', lane: 'interactive', body: namedBody(['opts']) },
  initRepo: { path: '/git/init', lane: 'interactive', body: namedBody(['opts']) },
  declareInterest: { path: '/git/interest', lane: 'interactive', body: namedBody(['interest']) },
  getDefaultWorktreeRoot: { get: true, path: '/git/default-worktree-root', lane: 'interactive' },
  getDefaultRepositoriesRoot: { get: true, path: '/git/default-repositories-root', lane: 'interactive' },
  getDefaultTasksRoot: { get: true, path: '/git/default-tasks-root', lane: 'interactive' },

  // Worktrees and the branch inventory
  discoverWorktrees: {
    get: true,
    path: '/git/worktrees',
    lane: 'interactive',
    query: positionalQuery(['repoPath', 'repoId']),
  },
  createWorktree: { path: '/git/worktrees', lane: 'interactive', body: namedBody(['repoPath', 'repoId', 'params']) },
  recreateWorktree: {
    path: '/git/worktree-recreate',
    lane: 'interactive',
    body: namedBody(['repoPath', 'repoId', 'worktreeId', 'options']),
  },
  deleteWorktree: {
    delete: true,
    path: '/git/worktrees',
    lane: 'interactive',
    body: namedBody(['repoPath', 'repoId', 'worktreePath', 'options']),
  },
  inspectWorktreeDeletion: {
    get: true,
    path: '/git/worktree-deletion-guard',
    lane: 'interactive',
    query: positionalQuery(['repoPath', 'repoId', 'worktreePath', 'excludeTaskId']),
  },
  reclaimWorktrees: { path: '/git/worktree-reclaim', lane: 'interactive', body: namedBody(['targets', 'options']) },
  listWorktreeInventory: { get: true, path: '/git/worktree-inventory', lane: 'background', query: forceRefreshQuery },
  inspectWorktreeInventory: {
    path: '/git/worktree-inventory-inspect',
    lane: 'background',
    body: namedBody(['worktreeIds']),
  },
  listBranchInventory: { get: true, path: '/git/branch-inventory', lane: 'background', query: branchInventoryQuery },
  checkBranchConflicts: {
    get: true,
    path: '/git/branch-conflicts',
    lane: 'background',
    query: positionalQuery(['repoId', 'branch']),
  },
  checkBranchLanded: {
    get: true,
    path: '/git/branch-landed',
    lane: 'background',
    query: positionalQuery(['repoId', 'branch']),
  },
  deleteLocalBranch: {
    delete: true,
    path: '/git/branch-inventory/local',
    lane: 'interactive',
    body: namedBody(['repoId', 'branch', 'opts']),
  },
  deleteRemoteBranch: {
    delete: true,
    path: '/git/branch-inventory/remote',
    lane: 'interactive',
    body: namedBody(['repoId', 'branch', 'remote', 'opts']),
  },
})
