import type { ItemAccount, RepositoryDescriptor } from '#common/providers/models/item-parts.ts'
import { toProviderReference } from '#common/providers/models/item-parts.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { MergeMethod } from '#common/providers/pull-request-writes.ts'
import type { AuthFailureDetails } from '#common/providers/reads/read-metadata.ts'
import {
  isRepositoryList,
  type PullRequestStateFilter,
  type RepositoriesInput,
} from '#common/providers/search-criteria.ts'
import { sameAzureName } from '#backend/providers/clients/azure/model/addresses.ts'
import type { AzureOrganizationRecord } from '#backend/providers/clients/azure/provider/accounts.ts'
import { path } from '#backend/providers/clients/core/addresses.ts'
import { ProviderReadUnsupportedError, RepositoryPlacementError } from '#backend/providers/clients/core/errors.ts'
import { isPersonalToken, toTokenWithInfo } from '#backend/providers/clients/core/token.ts'
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import type { ProviderSession } from '../frame/session.ts'
import { GitHostIntegration } from '../git-host/git-host-integration.ts'
import type * as Hook from '../git-host/hook-types.ts'
import { type AzureAccess, callAt, collectionApiBaseUrl, toAzureRepository } from './access.ts'
import * as batches from './batches.ts'
import { AzureDirectory } from './directory.ts'
import { listOrganizations, listProjects, listRepositories } from './listings.ts'
import { listMyPullRequests, listPullRequestsOfRepositories } from './pull-request-lists.ts'
import { parseAzurePullRequestUrl } from './pull-request-url.ts'
import { describeAzureRefusal } from './refusals.ts'
import { findAzureRepositoryApiBaseUrl } from './repository-placement.ts'
import { listMyWorkItems, listWorkItemsOfRepositories } from './work-item-lists.ts'

export interface SettledRepository {
  repository: RepositoryDescriptor
  /** The server's address; absent when the repository lies outside of the configured server. */
  baseUrl: string | undefined
  /** Whether it is uncertain which part of the repository's path is the collection. */
  unsettled: boolean
}

const toRepositoryInput = ({ owner, name, project }: RepositoryDescriptor) =>
  toAzureRepository({ namespace: owner, name, project })

/**
 * The common part of the integrations for the cloud service and for servers. A repository's owner is its organization
 * or collection.
 */
export abstract class AzureDevOpsIntegrationBase extends GitHostIntegration {
  protected readonly directory = new AzureDirectory(async (access, preferred) => {
    const user = await this.getCurrentUser(access, preferred)
    return user && this.requestResourcesForUser(access, user.id, preferred)
  })

  protected abstract apiBaseUrlFor(session: ProviderSession): string
  protected abstract getCurrentUser(access: AzureAccess, preferred?: string): Promise<ItemAccount | undefined>
  protected abstract requestResourcesForUser(
    access: AzureAccess,
    userId: string,
    preferred?: string,
  ): Promise<AzureOrganizationRecord[] | undefined>

  parsePullRequestUrl(address: string) {
    return parseAzurePullRequestUrl(address, this.id)
  }

  protected async settleRepository(access: AzureAccess, repository: RepositoryDescriptor): Promise<SettledRepository> {
    return { repository, baseUrl: findAzureRepositoryApiBaseUrl(access.apiBaseUrl, repository), unsettled: false }
  }

  protected async accessOf(session: ProviderSession, signal?: AbortSignal): Promise<AzureAccess> {
    const [api, client] = await Promise.all([this.getProvidersApi(), this.authenticationService.apis.azure])
    if (!client) throw new ProviderReadUnsupportedError(this.name, 'no client to read with')
    const token = toTokenWithInfo(this.id, session)
    const access: AzureAccess = {
      integration: this,
      token,
      discoveryKey: this.#discoveryKey(session),
      apiBaseUrl: this.apiBaseUrlFor(session),
      ownOrganization: this.id === 'azureDevOps' && isPersonalToken(token) ? session.resource?.name : undefined,
      api,
      client,
      signal,
      getFilterUserId: async (organization) =>
        (await this.getFilterAccount(api, session, collectionApiBaseUrl(access, organization), organization))?.id,
    }
    return access
  }

  /** Adds their projects to repositories. Work items and pull requests can't be requested without one. */
  protected async placeRepositories(session: ProviderSession, repos: RepositoriesInput, signal?: AbortSignal) {
    if (!isRepositoryList(repos))
      throw new ProviderReadUnsupportedError(this.name, 'repositories cannot be read by their ids')
    const asked = repos
      .map(toAzureRepository)
      .map(({ namespace, project, name }) => ({ owner: namespace, project, repo: name }))
    const { coordinates } = await this.resolveRepositoryCoordinates(session, asked, signal)
    return coordinates.map(({ owner, project, repo }) => ({ namespace: owner, project, name: repo }))
  }

  async #placeInProjects(session: ProviderSession, repos: RepositoriesInput, signal?: AbortSignal) {
    return (await this.placeRepositories(session, repos, signal)).map(({ project, ...repo }) => {
      if (project) return { ...repo, project }
      throw new ProviderReadUnsupportedError(this.name, `repository '${repo.namespace}/${repo.name}' names no project`)
    })
  }

  #discoveryKey(session: ProviderSession): string {
    return JSON.stringify([this.getSessionFingerprint(session), this.apiBaseUrlFor(session), session.resource?.name])
  }

  /** Where to ask for a repository. Undefined when it names no project or lies on another server. */
  async #getRepositoryTarget(session: ProviderSession, descriptor: RepositoryDescriptor, signal?: AbortSignal) {
    const access = await this.accessOf(session, signal)
    const { repository, baseUrl, unsettled } = await this.settleRepository(access, descriptor)
    const { project, ...repo } = toRepositoryInput(repository)
    return baseUrl && project
      ? { access, client: access.client, call: callAt(access, baseUrl), repo: { ...repo, project }, unsettled }
      : undefined
  }

  protected override async getProviderCurrentAccount(session: ProviderSession) {
    const user = await this.getCurrentUser(await this.accessOf(session))
    return user && { ...user, provider: toProviderReference(this) }
  }

  protected override providerOnDisconnect(): void {
    this.directory.clear()
  }

  protected override describeRefusal(
    session: ProviderSession,
    refusal: AuthFailureDetails,
    context?: { resourceId?: string },
  ) {
    const organization = this.directory
      .peekOrganizations(this.#discoveryKey(session))
      .find(({ id, name }) => id === context?.resourceId || sameAzureName(name, context?.resourceId))
    return describeAzureRefusal(refusal, {
      isCloudOAuth: this.id === 'azureDevOps' && session.type === 'oauth',
      organizationUrl: organization && this.apiBaseUrlFor(session) + path`/${organization.name}`,
    })
  }

  protected override async getProviderOrganizationsForUser(session: ProviderSession) {
    return listOrganizations(await this.accessOf(session), this.directory)
  }

  protected override async getProviderProjectsForOrg(session: ProviderSession, org?: string) {
    return listProjects(await this.accessOf(session), this.directory, org)
  }

  protected override async getProviderRepositoriesForOrg(
    session: ProviderSession,
    org: string,
    options?: Hook.RepositoryListOptions,
  ) {
    return listRepositories(await this.accessOf(session), this.directory, org, options)
  }

  async getRepoInfo({
    connectionId,
    ...reference
  }: Hook.RepositoryReference): Promise<Hook.RepositoryInfo | undefined> {
    const descriptor = { ...reference, key: `${reference.owner}/${reference.name}` }
    if (!toRepositoryInput(descriptor).project) return undefined
    const session = await this.resolveReadSessionOrThrow(connectionId)
    const target = session && (await this.#getRepositoryTarget(session, descriptor))
    if (!target) return undefined
    const { access, call, repo } = target
    const found = await access.api.getRepo(access.token, repo.namespace, repo.name, repo.project, {
      baseUrl: call.baseUrl,
    })
    return found ? { ...found, readAt: { owner: repo.namespace, name: repo.name, project: repo.project } } : undefined
  }

  protected async getProviderDefaultBranch(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    signal?: AbortSignal,
  ) {
    const target = await this.#getRepositoryTarget(session, repository, signal)
    return target?.client.getDefaultBranch(target.call, target.repo)
  }

  protected async getProviderRepositoryMetadata(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    signal?: AbortSignal,
  ) {
    const target = await this.#getRepositoryTarget(session, repository, signal)
    return target?.client.getRepositoryMetadata(target.call, target.repo)
  }

  protected override async getProviderAccountForCommit(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    sha: string,
  ) {
    const target = await this.#getRepositoryTarget(session, repository)
    return target?.client.getAccountForCommit(target.call, target.repo, sha)
  }

  protected async getProviderPullRequestForBranch(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    branch: string,
    options?: Hook.BranchLookupOptions,
  ) {
    const target = await this.#getRepositoryTarget(session, repository)
    return target?.client.getPullRequestForBranch(target.call, target.repo, branch, options?.include)
  }

  protected async getProviderPullRequestForCommit(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    sha: string,
  ) {
    const target = await this.#getRepositoryTarget(session, repository)
    return target?.client.getPullRequestForCommit(target.call, target.repo, sha)
  }

  protected override async getProviderPullRequestsForCommits(
    session: ProviderSession,
    repository: Hook.RepositoryCoordinate,
    shas: readonly string[],
    _options: object,
    signal?: AbortSignal,
  ): Hook.BatchAnswer<PullRequest> {
    if (!(await this.authenticationService.apis.azure)) {
      throw new ProviderReadUnsupportedError(this.name, 'no client to read the pull requests of commits')
    }
    const target = await this.#getRepositoryTarget(session, this.toCommitRepositoryDescriptor(repository), signal)
    if (!target) return undefined
    const items = await target.client.getPullRequestsForCommits(
      target.call,
      target.repo,
      shas,
      this.commitFanOutGate(signal),
    )
    return items.map((item) =>
      target.unsettled && item.status === 'fulfilled' && !item.value
        ? { status: 'rejected', reason: new RepositoryPlacementError(this.name, repository) }
        : item,
    )
  }

  protected override async getProviderPullRequest(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    id: string,
  ) {
    const target = await this.#getRepositoryTarget(session, repository)
    if (!target) return undefined
    const { access, call, repo } = target
    const coordinate = { owner: repo.namespace, project: repo.project, repo: repo.name, number: Number(id) }
    return batches.readPullRequest(access, this.directory.viewers, coordinate, 'point', { baseUrl: call.baseUrl })
  }

  /** Reads a work item. `name` is the project, or a repository's name with the project in it. */
  protected override async getProviderIssue(session: ProviderSession, resource: RepositoryDescriptor, id: string) {
    const access = await this.accessOf(session)
    const { repository } = await this.settleRepository(access, resource)
    const { namespace, project: projectName = repository.name } = toRepositoryInput(repository)
    const organization = (await this.directory.getOrganizations(access, { preferred: namespace }))?.find(({ name }) =>
      sameAzureName(name, namespace),
    )
    if (!organization) return undefined
    const findProject = async (force: boolean) =>
      (await this.directory.getProjects(access, [organization], force)).values.find(
        (each) => sameAzureName(each.name, projectName) || each.id === projectName,
      )
    const project = (await findProject(false)) ?? (await findProject(true))
    if (!project) return undefined
    const viewer = () => this.directory.viewers.getOrganizationViewer(access, organization.name)
    return access.client.getIssue(callAt(access, collectionApiBaseUrl(access, organization.name)), project, id, viewer)
  }

  /**
   * Reads what a number refers to. Work items and pull requests are numbered separately. Azure writes `#1` for a work
   * item and `!1` for a pull request, so the work item wins.
   */
  protected override async getProviderLinkedIssueOrPullRequest(
    session: ProviderSession,
    repository: RepositoryDescriptor,
    { key: id }: { key: string },
    type?: 'issue' | 'pullrequest',
  ) {
    const issue = type === 'pullrequest' ? undefined : await this.getProviderIssue(session, repository, id)
    return issue ?? (type === 'issue' ? undefined : this.getProviderPullRequest(session, repository, id))
  }

  protected override async getProviderIssuesBatch(
    session: ProviderSession,
    targets: readonly Hook.ItemCoordinate[],
    signal?: AbortSignal,
  ) {
    return batches.readWorkItemsBatch(await this.accessOf(session, signal), this.directory.viewers, targets)
  }

  protected override async getProviderPullRequestsBatch(
    session: ProviderSession,
    targets: readonly Hook.ItemCoordinate[],
    _options: object,
    signal?: AbortSignal,
  ) {
    return batches.readPullRequestsBatch(await this.accessOf(session, signal), this.directory.viewers, targets)
  }

  protected override async getProviderIssuesEtagFields(
    session: ProviderSession,
    targets: readonly Hook.ItemCoordinate[],
    _options: object,
    signal?: AbortSignal,
  ) {
    return batches.readWorkItemsEtagFields(await this.accessOf(session, signal), targets)
  }

  protected override async getProviderPullRequestsEtagFields(
    session: ProviderSession,
    targets: readonly Hook.ItemCoordinate[],
    { etagIncludes }: Hook.PullRequestEtagOptions,
    signal?: AbortSignal,
  ) {
    return batches.readPullRequestsEtagFields(await this.accessOf(session, signal), targets, etagIncludes)
  }

  protected override async getProviderPullRequestsForBranches(
    session: ProviderSession,
    targets: readonly Hook.BranchCoordinate[],
    { limit }: Hook.BranchBatchOptions,
    signal?: AbortSignal,
  ) {
    return batches.readPullRequestsOfBranches(
      await this.accessOf(session, signal),
      this.directory.viewers,
      targets,
      limit,
    )
  }

  protected override async getProviderMyPullRequestsForUser(
    session: ProviderSession,
    options: Hook.PullRequestListOptions,
  ) {
    return listMyPullRequests(await this.accessOf(session, options.signal), this.directory, options)
  }

  protected override async getProviderPullRequestsForRepos(
    session: ProviderSession,
    repos: RepositoriesInput,
    options: Hook.PullRequestListOptions,
  ) {
    const placed = await this.#placeInProjects(session, repos, options.signal)
    return listPullRequestsOfRepositories(await this.accessOf(session, options.signal), this.directory, placed, options)
  }

  protected async searchProviderMyPullRequests(
    session: ProviderSession,
    repositories: RepositoryDescriptor[] | undefined,
    signal?: AbortSignal,
    { state }: { state?: PullRequestStateFilter } = {},
  ) {
    if (repositories) return undefined
    return (
      await drainPages((cursor) =>
        this.getProviderMyPullRequestsForUser(session, { state, cursor, signal, projection: 'search' }),
      )
    ).values
  }

  protected override async getProviderIssuesForRepos(
    session: ProviderSession,
    repos: RepositoriesInput,
    options: Hook.IssueListOptions,
  ) {
    const placed = await this.#placeInProjects(session, repos, options.signal)
    return listWorkItemsOfRepositories(await this.accessOf(session, options.signal), this.directory, placed, options)
  }

  async #listMyWorkItems(
    session: ProviderSession,
    repositories: RepositoryDescriptor[] | undefined,
    signal: AbortSignal | undefined,
    options: Hook.IssueListOptions,
  ) {
    const placed = repositories && (await this.#placeInProjects(session, repositories.map(toRepositoryInput), signal))
    return listMyWorkItems(await this.accessOf(session, signal), this.directory, placed, options)
  }

  protected override async searchProviderMyIssues(
    session: ProviderSession,
    repositories?: RepositoryDescriptor[],
    signal?: AbortSignal,
  ) {
    return (await drainPages((cursor) => this.#listMyWorkItems(session, repositories, signal, { cursor }))).values
  }

  protected override async searchProviderMyIssuesWithTruncation(
    session: ProviderSession,
    repositories?: RepositoryDescriptor[],
    signal?: AbortSignal,
    options: Hook.IssueListOptions = {},
  ) {
    const page = await this.#listMyWorkItems(session, repositories, signal, options)
    if (!page) return undefined
    const { values, paging, metadata } = page
    const hasMore = paging?.more ?? false
    return {
      values,
      metadata,
      hasMore,
      cursor: hasMore ? paging?.cursor : undefined,
      truncated: paging?.truncated ?? false,
    }
  }

  protected async mergeProviderPullRequest(
    session: ProviderSession,
    pullRequest: PullRequest,
    options?: { mergeMethod?: MergeMethod },
    signal?: AbortSignal,
  ) {
    const access = await this.accessOf(session, signal)
    const baseUrl = collectionApiBaseUrl(access, pullRequest.repository.owner)
    return access.api.mergePullRequest(access.token, pullRequest, {
      baseUrl,
      signal,
      mergeMethod: options?.mergeMethod,
    })
  }
}
