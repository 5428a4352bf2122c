import type { AutolinkReference } from '#common/providers/autolink-references.ts'
import type { IssueEtagFields } from '../frame/etag-fields.ts'
import { toItemAccount, toIssueShape } from '#common/providers/models/issue-mappers.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import { toProviderReference, type Account, type ReadProjection } from '#common/providers/models/item-parts.ts'
import type { ProviderAccountRecord, ProviderIssueRecord } from '#common/providers/provider-records.ts'
import type { SettledItem } from '#common/providers/reads/settled-result.ts'
import { tokenFingerprint, toTokenWithInfo } from '#backend/providers/clients/core/token.ts'
import { IntegrationBase } from '../frame/integration-base.ts'
import type { ProviderSession, SessionPublication } from '../frame/session.ts'
import type { IssueEtagOptions } from '../git-host/hook-types.ts'
import { DiscoveryCache } from './discovery-cache.ts'
import { DiscoveryLedger, type DiscoveryLifetime } from './discovery-ledger.ts'
import { TrackerDiscovery } from './tracker-discovery.ts'
import type {
  Discovered,
  ProjectIssueOptions,
  ProjectRequest,
  TrackerIssueTarget,
  TrackerProject,
  TrackerResource,
  TruncatedIssueRead,
} from './tracker-types.ts'

/**
 * The reads that each tracker implements, and the cache of its sites and projects. `IssuesIntegration` turns them into
 * reads that don't throw.
 */
export abstract class TrackerHooks extends IntegrationBase {
  readonly type = 'issues'
  readonly #ledger = new DiscoveryLedger()
  readonly #accounts = new DiscoveryCache<Account>()
  protected readonly discovery = new TrackerDiscovery({
    logName: this.constructor.name,
    keyOf: (session) => this.discoveryKey(session),
    captureLifetime: (session) => this.captureDiscoveryLifetime(session),
    readResources: (session) => this.getProviderUncachedResourcesForUser(session),
    readProjects: (session, resource) => this.readProjects(session, resource),
    toAutolinks: (projects) => this.toAutolinks(projects),
  })

  /** Reads the user's sites or workspaces; undefined when they can't be found out. */
  protected abstract getProviderUncachedResourcesForUser(
    session: ProviderSession,
  ): Promise<TrackerResource[] | undefined>
  protected abstract readProjects(
    session: ProviderSession,
    resource: TrackerResource,
  ): Promise<Discovered<TrackerProject>>
  protected abstract readAccount(
    session: ProviderSession,
    resource: TrackerResource,
  ): Promise<ProviderAccountRecord | undefined>
  protected abstract toAutolinks(projects: TrackerProject[]): AutolinkReference[]

  protected abstract getProviderIssueByResourceId(
    session: ProviderSession,
    resourceId: string,
    identifier: string,
    resourceUrl?: string,
  ): Promise<Issue | undefined>

  /**
   * Reads the fields by which changes are noticed, one item per target. Undefined when the tracker can't do that for
   * them.
   */
  protected getProviderIssuesEtagFieldsByResourceId?(
    session: ProviderSession,
    targets: readonly TrackerIssueTarget[],
    options: IssueEtagOptions,
  ): Promise<SettledItem<IssueEtagFields>[] | undefined>

  protected abstract getProviderIssuesForProjectWithTruncation(
    session: ProviderSession,
    project: TrackerProject,
    options: ProjectIssueOptions,
  ): Promise<TruncatedIssueRead | undefined>

  /**
   * Searches the issues of several projects at once, and answers one complete list per request. Undefined when that
   * isn't possible. The requests have the same resource and options.
   */
  protected abstract searchProviderProjectIssues(
    session: ProviderSession,
    requests: readonly ProjectRequest[],
  ): Promise<Issue[][] | undefined>

  /** The references by which this tracker's issue keys become links, for the integration's own session. */
  async autolinks(): Promise<AutolinkReference[]> {
    const session = (this.maybeConnected ?? (await this.isConnected())) ? this._session : undefined
    return session ? this.discovery.autolinks(session, this.connectionExpired) : []
  }

  get discoveryGeneration(): number {
    return this.#ledger.generation
  }

  getSessionDiscoveryGeneration(sessionId: string, connectionId: string | undefined, cloud: boolean): number {
    return this.#ledger.sessionGeneration({ id: sessionId, cloud }, connectionId)
  }

  captureDiscoveryLifetime(session: ProviderSession): DiscoveryLifetime {
    return this.#ledger.captureLifetime(session)
  }

  /**
   * Whether a session is still valid after it was looked for. Finding it may publish it, which changes the generation
   * although the session is current.
   */
  protected isResolvedDiscoverySessionCurrent(session: ProviderSession, generationBefore: number): boolean {
    return generationBefore === this.#ledger.generation || this.#ledger.isAlive(session)
  }

  invalidateDiscoveryForConnection(connectionId?: string): void {
    this.#ledger.invalidate(connectionId, this._session ?? undefined)
    this.clearDiscoveryCaches()
  }

  protected override invalidatePublishedSession(publication: SessionPublication, replacesPrimary: boolean): void {
    this.#ledger.publish(publication, replacesPrimary)
    if (replacesPrimary || publication.retireAll) this.clearDiscoveryCaches()
  }

  clearDiscoveryCaches(): void {
    this.discovery.clear()
    this.#accounts.clear()
  }

  override dispose(): void {
    this.#ledger.dispose()
    this.clearDiscoveryCaches()
    super.dispose()
  }

  /**
   * The key of a session's cached data. It also contains the site or server, because one personal token may be
   * connected once for each of several.
   */
  protected discoveryKey({ accessToken, baseUrl, resource }: ProviderSession): string {
    return JSON.stringify([tokenFingerprint(accessToken), baseUrl, resource?.id])
  }

  protected async connection(session: ProviderSession) {
    return { api: await this.getProvidersApi(), token: toTokenWithInfo(this.id, session) }
  }

  protected getProviderResourcesForUser(session: ProviderSession) {
    return this.discovery.resources(session)
  }

  protected getProviderProjectsForResourcesWithMetadata(
    session: ProviderSession,
    resources: readonly TrackerResource[],
  ) {
    return this.discovery.projects(session, resources)
  }

  protected getProviderUncachedProjectsForResourcesWithMetadata(
    session: ProviderSession,
    resources: readonly TrackerResource[],
  ) {
    return this.discovery.uncachedProjects(session, resources)
  }

  /** The current user. A person has one account for all sites or workspaces of a credential. */
  protected getProviderAccountForResource(session: ProviderSession, resource: TrackerResource) {
    const read = () => this.getProviderUncachedAccountForResource(session, resource)
    return this.#accounts.read(this.discoveryKey(session), read, { isCurrent: this.captureDiscoveryLifetime(session) })
  }

  protected async getProviderUncachedAccountForResource(session: ProviderSession, resource: TrackerResource) {
    return this.toAccount(await this.readAccount(session, resource))
  }

  protected toAccount(record: ProviderAccountRecord | undefined): Account | undefined {
    return record && { ...toItemAccount(record), provider: toProviderReference(this) }
  }

  protected toIssues(records: readonly ProviderIssueRecord[], projection: ReadProjection): Issue[] {
    return records.flatMap((record) => toIssueShape(record, this, { projection }) ?? [])
  }
}
