/*
 * Runs the reads of an issue tracker by finding a session, calling the hooks that subclasses fill
 * in, and handing back a settled result. Batch reads keep one outcome per target. Discovery reads
 * compare the session's generation before and after their waits, so that an invalidation in
 * between keeps them from resetting failure counts. Issues of several projects are first sought
 * with combined searches, and what these leave open is read project by project.
 */
import { getLogScope, Logger } from '#backend/foundation/logging/log-scope.ts'
import { isCancellation, toError } from '#common/async/cancellation.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import { ChunkIterator } from '#common/collections/iterators.ts'
import type { IssueEtagFields } from '../frame/etag-fields.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import type { SettledItem, SettledResult } from '#common/providers/reads/settled-result.ts'
import {
  classifyProviderFailure,
  isTransientProviderFailure,
} from '#backend/providers/clients/core/classify-failure.ts'
import { mapWithConcurrency, providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import type { ProviderSession } from '../frame/session.ts'
import type { IssueEtagOptions } from '../git-host/hook-types.ts'
import { TrackerHooks } from './tracker-hooks.ts'
import type {
  Discovered,
  DiscoverySnapshot,
  ProjectIssueOptions,
  ProjectRequest,
  TrackerIssueTarget,
  TrackerProject,
  TrackerResource,
  TruncatedIssueRead,
} from './tracker-types.ts'

type ProjectResult = SettledResult<TruncatedIssueRead | undefined>

/** How many projects one search names. A longer list makes an address that servers refuse. */
const projectsPerSearch = 50

/** The reads of an issue tracker. None of them throws: each finds its session, calls a hook, and counts the outcome. */
export abstract class IssuesIntegration extends TrackerHooks {
  getIssuesByResourceIdBatchResult(
    targets: readonly TrackerIssueTarget[],
    connectionId?: string,
  ): Promise<SettledResult<SettledItem<Issue>[]>> {
    // Each target settles by itself, so one issue that can't be read leaves the others intact. The
    // refusals are looked at afterwards with the whole batch at hand.
    return this.readSettled('getIssue', { connectionId }, async (session) => {
      const outcomes = await mapSettledWithConcurrency(
        targets,
        providerConcurrency,
        ({ resourceId, identifier, resourceUrl }) =>
          this.getProviderIssueByResourceId(session, resourceId, identifier, resourceUrl),
      )
      return this.settleBatchRefusals(session, targets, outcomes)
    })
  }

  /** Checks issues for changes. Without a value in the answer, the caller must read the issues completely. */
  getIssuesEtagFieldsByResourceIdBatchResult(
    targets: readonly TrackerIssueTarget[],
    options: IssueEtagOptions,
    connectionId?: string,
  ): Promise<SettledResult<SettledItem<IssueEtagFields>[] | undefined>> {
    const name = 'getIssuesEtagFields'
    // Brings its own error handler, since a failed check is treated apart from a failed read of
    // the issues themselves.
    return this.withReadSession(
      name,
      connectionId,
      async (session) => {
        // The hook is optional. A tracker without it answers undefined, which sends the caller to
        // the complete read.
        const outcomes = await this.getProviderIssuesEtagFieldsByResourceId?.(session, targets, options)
        const items =
          outcomes && (await this.settleBatchRefusals(session, targets, outcomes, { keepOtherFailures: true }))
        // At least one issue must have been read before earlier failures are forgotten. A batch of
        // nothing but rejections leaves the count as it was.
        if (items?.some(({ status }) => status === 'fulfilled')) this.resetRequestExceptionCount(name, connectionId)
        return items
      },
      (error) => this.handleEtagCheckException(name, error, { scope: getLogScope(), connectionId }),
    )
  }

  getAccountForResourceResult(resource: TrackerResource, connectionId?: string) {
    return this.readSettled('getAccountForResource', { connectionId }, (session) =>
      this.getProviderAccountForResource(session, resource),
    )
  }

  getUncachedAccountForResourceResult(resource: TrackerResource, connectionId?: string) {
    // Goes by the same request name as the cached read above, so the two are not told apart by
    // name.
    return this.readSettled('getAccountForResource', { connectionId }, (session) =>
      this.getProviderUncachedAccountForResource(session, resource),
    )
  }

  getResourcesForUserResultCore(connectionId?: string) {
    return this.readSettled('getResourcesForUser', { connectionId }, (session) =>
      this.getProviderResourcesForUser(session),
    )
  }

  /**
   * Reads the projects of sites or workspaces. When the discovery was invalidated meanwhile, they are still answered,
   * but don't count as a success of the connection.
   */
  getProjectsForResourcesWithMetadataResult(resources: readonly TrackerResource[], connectionId?: string) {
    return this.#discover(connectionId, async (session, isCurrent) => {
      const projects = await this.getProviderProjectsForResourcesWithMetadata(session, resources)
      // Only the booking depends on the generation; the projects are returned below either way.
      await this.#bookProjects(session, projects, isCurrent, connectionId)
      return projects
    })
  }

  /** Reads sites and projects without the cache. Undefined when the discovery was invalidated meanwhile. */
  getUncachedDiscoveryResult(isWanted: (resource: TrackerResource) => boolean, connectionId?: string) {
    return this.#discover(connectionId, async (session, isCurrent): Promise<DiscoverySnapshot | undefined> => {
      const { id: sessionId, cloud: sessionCloud } = session
      // The generation is taken before the first request. Taken later, it could hide an
      // invalidation that happened while the sites were being read.
      const snapshot = {
        sessionId,
        sessionCloud,
        generation: this.getSessionDiscoveryGeneration(sessionId, connectionId, sessionCloud),
      }
      const resources = await this.getProviderUncachedResourcesForUser(session)
      // Stops before the projects are requested, since the sites they would be read for are
      // already outdated.
      if (!isCurrent()) return undefined
      // The discovery runs under the name of the project read, so the success of the site read has
      // to be booked separately.
      this.resetRequestExceptionCount('getResourcesForUser', connectionId)
      // Without a list of sites the bare snapshot is answered, which differs from undefined: the
      // read was still current, but there was nothing to go on with.
      if (!resources) return snapshot
      const projects = await this.getProviderUncachedProjectsForResourcesWithMetadata(
        session,
        resources.filter(isWanted),
      )
      await this.#bookProjects(session, projects, isCurrent, connectionId)
      // Reading and booking the projects took further waits, so the generation is checked once
      // more.
      return isCurrent() ? { ...snapshot, resources, projects } : undefined
    })
  }

  async getIssuesForProjectResult(
    project: TrackerProject,
    options: ProjectIssueOptions,
    connectionId?: string,
  ): Promise<SettledResult<Issue[] | undefined>> {
    const result = await this.getIssuesForProjectWithTruncationResult(project, options, connectionId)
    // Drops the truncation flag and keeps the list. A missing result or an error passes through
    // unchanged.
    return !result || result.error ? result : { ...result, value: result.value?.values }
  }

  getIssuesForProjectWithTruncationResult(
    project: TrackerProject,
    options: ProjectIssueOptions,
    connectionId?: string,
  ): Promise<ProjectResult> {
    return this.readSettled('getIssuesForProject', { connectionId }, async (session) => {
      const read = await this.getProviderIssuesForProjectWithTruncation(session, project, options)
      await this.confirmScopedAuthFailures(session, read?.metadata)
      return read
    })
  }

  /**
   * Reads the issues of projects, and answers one list per request in the same order. Projects that a combined search
   * can't serve completely are read one by one.
   */
  async getIssuesForProjectsWithTruncationResult(
    requests: readonly ProjectRequest[],
    connectionId?: string,
  ): Promise<ProjectResult[]> {
    // Keyed by the request object itself, so two separate requests with equal content each get
    // their own entry.
    const answers = new Map<ProjectRequest, ProjectResult>()
    await mapWithConcurrency(this.getProjectIssuesSearches(requests), providerConcurrency, async (group) => {
      // Three outcomes are possible. Lists answer their requests, an error or a missing result
      // answers the whole group, and a result without lists leaves no entry, so that its projects
      // are read singly below.
      const result = await this.withReadSession('getIssuesForProject', connectionId, (session) =>
        this.#searchProjects(session, group, connectionId),
      )
      for (const [index, request] of group.entries()) {
        // The lists are matched by position, so the search hook must answer in the order of the
        // group. An empty list is an answer, too.
        const values = result?.value?.[index]
        if (values) answers.set(request, { value: { values, truncated: false } })
        else if (!result || result.error) answers.set(request, result)
      }
    })
    // Goes through the original requests, not the groups, to restore the caller's order. It asks
    // whether an entry exists because a stored answer may itself be undefined.
    return mapWithConcurrency(requests, providerConcurrency, async (request) =>
      answers.has(request)
        ? answers.get(request)
        : this.getIssuesForProjectWithTruncationResult(request.project, request.options, connectionId),
    )
  }

  /** Groups the requests that can share a search: those of one resource with the same options. */
  protected getProjectIssuesSearches(requests: readonly ProjectRequest[]): ProjectRequest[][] {
    // The options are compared as JSON text. Equal options whose properties come in another order
    // form a second group, which costs a search but doesn't change the answers.
    const groups = Map.groupBy(requests, ({ project, options }) => JSON.stringify([project.resourceId, options]))
    // Splits large groups: 120 requests alike in site and options become searches of 50, 50 and 20
    // projects.
    return [...groups.values()].flatMap((group) => [...new ChunkIterator(group, projectsPerSearch)])
  }

  async #searchProjects(session: ProviderSession, group: ProjectRequest[], connectionId: string | undefined) {
    try {
      const lists = await this.searchProviderProjectIssues(session, group)
      // Undefined means that the hook didn't serve the group, which says nothing about the
      // connection, so the count stays.
      if (lists) this.resetRequestExceptionCount('getIssuesForProject', connectionId)
      return lists
    } catch (error) {
      // Thrown on, the failure becomes the answer for the whole group. Swallowed here, it would be
      // repeated by up to 50 single reads.
      if (wouldFailAgain(error)) throw error
      // Another failure may be due to a single project of the group, so the others still get their
      // chance one by one.
      Logger.log('warn', getLogScope(), `Project search failed (${String(error)}); reading its projects one by one`)
      return undefined
    }
  }

  async #bookProjects(
    session: ProviderSession,
    { metadata }: Discovered<TrackerProject>,
    isCurrent: () => boolean,
    connectionId: string | undefined,
  ) {
    // The check is repeated on the next line because confirming the failures takes a wait, during
    // which the discovery may be invalidated.
    if (isCurrent()) await this.confirmScopedAuthFailures(session, metadata)
    if (isCurrent()) this.resetRequestExceptionCount('getProjectsForResources', connectionId)
  }

  /** Runs a discovery. A failure that no longer matters is neither counted nor answered. */
  async #discover<Value>(
    connectionId: string | undefined,
    read: (session: ProviderSession, isCurrent: () => boolean) => Promise<Value | undefined>,
  ): Promise<SettledResult<Value>> {
    // Read before the session is looked up, so that a change during that wait can be noticed once
    // the session is there.
    const generationBefore = this.discoveryGeneration
    const result = await this.withReadSession('getProjectsForResources', connectionId, async (session) => {
      if (!this.isResolvedDiscoverySessionCurrent(session, generationBefore)) return undefined
      const generationOf = () => this.getSessionDiscoveryGeneration(session.id, connectionId, session.cloud)
      // Fixed once per read. If it is 7 here and an invalidation raises it to 8, the check below
      // fails although the read itself succeeds.
      const generation = generationOf()
      const isCurrent = () => generationOf() === generation
      // While current, a failure is rejected again so that the surrounding read handles it. After
      // an invalidation it turns into undefined and isn't treated as a failure.
      return read(session, isCurrent).catch((error: unknown) =>
        isCurrent() ? Promise.reject(toError(error)) : undefined,
      )
    })
    // A result without error or value collapses to undefined, so callers needn't tell an outdated
    // discovery from a missing result.
    return result?.error || result?.value !== undefined ? (result as SettledResult<Value>) : undefined
  }
}

/**
 * Whether a failure would occur for each single project, too, because of a refused token, a spent quota or a host in
 * trouble.
 */
function wouldFailAgain(error: unknown): boolean {
  // A cancellation counts as well, since single reads would continue work that was called off.
  const failure = classifyProviderFailure(error)
  return (
    isCancellation(error) ||
    isTransientProviderFailure(error) ||
    failure === 'authentication' ||
    failure === 'rate-limit'
  )
}
