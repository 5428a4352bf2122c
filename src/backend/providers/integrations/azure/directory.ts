/*
 * Keeps one cache for each kind of list, so that the readers of an integration share requests and
 * their results. Organizations come first, through the function given to the constructor;
 * projects, repositories and groups are then read per organization or project. Entries are keyed
 * by the access's discovery key and lower-case names, which keeps sessions apart. Beside the
 * caches it remembers facts learned on the way, such as which organizations refuse a combined pull
 * request list, and these stay until clear is called.
 */
import { throwIfAllFailed } from '#common/collections/map-settled.ts'
import { PromiseCache } from '#common/collections/promise-cache.ts'
import type { ItemProject } from '#common/providers/models/item-parts.ts'
import type { ProviderRepositoryRecord } from '#common/providers/provider-records.ts'
import { mergeCompleteness } from '#common/providers/reads/merge-completeness.ts'
import type { ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import type { AzureOrganizationRecord } from '#backend/providers/clients/azure/provider/accounts.ts'
import { getAzureGroupIdsForUser } from '#backend/providers/clients/azure/reads/groups.ts'
import type { WorkItemTypesByProject } from '#backend/providers/clients/azure/reads/own-work-items.ts'
import { failedReadMetadata } from '#backend/providers/clients/core/read-failure.ts'
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import { type AzureAccess, getCollectionApiOptions } from './access.ts'
import { OrganizationViewers } from './viewers.ts'

/**
 * Five minutes in milliseconds, counted from the creation of an entry.
 */
const listLifetimeMs = 300_000

export type ReadOrganizations = (
  access: AzureAccess,
  preferred?: string,
) => Promise<AzureOrganizationRecord[] | undefined>

/**
 * Metadata is set when the list has something to report, such as an organization that failed or a
 * list that was cut off.
 */
export interface ProjectList {
  values: ItemProject[]
  metadata?: ProviderReadMetadata
}

/**
 * Caches what each session of one Azure integration can see: organizations, projects, repositories, and the user's
 * groups.
 */
export class AzureDirectory {
  readonly viewers = new OrganizationViewers()
  readonly #readOrganizations: ReadOrganizations
  /**
   * Has no lifetime of its own, unlike the lists below; a forced read or clear replaces what it
   * holds.
   */
  readonly #organizations = new PromiseCache<string, AzureOrganizationRecord[] | undefined>({ capacity: 64 })
  /**
   * Kept apart from the cache so that the names can be had without waiting, even while a forced
   * read is under way.
   */
  readonly #knownOrganizations = new Map<string, AzureOrganizationRecord[]>()
  readonly #projects = new PromiseCache<string, ProjectList>({ createTTL: listLifetimeMs })
  readonly #repositories = new PromiseCache<string, ProviderRepositoryRecord[]>({ createTTL: listLifetimeMs })
  readonly #groupIds = new PromiseCache<string, string[]>({ createTTL: listLifetimeMs })
  /**
   * Holds the exceptions only, so an organization counts as able to list together until a read
   * shows otherwise.
   */
  readonly #withoutWholeLists = new Set<string>()
  readonly #ownWorkItemTypes = new Map<string, WorkItemTypesByProject>()

  constructor(readOrganizations: ReadOrganizations) {
    this.#readOrganizations = readOrganizations
  }

  /** The user's organizations; undefined when the host does not say who the user is. */
  getOrganizations(access: AzureAccess, { force = false, preferred }: { force?: boolean; preferred?: string } = {}) {
    // The preferred organization is not part of the key. It reaches the reader when a read is
    // made, and plays no role when the list is already cached.
    const key = access.discoveryKey
    if (force) this.#organizations.delete(key)
    return this.#organizations.getOrCreate(
      key,
      async (entry, signal) => {
        // The cache's signal replaces the caller's in the access, since several callers may wait
        // for the same read and one giving up must not decide for the rest.
        const organizations = await this.#readOrganizations({ ...access, signal }, preferred)
        // An unknown user is not remembered: the entry is invalidated so that the next call asks
        // again, and the names known from before are left alone.
        if (organizations) this.#knownOrganizations.set(key, organizations)
        else entry.invalidate()
        return organizations
      },
      { cancellation: access.signal },
    )
  }

  /** The organizations of the last read, without a request. */
  peekOrganizations(discoveryKey: string): readonly AzureOrganizationRecord[] {
    return this.#knownOrganizations.get(discoveryKey) ?? []
  }

  /**
   * The projects of organizations. One that fails is named in the metadata. When all fail, the first failure is thrown.
   */
  async getProjects(
    access: AzureAccess,
    organizations: readonly AzureOrganizationRecord[],
    force = false,
  ): Promise<ProjectList> {
    // Settling all of them keeps the order of the organizations, on which the lookup by index
    // below depends.
    const outcomes = await Promise.allSettled(organizations.map((each) => this.#getProjectsOf(access, each, force)))
    throwIfAllFailed(outcomes)
    // A new list is filled, since the fulfilled ones belong to the cache and must not be changed.
    const all: ProjectList = { values: [] }
    for (const [index, outcome] of outcomes.entries()) {
      const scope = { providerId: access.token.providerId, resourceId: organizations[index]?.name }
      // A failure becomes an empty list with metadata naming the organization, so both cases are
      // merged in the same way.
      const list =
        outcome.status === 'fulfilled'
          ? outcome.value
          : { values: [], metadata: failedReadMetadata(scope, outcome.reason) }
      all.values.push(...list.values)
      all.metadata = mergeCompleteness(all.metadata, list.metadata)
    }
    return all
  }

  async getAllProjects(access: AzureAccess): Promise<ProjectList | undefined> {
    const organizations = await this.getOrganizations(access)
    // An undefined list of organizations is passed on, which lets callers tell an unknown user
    // from one without projects.
    return organizations && this.getProjects(access, organizations)
  }

  /** The repositories of a project, whose clone addresses pull requests lack. */
  getRepositories(access: AzureAccess, organization: string, project: string): Promise<ProviderRepositoryRecord[]> {
    // Concurrent callers for the same project share one read, so the rows of a pull request list
    // cost one request per project.
    return this.#repositories.getOrCreate(
      keyOf(access, organization, project),
      async (_, signal) => {
        const options = getCollectionApiOptions({ ...access, signal }, organization)
        return (await access.api.getReposForAzureProject(access.token, organization, project, options)).values
      },
      { cancellation: access.signal },
    )
  }

  getReviewerGroupIds(access: AzureAccess, organization: string, userId: string): Promise<string[]> {
    return this.#groupIds.getOrCreate(
      keyOf(access, organization),
      (_, signal) => {
        const options = getCollectionApiOptions({ ...access, signal }, organization)
        return getAzureGroupIdsForUser(access.api, access.token, organization, [userId], options)
      },
      { cancellation: access.signal },
    )
  }

  /** Whether the pull requests of all projects of an organization can be listed together. */
  listsWhole = (access: AzureAccess, organization: string): boolean =>
    !this.#withoutWholeLists.has(keyOf(access, organization))

  noteNoWholeLists = (access: AzureAccess, organization: string): void =>
    void this.#withoutWholeLists.add(keyOf(access, organization))

  /** The projects and types in which the user was found to have work items. Reads add to them. */
  getOwnWorkItemTypes = (access: AzureAccess, organization: string): WorkItemTypesByProject =>
    this.#ownWorkItemTypes.getOrInsertComputed(keyOf(access, organization), () => new Map())

  /**
   * Drops the learned facts along with the lists, as they may not hold for the next connection.
   */
  clear(): void {
    for (const cache of [
      this.#organizations,
      this.#knownOrganizations,
      this.#projects,
      this.#repositories,
      this.#groupIds,
      this.#withoutWholeLists,
      this.#ownWorkItemTypes,
    ]) {
      cache.clear()
    }
    this.viewers.clear()
  }

  /**
   * Reads all pages of one organization's projects as a single cache entry. With force the old
   * entry is removed first, and the new result serves later callers as well.
   */
  #getProjectsOf(access: AzureAccess, { id, name: namespace }: AzureOrganizationRecord, force: boolean) {
    const key = keyOf(access, namespace)
    if (force) this.#projects.delete(key)
    return this.#projects.getOrCreate(
      key,
      async (entry, signal): Promise<ProjectList> => {
        const options = { ...getCollectionApiOptions({ ...access, signal }, namespace), namespace }
        const readPage = (cursor?: string) =>
          access.api.getPagedResult(access.token, 'getAzureProjectsForResourceFn', { ...options, cursor })
        // The first page is read apart, so that its failure keeps its type.
        const first = await readPage()
        const scope = { providerId: access.token.providerId, resourceId: namespace }
        const { values, truncated, metadata } = await drainPages(
          async (cursor) => (cursor ? readPage(cursor) : first),
          undefined,
          scope,
        )
        // A list that was cut off still goes to the callers waiting now, marked partial, but is
        // not kept for later ones.
        if (truncated) entry.invalidate()
        return {
          values: values.map((project) => ({
            id: project.id,
            name: project.name,
            resourceId: id,
            resourceName: namespace,
          })),
          metadata: truncated ? mergeCompleteness(metadata, { completeness: 'partial' }) : metadata,
        }
      },
      { cancellation: access.signal },
    )
  }
}

/**
 * Names are lowered so that Acme and acme share an entry. As a JSON array, the pair a and b can't
 * be mistaken for the single name ab.
 */
const keyOf = ({ discoveryKey }: AzureAccess, ...names: string[]) =>
  JSON.stringify([discoveryKey, ...names.map((name) => name.toLowerCase())])
