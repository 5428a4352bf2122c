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

/** What each tracker fills in, and the caching of what it discovers. `IssuesIntegration` makes reads of the hooks. */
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

  /** Nothing when they cannot be told. */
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

  /** One item per target; nothing when the tracker has no such read for them. */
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

  /** One whole list per request; nothing when no combined search applies. The requests share resource and options. */
  protected abstract searchProviderProjectIssues(
    session: ProviderSession,
    requests: readonly ProjectRequest[],
  ): Promise<Issue[][] | undefined>

  /** The references that turn this tracker's issue keys into links, for the integration's own session. */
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

  /** Resolving a session may publish it, which moves the generation and yet leaves this very session current. */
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

  /** One personal token may be connected once for each of several sites or servers. */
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

  /** A person has one account for all the resources of a credential. */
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
