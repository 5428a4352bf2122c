/*
 * Declares the wire form of the provider group's methods: verb, path, lane and, where one is
 * given, the codec that carries the arguments. The client side turns an entry into a request with
 * `buildRequestCall`, and the server reads the arguments back through the same entry with
 * `decodeRequestArguments`, so a changed path or codec changes both ends at once. Entries with
 * `get` that declare a codec use a query, the others a body; an entry with `reads` is still sent
 * as POST, because the verb depends on `get` and `delete` alone. The HTTP lookup is keyed by verb
 * and path together, so that pair has to stay unique: a later method with the same pair would
 * replace the earlier one in the map.
 */
import { isRecord } from '#common/json/read.ts'
import { defineRequestGroup } from './define.ts'
import {
  forceRefreshQuery,
  namedBody,
  optionalNamedBody,
  pickParameters,
  positionalQuery,
  recordQuery,
} from './forms.ts'
import type { QueryCodec } from './method.ts'

/**
 * Extends `forceRefreshQuery` with a `providerId`, so that both travel in the one `options`
 * argument of `listOrgs`. The two directions have to stay in step: a parameter that is written by
 * `toQuery` but not read in `fromQuery` would be lost without an error on the way to the handler.
 */
const orgsQuery: QueryCodec = {
  queryFields: ['options'],
  // Only the first argument is read, and it may be absent. The `isRecord` check comes before the
  // access to `providerId`, since reading a property of undefined would throw. A missing or empty
  // `providerId` adds no parameter, because spreading an empty object adds nothing. When the whole
  // result is empty, `buildRequestCall` sends the bare path without a question mark.
  toQuery: ([options]) => ({
    ...forceRefreshQuery.toQuery([options]),
    ...(isRecord(options) && options.providerId ? pickParameters(options, { providerId: 'string' }) : {}),
  }),
  // Rebuilds the list of positional arguments, which `decodeRequestArguments` returns as it is.
  // The list holds either one options object or nothing, never an empty object as a placeholder.
  fromQuery: (query) => {
    // `get` answers null for an absent parameter and an empty string for `providerId=`. Both are
    // falsy, so the checks below treat them alike, as no provider.
    const providerId = query.get('providerId')
    // Takes the options object that the shared codec decoded, if there is one. Destructuring an
    // empty list gives undefined here and does not throw.
    const [refresh] = forceRefreshQuery.fromQuery(query)
    // Merges both sources into one object, with `providerId` spread last so that it wins over a
    // member of the same name. With `?providerId=abc` and nothing decoded by the shared codec,
    // `refresh` is undefined; spreading it adds no members, so the result is `[{ providerId: 'abc'
    // }]`. The cast only satisfies the type checker and does not check the value. With neither
    // part present the list is empty, so the handler's `options` is absent, just as in a call
    // without arguments.
    return refresh || providerId ? [{ ...(refresh as object), ...(providerId ? { providerId } : {}) }] : []
  },
}

/** Issues, pull requests and the connections to git hosts and trackers. */
export const providerRequests = defineRequestGroup('provider', {
  // Provider list and lists of issues and pull requests
  listProviders: { get: true, path: '/api/providers', lane: 'interactive', query: forceRefreshQuery },
  listAllIssues: { reads: true, path: '/api/issues', lane: 'upstream-slow', body: 'first-arg' },
  listAllVisibleIssues: { reads: true, path: '/api/issues/all-visible', lane: 'interactive', body: 'first-arg' },
  refreshAllVisibleScope: { path: '/api/issues/all-visible/refresh-scope', lane: 'interactive' },
  listAllPullRequests: { reads: true, path: '/api/pull-requests', lane: 'upstream-slow', body: 'first-arg' },
  retryFailedPullRequests: { path: '/api/pull-requests/retry', lane: 'interactive' },
  listRepoPullRequests: {
    reads: true,
    path: '/api/repo-pull-requests',
    lane: 'upstream-slow',
    body: optionalNamedBody(['params']),
  },
  listRepoIssues: { reads: true, path: '/api/repo-issues', lane: 'upstream-slow', body: optionalNamedBody(['params']) },
  searchIssues: { reads: true, path: '/api/issues/search', lane: 'interactive', body: namedBody(['opts']) },
  cancelIssueSearch: { path: '/api/issues/search/cancel', lane: 'interactive', body: namedBody(['readId']) },
  countIssues: { reads: true, path: '/api/issues/count', lane: 'interactive', body: namedBody(['opts']) },
  issueSearchCapabilities: { path: '/api/issues/search-capabilities', lane: 'interactive', body: namedBody(['opts']) },
  searchPullRequests: {
    reads: true,
    path: '/api/pull-requests/search',
    lane: 'interactive',
    body: namedBody(['opts']),
  },
  cancelPullRequestSearch: {
    path: '/api/pull-requests/search/cancel',
    lane: 'interactive',
    body: namedBody(['readId']),
  },
  pullRequestSearchCapabilities: {
    path: '/api/pull-requests/search-capabilities',
    lane: 'interactive',
    body: namedBody(['opts']),
  },
  countPullRequests: { reads: true, path: '/api/pull-requests/count', lane: 'interactive', body: namedBody(['opts']) },
  resolveProviderAutolinks: { path: '/api/provider-autolinks', lane: 'upstream', body: namedBody(['request']) },

  // Single items, comments, avatars and images
  getIssue: {
    get: true,
    path: '/api/issue',
    lane: 'interactive',
    query: recordQuery(['providerId', 'identifier', 'org', 'repo', 'project', 'host', 'state']),
  },
  getPullRequest: {
    get: true,
    path: '/api/pull-request',
    lane: 'interactive',
    query: recordQuery(['providerId', 'url', 'state', 'visibility', 'org', 'repo', 'project']),
  },
  resolveProviderItem: {
    get: true,
    path: '/api/provider-item',
    lane: 'interactive',
    query: recordQuery(['providerId', 'ref']),
  },
  getProviderAvatar: { get: true, path: '/api/provider-avatar', lane: 'upstream', query: positionalQuery(['url']) },
  getProviderImage: {
    get: true,
    path: '/api/provider-image',
    lane: 'background',
    query: recordQuery(['providerId', 'itemUrl', 'src', 'commentId']),
  },
  getIssueComments: {
    get: true,
    path: '/api/issue-comments',
    lane: 'upstream',
    query: recordQuery(['providerId', 'issueUrl', 'githubIssueNodeId']),
  },
  getIssueCommentsReadKeys: {
    reads: true,
    path: '/api/issue-comments-read-keys',
    lane: 'upstream',
    body: namedBody(['providerIds']),
  },
  listObservedProviderWarnings: { get: true, path: '/api/provider-warnings', lane: 'interactive' },

  // Writes of pull requests and issues
  getPullRequestCreateCapability: { reads: true, path: '/api/pull-request/create-capability', lane: 'upstream' },
  resolvePullRequestWriteTarget: { path: '/api/pull-request/write-target', lane: 'upstream' },
  writePullRequest: { path: '/api/pull-request/write', lane: 'interactive' },
  listIssueWriteRepositories: { reads: true, path: '/api/issue/write-repositories', lane: 'interactive' },
  writeIssue: { path: '/api/issue/write', lane: 'interactive' },
  deleteIssue: { path: '/api/issue/delete', lane: 'interactive' },

  // Correlations of worktrees and tasks with provider items
  getWorktreeCorrelationsBatch: {
    reads: true,
    path: '/api/worktree-correlations',
    lane: 'upstream',
    body: namedBody(['requests']),
  },
  getTaskLinkCorrelations: {
    reads: true,
    path: '/api/task-link-correlations',
    lane: 'upstream',
    body: namedBody(['requests']),
  },
  getTaskPrLinkCheckouts: {
    get: true,
    path: '/api/task-pr-link-checkouts',
    lane: 'background',
    query: positionalQuery(['taskId']),
  },
  getTaskPrLinkCheckoutsBatch: {
    reads: true,
    path: '/api/task-pr-link-checkouts-batch',
    lane: 'background',
    body: namedBody(['taskIds']),
  },

  // Organisations, projects and repositories of a provider
  listOrgs: { get: true, path: '/api/orgs', lane: 'interactive', query: orgsQuery },
  listProviderProjects: {
    get: true,
    path: '/api/provider-projects',
    lane: 'interactive',
    query: recordQuery(['providerId', 'org']),
  },
  listProviderRepos: {
    get: true,
    path: '/api/provider-repos',
    lane: 'interactive',
    query: recordQuery(['providerId', 'org', 'project']),
  },
  listLinearProjects: {
    get: true,
    path: '/api/linear-projects',
    lane: 'interactive',
    query: positionalQuery(['connectionId']),
  },
  refreshProviderProjects: {
    path: '/api/provider-projects/refresh',
    lane: 'interactive',
    body: namedBody(['providerId']),
  },
  refreshProviderRepos: { path: '/api/provider-repos/refresh', lane: 'interactive', body: namedBody(['providerId']) },
  refreshRepoList: { path: '/api/repo-lists/refresh', lane: 'interactive', body: namedBody(['kind']) },
  refresh: { path: '/api/providers/refresh', lane: 'interactive', body: optionalNamedBody(['opts']) },

  // Connections, visibility and read health
  resolveConnectReturn: { path: '/api/providers/resolve-connect-return', lane: 'interactive' },
  registerSelfHosted: {
    path: '/api/providers/register-self-hosted',
    lane: 'interactive',
    body: namedBody(['request']),
  },
  moveSelfHostedConnection: {
    path: '/api/providers/move-self-hosted',
    lane: 'interactive',
    body: namedBody(['request']),
  },
  getCredentialRecovery: { get: true, path: '/api/providers/credential-recovery', lane: 'interactive' },
  disconnect: { path: '/api/providers/disconnect', lane: 'interactive', body: namedBody(['providerId']) },
  disconnectConnection: {
    path: '/api/providers/disconnect-connection',
    lane: 'interactive',
    body: namedBody(['providerId', 'tokenId']),
  },
  prepareReconnect: {
    path: '/api/providers/prepare-reconnect',
    lane: 'interactive',
    body: namedBody(['providerId', 'redirectUri', 'tokenId', 'expectedEpoch']),
  },
  setPrimaryConnection: {
    path: '/api/providers/set-primary',
    lane: 'interactive',
    body: namedBody(['providerId', 'tokenId']),
  },
  setReadConnection: {
    path: '/api/providers/set-read-connection',
    lane: 'interactive',
    body: namedBody(['providerId', 'tokenId']),
  },
  getProviderVisibility: { get: true, path: '/api/providers/visibility', lane: 'interactive' },
  setProviderVisibility: {
    path: '/api/providers/set-visibility',
    lane: 'interactive',
    body: namedBody(['providerId', 'hidden', 'base', 'holder']),
  },
  getTodoReadHealth: { get: true, path: '/api/providers/todo-read-health', lane: 'interactive' },
})
