/*
 * Finds out step by step what a credential can see: first the resources, then the projects of
 * each, then the autolinks made from those projects. The tracker supplies the actual reads through
 * `DiscoverySource`, while the class here chooses the cache keys and decides which results may be
 * kept. `#watch` records the state before a cached read starts, so that a result overtaken by a
 * connection change or an eviction isn't stored. Autolinks can come from new reads or be derived
 * from what the caches hold at that moment.
 */
import type { AutolinkReference } from '#common/providers/autolink-references.ts'
import { mergeCompleteness } from '#common/providers/reads/merge-completeness.ts'
import type { ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import type { ProviderSession } from '../frame/session.ts'
import { AutolinkCache, type AutolinkSource } from './autolink-cache.ts'
import { DiscoveryCache } from './discovery-cache.ts'
import type { DiscoveryLifetime } from './discovery-ledger.ts'
import { isComplete, type Discovered, type TrackerProject, type TrackerResource } from './tracker-types.ts'

export interface DiscoverySource {
  logName: string
  /** A key that is the same for sessions which see the same sites and projects. */
  keyOf(session: ProviderSession): string
  /**
   * Answers a check that tells later whether the session captured now is still valid.
   */
  captureLifetime(session: ProviderSession): DiscoveryLifetime
  readResources(session: ProviderSession): Promise<TrackerResource[] | undefined>
  readProjects(session: ProviderSession, resource: TrackerResource): Promise<Discovered<TrackerProject>>
  toAutolinks(projects: TrackerProject[]): AutolinkReference[]
}

/** Caches the sites and projects of a tracker, and the links to them, separately for each credential. */
export class TrackerDiscovery {
  readonly #source: DiscoverySource
  readonly #resources = new DiscoveryCache<TrackerResource[]>()
  readonly #projects = new DiscoveryCache<Discovered<TrackerProject>>()
  /**
   * Counts, by credential, how often a project was found to be gone. The result of a read from before may still contain
   * one, and isn't stored.
   */
  readonly #projectEvictions = new Map<string, number>()
  readonly #autolinks: AutolinkCache

  constructor(source: DiscoverySource) {
    this.#source = source
    this.#autolinks = new AutolinkCache(`${source.logName}.autolinks`)
  }

  resources(session: ProviderSession): Promise<TrackerResource[] | undefined> {
    return this.#resources.read(
      this.#source.keyOf(session),
      () => this.#source.readResources(session),
      this.#watch(session),
    )
  }

  async projects(session: ProviderSession, resources: readonly TrackerResource[]): Promise<Discovered<TrackerProject>> {
    const options = {
      ...this.#watch(session),
      isComplete: ({ metadata }: Discovered<TrackerProject>) => isComplete(metadata),
      // A partial list is worth keeping if it has projects, though `isComplete` still reports it
      // as partial. An empty list is kept only when it is known to be complete, so a failed read
      // isn't remembered as a site without projects.
      isWorthKeeping: ({ values, metadata }: Discovered<TrackerProject>) => values.length > 0 || isComplete(metadata),
    }
    // Each resource has its own cache entry, so one site can be evicted without reading the others
    // again. The reads run side by side, and if one rejects, the joined result rejects too.
    const reads = resources.map((resource) =>
      this.#projects.read(
        this.#projectsKey(session, resource.id),
        () => this.#source.readProjects(session, resource),
        options,
      ),
    )
    return joinProjects(await Promise.all(reads))
  }

  /**
   * Goes straight to the source: it neither uses nor fills the caches, and the autolinks aren't
   * told of the result.
   */
  async uncachedProjects(
    session: ProviderSession,
    resources: readonly TrackerResource[],
  ): Promise<Discovered<TrackerProject>> {
    return joinProjects(await Promise.all(resources.map((resource) => this.#source.readProjects(session, resource))))
  }

  autolinks(session: ProviderSession, isExpired: boolean): Promise<AutolinkReference[]> {
    return this.#autolinks.read(this.#autolinkSource(session), isExpired)
  }

  /**
   * Removes the projects of a resource from the cache, because one no longer exists. The links to them are removed,
   * too.
   */
  evictProjects(session: ProviderSession, resourceId: string): void {
    const key = this.#source.keyOf(session)
    this.#projects.delete(this.#projectsKey(session, resourceId))
    // The count changes even when nothing was cached, because a read may be under way. One that
    // began with no count finds 1 at its end and is no longer current. The count belongs to the
    // credential, so its reads for other resources go unstored as well.
    this.#projectEvictions.set(key, (this.#projectEvictions.get(key) ?? 0) + 1)
  }

  clear(): void {
    this.#resources.clear()
    this.#projects.clear()
    this.#projectEvictions.clear()
  }

  #projectsKey(session: ProviderSession, resourceId: string): string {
    return `${this.#source.keyOf(session)}:${resourceId}`
  }

  /** Answers a check for whether the result of a read may be stored. To be called before the read begins. */
  #watch(session: ProviderSession) {
    const key = this.#source.keyOf(session)
    const isAlive = this.#source.captureLifetime(session)
    // These values are copied now and compared when the read ends. Looked up only then, they would
    // always match.
    const { generation } = this.#projects
    const evictions = this.#projectEvictions.get(key)
    return {
      isCurrent: () =>
        isAlive() && generation === this.#projects.generation && evictions === this.#projectEvictions.get(key),
      // The source is built anew at this point, so its check starts from the state after the
      // change, not from the start of the read.
      onChanged: () => this.#autolinks.onDiscoveryStored(this.#autolinkSource(session)),
    }
  }

  #autolinkSource(session: ProviderSession): AutolinkSource {
    const key = this.#source.keyOf(session)
    return {
      key,
      isCurrent: this.#watch(session).isCurrent,
      discover: async () => {
        const resources = await this.resources(session)
        const projects = resources && (await this.projects(session, resources))
        // Undefined is answered only when there are no projects and failures were recorded, so an
        // outage isn't taken for a tracker without links. Three projects beside a failed site
        // still give the links of those three.
        return projects?.values.length || !projects?.metadata?.failures
          ? this.#source.toAutolinks(projects?.values ?? [])
          : undefined
      },
      // Makes links from cached data alone, without a request. The links use whatever `peek`
      // finds, while `complete` requires `get` to answer for the resources and for the projects of
      // each one. A cached empty list of resources is complete, as `every` is true for no keys.
      derive: () => {
        const keys = (this.#resources.peek(key) ?? []).map(({ id }) => this.#projectsKey(session, id))
        return {
          autolinks: this.#source.toAutolinks(
            keys.flatMap((projectsKey) => this.#projects.peek(projectsKey)?.values ?? []),
          ),
          complete:
            this.#resources.get(key) !== undefined && keys.every((projectsKey) => this.#projects.get(projectsKey)),
        }
      },
    }
  }
}

/**
 * Joins the lists in the order of the resources, and the first of two equal projects wins. The key
 * contains the resource, so project `10` on two sites stays two projects.
 */
function joinProjects(reads: readonly (Discovered<TrackerProject> | undefined)[]): Discovered<TrackerProject> {
  const projects = new Map<string, TrackerProject>()
  let metadata: ProviderReadMetadata | undefined
  for (const read of reads) {
    metadata = mergeCompleteness(metadata, read?.metadata)
    for (const project of read?.values ?? []) {
      const key = `${project.resourceId}:${project.id}`
      if (!projects.has(key)) projects.set(key, project)
    }
  }
  // `metadata` is left out altogether when no read had any.
  return { values: [...projects.values()], ...(metadata && { metadata }) }
}
