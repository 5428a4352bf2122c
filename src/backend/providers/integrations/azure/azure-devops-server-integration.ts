/*
 * Adapts the shared Azure behaviour to a self-hosted server, where repository addresses may be
 * ambiguous until the collection names are known. Searches and counts first check their dates and
 * have their repositories placed, and only then go to the work item or pull request search.
 * Settling a repository asks the directory for the collections, and falls back to the base class
 * with a mark of uncertainty when they can't be read. The collections and the pull request
 * searches hold state for the connection, which is dropped on disconnect.
 */
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { isCancellation } from '#common/async/cancellation.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { RepositoryDescriptor } from '#common/providers/models/item-parts.ts'
import type { IssueSearchCriteria, PullRequestSearchCriteria } from '#common/providers/search-criteria.ts'
import { sameAzureName } from '#backend/providers/clients/azure/model/addresses.ts'
import { AuthenticationError } from '#backend/providers/clients/core/errors.ts'
import type { ProviderSession } from '../frame/session.ts'
import type * as Hook from '../git-host/hook-types.ts'
import type { AzureAccess } from './access.ts'
import { AzureDevOpsIntegrationBase, type SettledRepository } from './azure-devops-integration-base.ts'
import {
  getAzureScopeVirtualDirectory,
  isAzureProjectlessCandidate,
  resolveAzureProjectlessRepository,
} from './repository-placement.ts'
import { ServerCollections } from './server/collections.ts'
import { PullRequestSearches } from './server/pull-request-search.ts'
import { assertSearchDates, countWorkItems, searchWorkItems } from './server/work-item-search.ts'

/**
 * Limits how many scopes are counted at the same time. The repositories of a scope are placed
 * within its turn, so that work falls under the limit too.
 */
const countConcurrency = 2

/**
 * The integration for one self-hosted server. Its address may be the root above the collections, or that of one
 * collection.
 */
export class AzureDevOpsServerIntegration extends AzureDevOpsIntegrationBase {
  /**
   * Field initializers run after the base class is constructed, which lets these two helpers take
   * its directory.
   */
  readonly #pullRequestSearches = new PullRequestSearches(this.directory)
  readonly #collections = new ServerCollections({
    // The names come from the directory's last read, so this makes no request and gives an empty
    // list before the first read.
    getKnownNames: ({ discoveryKey }) => this.directory.peekOrganizations(discoveryKey).map(({ name }) => name),
    getOpenRepositories: () => this.getOpenRepositories(),
  })

  protected apiBaseUrlFor(session: ProviderSession): string {
    return this.getSelfManagedInstallationUrl(session)
  }

  protected getCurrentUser(access: AzureAccess, preferred?: string) {
    return this.#collections.getCurrentUser(access, preferred)
  }

  protected requestResourcesForUser(access: AzureAccess, userId: string, preferred?: string) {
    return this.#collections.listCollections(access, userId, preferred)
  }

  /**
   * Both helpers outlive single calls, so they must be emptied here or the next connection would
   * start with what this one gathered.
   */
  protected override providerOnDisconnect(): void {
    super.providerOnDisconnect()
    this.#collections.clear()
    this.#pullRequestSearches.clear()
  }

  /**
   * Puts a step before the base class's settling. A projectless candidate is resolved against the
   * collection names first; if those are unknown, the base result is returned with its unsettled
   * flag replaced, so that callers know the placement may still change.
   */
  protected override async settleRepository(
    access: AzureAccess,
    repository: RepositoryDescriptor,
  ): Promise<SettledRepository> {
    const { apiBaseUrl } = access
    // Other repositories leave here, which spares them the read of the collections.
    if (!isAzureProjectlessCandidate(apiBaseUrl, repository, false)) return super.settleRepository(access, repository)
    const { names, addressesCollection } = await this.#getCollectionNames(access)
    if (names) return super.settleRepository(access, resolveAzureProjectlessRepository(apiBaseUrl, repository, names))
    // The candidate test is repeated with what the failed read told about the address, so a
    // repository can be ruled out now that passed the first test.
    const unsettled = isAzureProjectlessCandidate(apiBaseUrl, repository, addressesCollection)
    return { ...(await super.settleRepository(access, repository)), unsettled }
  }

  /**
   * The names of the collections. When the token is refused there are none, so that the read itself meets the refusal
   * and reports it.
   */
  async #getCollectionNames(access: AzureAccess): Promise<{ names?: string[]; addressesCollection: boolean }> {
    try {
      const collections = (await this.directory.getOrganizations(access)) ?? []
      // A host that gives no list yields an empty array rather than undefined, and so counts as
      // known names.
      return { names: collections.map(({ name }) => name), addressesCollection: false }
    } catch (err) {
      if (isCancellation(err)) throw err
      // The empty array matters: undefined names would send settleRepository down its unsettled
      // path, while an empty list lets it go on to the read.
      if (AuthenticationError.is(err)) return { names: [], addressesCollection: false }
      Logger.log(
        'debug',
        undefined,
        `${this.name}: collections at ${access.apiBaseUrl} couldn't be read to place a repository path`,
      )
      // Names are left out on purpose, as their absence is the signal that the placement could not
      // be decided.
      return { addressesCollection: this.#collections.isListRefusal(err) }
    }
  }

  /**
   * Corrects the owner and project of each coordinate by settling it as a repository. The two
   * returned arrays run parallel to the input, so a caller can match them by index.
   */
  protected override async resolveRepositoryCoordinates<Coordinate extends Hook.RepositoryCoordinate>(
    session: ProviderSession,
    coordinates: readonly Coordinate[],
    signal?: AbortSignal,
  ): Promise<Hook.ResolvedCoordinates<Coordinate>> {
    const access = await this.accessOf(session, signal)
    const resolved = await Promise.all(
      coordinates.map(async (coordinate) => {
        const { owner, project, repo } = coordinate
        const directory = getAzureScopeVirtualDirectory(access.apiBaseUrl, owner)
        // Without a project, or when the owner lies outside the scopes of this base address, there
        // is nothing to settle and the coordinate stays as it is.
        if (!project || directory === undefined) return { coordinate, unsettled: false }
        const name = `${project}/_git/${repo}`
        // For owner acme, project web and repo site the name is web/_git/site and the key
        // acme/web/_git/site. An empty directory passes the check above but is handed on as
        // undefined.
        const asked = { key: `${owner}/${name}`, owner, name, project, virtualDirectory: directory || undefined }
        const { repository, baseUrl, unsettled } = await this.settleRepository(access, asked)
        // The same owner means that the coordinate was right already, so the caller's own object
        // is kept.
        if (sameAzureName(repository.owner, owner)) return { coordinate, unsettled }
        // A different owner without a base URL is not taken over; the coordinate is returned as
        // asked and marked unsettled.
        if (!baseUrl) return { coordinate, unsettled: true }
        // The spread keeps the other fields of the coordinate, such as the repo; only owner and
        // project change.
        return { coordinate: { ...coordinate, owner: repository.owner, project: repository.project }, unsettled }
      }),
    )
    return {
      coordinates: resolved.map(({ coordinate }) => coordinate),
      unsettled: resolved.map(({ unsettled }) => unsettled),
    }
  }

  async #prepareSearch<Query extends Hook.SearchScope<IssueSearchCriteria | PullRequestSearchCriteria>>(
    session: ProviderSession,
    query: Query,
    signal: AbortSignal | undefined,
  ): Promise<Query> {
    // The dates are checked before the repositories are placed, so a search with unusable dates
    // fails without that work.
    assertSearchDates(query.criteria)
    return { ...query, repos: await this.placeRepositories(session, query.repos ?? [], signal) }
  }

  protected override async searchProviderIssuesPage(
    session: ProviderSession,
    query: Hook.IssuePageQuery,
    signal?: AbortSignal,
  ) {
    return searchWorkItems(
      await this.accessOf(session, signal),
      this.directory,
      await this.#prepareSearch(session, query, signal),
    )
  }

  protected override async countProviderIssues(
    session: ProviderSession,
    scopes: Hook.SearchScope<IssueSearchCriteria>[],
    signal?: AbortSignal,
  ) {
    const access = await this.accessOf(session, signal)
    // Preparing inside the callback ties a bad date or a failed placement to its own scope, and
    // the other scopes are still counted.
    return mapSettledWithConcurrency(scopes, countConcurrency, async (scope) =>
      countWorkItems(access, this.directory, await this.#prepareSearch(session, scope, signal)),
    )
  }

  protected override async searchProviderPullRequestsPage(
    session: ProviderSession,
    query: Hook.PullRequestPageQuery,
    signal?: AbortSignal,
  ) {
    return this.#pullRequestSearches.readPage(
      await this.accessOf(session, signal),
      await this.#prepareSearch(session, query, signal),
    )
  }

  protected override async countProviderPullRequests(
    session: ProviderSession,
    scopes: Hook.SearchScope<PullRequestSearchCriteria>[],
    signal?: AbortSignal,
  ) {
    const access = await this.accessOf(session, signal)
    return mapSettledWithConcurrency(scopes, countConcurrency, async (scope) =>
      this.#pullRequestSearches.count(access, await this.#prepareSearch(session, scope, signal)),
    )
  }
}
