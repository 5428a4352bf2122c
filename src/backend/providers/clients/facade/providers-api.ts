/*
 * Gives named methods to the operations of the providers and runs them through the inherited
 * runner, which finds the token and types the failures. Arguments are spread after the options, so
 * they win over a field of the same name. The answers come in several shapes: bare data, a page
 * with a cursor, a drained list or a numbered page. Some reads also turn a failure that means "not
 * found" into undefined or a `ProviderNotFoundError`.
 */
import { isAzureIntegration } from '#common/providers/integration-ids.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { ProviderPage } from '#common/providers/provider-records.ts'
import { isRepositoryList, type RepositoriesInput, type RepositoryInput } from '#common/providers/search-criteria.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { statusOfFailure } from '../core/classify-failure.ts'
import { ProviderNotFoundError } from '../core/errors.ts'
import type { AzureProjectInput, GitLabAssociation } from './descriptor.ts'
import type { CallOptions, OptionsOf, TokenRecord } from './operation-runner.ts'
import { noCursor } from './page-cursor.ts'
import { TrackerReads } from './tracker-reads.ts'

/** The messages with which API classes report a missing repository. GraphQL hosts answer one with status 200. */
const missingRepository = /^(Repository|Project)( .+)? not found\.?$/
/**
 * Wider than `missingRepository`, because a read of an issue can fail on the issue as well as on
 * its repository.
 */
const missingIssue = /^(Repository|Project|Issue)( .+)? not found\.?$/

/**
 * The wording counts only for an error without a status. A failure that carries one is left to the
 * handling by status, whatever its message says.
 */
const saysMissing = (error: unknown, words: RegExp): error is Error =>
  statusOfFailure(error) === undefined && words.test(errorMessage(error))

/**
 * Keeps an undefined answer undefined, so callers can tell a provider without the operation from
 * an empty page. Absent page information means that no page follows.
 */
const toNumberedPage = <Item>(page: ProviderPage<Item[]> | undefined) =>
  page && { data: page.data, hasMore: page.pageInfo?.hasNextPage ?? false, nextPage: page.pageInfo?.nextPage ?? null }

/**
 * The one object through which integrations reach the API classes of all hosts and trackers. A read that has no method
 * here goes through `run`, `read`, `getPagedResult` or `getAllPages`.
 */
export class ProvidersApi extends TrackerReads {
  getCurrentUser(token: TokenRecord, options: CallOptions = {}) {
    // The options are the whole input. `run` takes the call options out of it, so the operation
    // itself gets an empty object.
    return this.read(token, 'getCurrentUserFn', options)
  }

  getCurrentUserForInstance(token: TokenRecord, namespace: string, options: CallOptions = {}) {
    return this.read(token, 'getCurrentUserForInstanceFn', { ...options, namespace })
  }

  /** Reads a repository. Fails with `ProviderNotFoundError` when it does not exist. */
  async getRepo(token: TokenRecord, namespace: string, name: string, project?: string, options: CallOptions = {}) {
    if (isAzureIntegration(token.providerId)) {
      // Azure needs the project to find a repository, so without one the answer is undefined and
      // nothing is requested. This read stands outside the `try`, so its failures pass through
      // unchanged.
      return project ? this.read(token, 'getRepoOfProjectFn', { ...options, namespace, name, project }) : undefined
    }
    try {
      // The `await` is needed here: a promise returned without it would reject after the `catch`
      // could see it.
      return await this.read(token, 'getRepoFn', { ...options, namespace, name, project })
    } catch (error) {
      // An error that already has the right type is passed on as it is, not wrapped a second time.
      throw !ProviderNotFoundError.is(error) && saysMissing(error, missingRepository)
        ? new ProviderNotFoundError(error)
        : error
    }
  }

  getPullRequestForRepo(
    token: TokenRecord,
    repo: RepositoryInput,
    number: number,
    options: OptionsOf<'getPullRequestForRepoFn', 'repo' | 'number'> = {},
  ) {
    // Undefined stands both for a pull request that doesn't exist and for a provider without this
    // operation; other failures are thrown.
    return this.readIfExists(token, 'getPullRequestForRepoFn', { ...options, repo, number })
  }

  getPullRequestsForRepo(
    token: TokenRecord,
    repo: RepositoryInput,
    options: OptionsOf<'getPullRequestsForRepoFn', 'repo'> = {},
  ) {
    // A `cursor` among the options must be one from an earlier answer's `paging`, because it is
    // decoded before the operation sees it.
    return this.getPagedResult(token, 'getPullRequestsForRepoFn', { ...options, repo })
  }

  getPullRequestsForRepos(
    token: TokenRecord,
    repos: RepositoryInput[],
    options: OptionsOf<'getPullRequestsForReposFn', 'repos'> = {},
  ) {
    return this.getPagedResult(token, 'getPullRequestsForReposFn', { ...options, repos })
  }

  getPullRequestsForUser(
    token: TokenRecord,
    username: string,
    options: OptionsOf<'getPullRequestsForUserFn', 'username'> = {},
  ) {
    return this.getPagedResult(token, 'getPullRequestsForUserFn', { ...options, username })
  }

  /** Merges a pull request. Answers false without a request when it doesn't say which commit is to be merged. */
  async mergePullRequest(
    token: TokenRecord,
    pullRequest: PullRequest,
    options: OptionsOf<'mergePullRequestFn', 'pullRequest'> = {},
  ) {
    const { id, refs, project, repository, version } = pullRequest
    // The head commit pins what is merged, and `azureDevOps` also needs the project to address the
    // repository.
    if (!refs?.head.sha || (token.providerId === 'azureDevOps' && !project)) return false
    // `run` skips an operation that the provider lacks without failing, which would look like a
    // merge below. Asking the descriptor first keeps the two apart. The token is looked up here
    // and again in `run`.
    if (!(await this.ensureProviderToken(token)).provider.mergePullRequestFn) return false
    const { repo, owner } = repository
    // The model is reshaped to what the operation takes: an id of '42' becomes number 42, the
    // repository's name serves as its id, too, and an absent project becomes an empty name.
    await this.run(token, 'mergePullRequestFn', {
      ...options,
      pullRequest: {
        headRef: { oid: refs.head.sha },
        id,
        number: Number.parseInt(id, 10),
        repository: { id: repo, name: repo, project: project?.name ?? '', owner: { login: owner } },
        version,
      },
    })
    // Reached only if `run` didn't throw, so a failed merge is an error and never false.
    return true
  }

  getIssue(token: TokenRecord, input: OptionsOf<'getIssueFn'>) {
    return this.readIfExists(token, 'getIssueFn', input)
  }

  async getIssueForRepo(
    token: TokenRecord,
    { namespace, name }: RepositoryInput,
    number: number | string,
    options: CallOptions = {},
  ) {
    try {
      const issue = await this.read(token, 'getIssueFn', { ...options, namespace, name, number: String(number) })
      // An empty answer is treated as a failure, not as a missing issue: this message doesn't
      // match `missingIssue`, so the `catch` throws it on.
      if (!issue) throw new Error(`No data returned for issue ${number}`)
      return issue
    } catch (error) {
      // Only a message such as "Issue 7 not found" without a status gives undefined. A not-found
      // failure with a status is thrown, unlike in `getIssue`.
      if (saysMissing(error, missingIssue)) return undefined
      throw error
    }
  }

  getIssuesForRepos(
    token: TokenRecord,
    repos: RepositoriesInput,
    options: OptionsOf<'getIssuesForReposFn', 'repos' | 'repoIds'> = {},
  ) {
    // The operation takes repositories or their ids in separate fields, and just one of them is
    // set.
    const scope = isRepositoryList(repos) ? { repos } : { repoIds: repos }
    return this.getPagedResult(token, 'getIssuesForReposFn', { ...options, ...scope })
  }

  getIssuesForCurrentUser(token: TokenRecord, options: OptionsOf<'getIssuesForCurrentUserFn'> = {}) {
    return this.getPagedResult(token, 'getIssuesForCurrentUserFn', options)
  }

  getGitHubOrgsForCurrentUser(token: TokenRecord, options: CallOptions = {}) {
    return this.getAllPages(token, 'getOrgsForCurrentUserFn', options)
  }

  getGitlabGroupsForCurrentUser(token: TokenRecord, options: CallOptions & { topLevelOnly?: boolean } = {}) {
    // `topLevelOnly` isn't a call option, so it stays in the input and goes along with the request
    // for each page.
    return this.getAllPages(token, 'getGroupsForCurrentUserFn', options)
  }

  getGitLabPullRequestsForUserAssociation(
    token: TokenRecord,
    username: string,
    association: GitLabAssociation,
    options: OptionsOf<'getGitLabPullRequestsForUserAssociationFn', 'username' | 'association'> = {},
  ) {
    return this.getPagedResult(token, 'getGitLabPullRequestsForUserAssociationFn', {
      ...options,
      username,
      association,
    })
  }

  async getBitbucketResourcesForCurrentUser(token: TokenRecord) {
    const { values, truncated, metadata } = await this.getAllPages(token, 'getBitbucketResourcesForCurrentUserFn', {})
    // The pages are already drained, so there is no cursor to go on with. `truncated` is the sign
    // that the drain stopped early.
    return { values, paging: { cursor: noCursor, more: false, truncated }, ...(metadata && { metadata }) }
  }

  async getBitbucketPullRequestsAuthoredByUserForWorkspace(
    token: TokenRecord,
    userId: string,
    workspaceSlug: string,
    options: OptionsOf<'getBitbucketPullRequestsAuthoredByUserForWorkspaceFn', 'userId' | 'workspaceSlug'> = {},
  ) {
    const input = { ...options, userId, workspaceSlug }
    // This list is paged by number, so callers pass back `nextPage` and not a page cursor.
    return toNumberedPage(await this.run(token, 'getBitbucketPullRequestsAuthoredByUserForWorkspaceFn', input))
  }

  async getBitbucketServerPullRequestsForCurrentUser(
    token: TokenRecord,
    baseUrl: string,
    options: OptionsOf<'getBitbucketServerPullRequestsForCurrentUserFn'> = {},
  ) {
    // `baseUrl` is a call option: it selects the host of the request and isn't part of the
    // operation's input.
    return toNumberedPage(
      await this.run(token, 'getBitbucketServerPullRequestsForCurrentUserFn', { ...options, baseUrl }),
    )
  }

  getReposForAzureProject(
    token: TokenRecord,
    namespace: string,
    project: string,
    options: CallOptions & { cursor?: string } = {},
  ) {
    return this.getPagedResult(token, 'getReposForAzureProjectFn', { ...options, namespace, project })
  }

  async getPullRequestsForAzureProjects(
    token: TokenRecord,
    projects: AzureProjectInput[],
    options: OptionsOf<'getPullRequestsForAzureProjectsFn', 'projects'> = {},
  ) {
    // `isPAT` comes last so that the options can't switch it off; the token is then sent as a
    // personal one, whatever its record says.
    const page = await this.run(token, 'getPullRequestsForAzureProjectsFn', { ...options, projects, isPAT: true })
    // An absent answer becomes an empty list, so look at `metadata` to learn whether a list is
    // incomplete.
    return { values: page?.data ?? [], metadata: page?.metadata }
  }

  async getPullRequestsForAzureProject(
    token: TokenRecord,
    project: AzureProjectInput,
    options: OptionsOf<'getPullRequestsForAzureProjectFn', keyof AzureProjectInput> = {},
  ) {
    // As in the read for several projects, `isPAT` is fixed to true, but here the page number is
    // passed on.
    return toNumberedPage(
      await this.run(token, 'getPullRequestsForAzureProjectFn', { ...options, ...project, isPAT: true }),
    )
  }
}
