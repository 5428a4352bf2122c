/*
 * Lists pull requests from several places as one paged answer. The sources are whole organizations
 * for the user's own list, or projects and repositories that were asked for; each is combined with
 * the planned reads of its organization into readers, which are then paged together. The listed
 * records are completed with clone addresses, projects and viewers before they become models.
 * Failures of single parts travel beside the values as gaps. The directory is shared state
 * throughout: it supplies the projects and repositories, and remembers which organizations can't
 * be listed whole.
 */
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { mapSettledWithConcurrency } from '#common/collections/map-settled.ts'
import type { ItemProject, ReadProjection } from '#common/providers/models/item-parts.ts'
import type { PullRequest } from '#common/providers/models/pull-request.ts'
import type { ProviderPullRequestRecord, ProviderPullRequestRepository } from '#common/providers/provider-records.ts'
import type {
  CollectionScope,
  ProviderReadFailure,
  ProviderReadMetadata,
} from '#common/providers/reads/read-metadata.ts'
import type { PullRequestRelationship, RepositoryInput } from '#common/providers/search-criteria.ts'
import { sameAzureName } from '#backend/providers/clients/azure/model/addresses.ts'
import { providerConcurrency } from '#backend/providers/clients/core/concurrency.ts'
import { ProviderClientError, ProviderNotFoundError } from '#backend/providers/clients/core/errors.ts'
import type { PagedResult } from '#backend/providers/clients/facade/page-cursor.ts'
import type { ListAnswer, PullRequestListOptions } from '../git-host/hook-types.ts'
import { fromProviderPullRequest, toProviderPullRequestStates } from '../git-host/pull-request-mapper.ts'
import { readScopesPage, type ScopeReader, withGaps } from '../git-host/scope-pages.ts'
import { type AzureAccess, getCollectionApiOptions } from './access.ts'
import type { AzureDirectory } from './directory.ts'
import { type PlannedRead, planPullRequestReads } from './pull-request-plans.ts'

/** A whole project, or one of its repositories. */
export interface PullRequestSource {
  namespace: string
  project: string
  /**
   * Left out for a whole project; its absence is what selects the project list over the repository
   * list.
   */
  name?: string
}

/** All projects of an organization together. */
interface OrganizationSource {
  namespace: string
  projects: readonly string[]
}

type PullRequestReader = ScopeReader<ProviderPullRequestRecord>

type ReadOptions = Pick<PullRequestListOptions, 'state' | 'pageSize'> & {
  relationships: readonly PullRequestRelationship[]
}

/**
 * The projects field is what tells the two kinds of source apart, so PullRequestSource must not
 * gain a field of that name.
 */
const isOrganization = (source: PullRequestSource | OrganizationSource): source is OrganizationSource =>
  'projects' in source

/** Creates a reader for every list that must be read of each source. */
export async function openPullRequestReaders(
  access: AzureAccess,
  directory: AzureDirectory,
  sources: readonly (PullRequestSource | OrganizationSource)[],
  { state, relationships, pageSize }: ReadOptions,
): Promise<{ readers: PullRequestReader[]; failures: ProviderReadFailure[] }> {
  const { api, token } = access
  const organizations = sources.map(({ namespace }) => namespace)
  // Planning comes first because one relationship or state may need its own list. What fails here
  // is returned as failures, and the readers that could be planned still work.
  const { byOrganization, failures } = await planPullRequestReads(
    access,
    directory,
    organizations,
    relationships,
    toProviderPullRequestStates(state),
  )

  // Reads one page for a source. With neither project nor name the request covers the whole
  // organization.
  const listPage = async (
    { namespace, project, name }: { namespace: string; project?: string; name?: string },
    read: PlannedRead,
    cursor: string | undefined,
  ): Promise<PagedResult<ProviderPullRequestRecord>> => {
    // The page size and cursor come last so that no filter of a planned read can override them.
    const input = { ...getCollectionApiOptions(access, namespace), ...read.filters, pageSize, cursor }
    const page = await (name === undefined
      ? api.getPagedResult(token, 'getPullRequestsForAzureProjectFn', { ...input, namespace, project })
      : api.getPullRequestsForRepo(token, { namespace, project, name }, input))
    // The selection runs after the request, so a page may hold fewer rows than its size, or none,
    // while more pages follow.
    return { ...page, values: read.select(page.values) }
  }

  // Builds the reader for one source and one planned read. For an organization it calls itself
  // once per project when the combined list is not available.
  function toReader(source: PullRequestSource | OrganizationSource, read: PlannedRead): PullRequestReader {
    const { namespace } = source
    const { project, name } = isOrganization(source) ? {} : source
    const scope: CollectionScope = {
      providerId: token.providerId,
      resourceId: namespace,
      projectId: project,
      repositoryId: name && `${namespace}/${project}/${name}`,
    }
    // The planned read is part of the key because one source can have several readers. Parts that
    // are undefined become null, so an organization's key differs from that of its projects.
    const key = JSON.stringify([namespace, project, name, read.key])
    if (!isOrganization(source)) return { key, scope, readPage: (cursor) => listPage(source, read, cursor) }

    return {
      key,
      scope,
      async readPage(cursor) {
        // Asked on each page, not when the reader is made, so that a refusal noted by another
        // reader is respected at once.
        if (directory.listsWhole(access, namespace)) {
          try {
            return await listPage({ namespace }, read, cursor)
          } catch (err) {
            // Only these two kinds of error are taken to mean that the list is lacking. Others,
            // such as a refused token, must reach the caller and must not switch the organization
            // to the slower way.
            if (!(ProviderNotFoundError.is(err) || ProviderClientError.is(err))) throw err
            // Not every server has this list.
            directory.noteNoWholeLists(access, namespace)
          }
        }
        // The same planned read is applied to each project, and the results are paged as one, so
        // the caller sees no difference in shape.
        const projects = source.projects.map((each) => toReader({ namespace, project: each }, read))
        return readScopesPage(projects, cursor)
      },
    }
  }

  // Plans are stored under lower-case names. An organization without a plan gets no readers, and
  // with two planned reads each of its sources gets two.
  const readers = sources.flatMap((source) =>
    (byOrganization.get(source.namespace.toLowerCase()) ?? []).map((read) => toReader(source, read)),
  )
  return { readers, failures }
}

/**
 * Without failures this is undefined, not an empty gap, so that a complete answer is not marked
 * partial.
 */
export const toGap = (failures: ProviderReadFailure[]): ProviderReadMetadata | undefined =>
  failures.length > 0 ? { completeness: 'partial', failures } : undefined

/**
 * Covers all projects the user can see. When the user's organizations are unknown the answer is
 * undefined; projects that could not be listed are reported as gaps next to the rows.
 */
export async function listMyPullRequests(
  access: AzureAccess,
  directory: AzureDirectory,
  options: PullRequestListOptions,
): ListAnswer<PullRequest> {
  const projects = await directory.getAllProjects(access)
  if (!projects) return undefined
  // Projects web and api of acme become one source, with namespace acme and both names, so that a
  // single list can serve them where the server allows it.
  const sources = [...Map.groupBy(projects.values, ({ resourceName }) => resourceName)].map(([namespace, own]) => ({
    namespace,
    projects: own.map(({ name }) => name),
  }))
  // An empty array of filters counts as none and gets the three defaults as well.
  const relationships = options.filters?.length
    ? options.filters
    : (['author', 'review-requested', 'reviewed-by'] as const)
  return withGaps(
    await readPage(access, directory, sources, projects.values, { ...options, relationships }),
    projects.metadata,
  )
}

export function listPullRequestsOfRepositories(
  access: AzureAccess,
  directory: AzureDirectory,
  repos: readonly (RepositoryInput & { project: string })[],
  options: PullRequestListOptions,
): ListAnswer<PullRequest> {
  // Without filters no relationship is applied. No projects are at hand here, so the models are
  // made without a matching project.
  return readPage(access, directory, repos, [], { ...options, relationships: options.filters ?? [] })
}

async function readPage(
  access: AzureAccess,
  directory: AzureDirectory,
  sources: readonly (PullRequestSource | OrganizationSource)[],
  projects: readonly ItemProject[],
  options: PullRequestListOptions & ReadOptions,
): Promise<PagedResult<PullRequest>> {
  const { readers, failures } = await openPullRequestReaders(access, directory, sources, options)
  const page = await readScopesPage(readers, options.cursor)
  // Only the rows of this page are completed, which keeps the extra requests in proportion to what
  // is shown.
  const values = await fromAzureProviderPullRequests(access, directory, page.values, projects, options.projection)
  return withGaps({ ...page, values }, toGap(failures))
}

/**
 * Makes models of listed pull requests, with what lists lack: the repositories' clone addresses, the project's id, and
 * who the user is in the organization.
 */
export async function fromAzureProviderPullRequests(
  access: AzureAccess,
  directory: AzureDirectory,
  records: readonly ProviderPullRequestRecord[],
  projects: readonly ItemProject[],
  projection: ReadProjection,
): Promise<PullRequest[]> {
  // Head repositories may lie in another project than the target, so both are gathered. Where
  // there is none, the same object appears twice, which changes nothing.
  const repositories = records.flatMap(({ repository, headRepository }) => [repository, headRepository ?? repository])
  // One group means one repository list, however many rows belong to the project.
  const byProject = Map.groupBy(repositories, ({ owner, project }) => JSON.stringify([owner.login, project]))
  const organizations = [...new Set(records.map(({ repository }) => repository.owner.login))]
  // Both run together, and only the viewers are kept: the clone addresses are written into the
  // records themselves. A failed viewer lookup rejects the whole call.
  const [viewers] = await Promise.all([
    Promise.all(organizations.map((organization) => directory.viewers.getOrganizationViewer(access, organization))),
    // A project whose repositories can't be read leaves its rows without clone addresses.
    mapSettledWithConcurrency([...byProject.values()], providerConcurrency, (group) =>
      addCloneAddresses(access, directory, group),
    ),
  ])
  // The settled mapping above does not throw, so without this check a cancelled read would return
  // rows that merely lack their addresses.
  throwIfCancelled(access.signal)

  return records.map((record) => {
    const { owner, project: projectName } = record.repository
    // The organization is compared by Azure's rules for names, the project's name exactly. Without
    // a match the project stays undefined.
    const project = projects.find(
      ({ name, resourceName }) => sameAzureName(resourceName, owner.login) && name === projectName,
    )
    // The viewers have the order of the organizations, so the index of the owner's login finds the
    // right one.
    const currentAccount = viewers[organizations.indexOf(owner.login)]
    return fromProviderPullRequest(record, access.integration, { project, projection, currentAccount })
  })
}

/**
 * Changes the given records in place, so it must finish before they are mapped to models.
 */
async function addCloneAddresses(
  access: AzureAccess,
  directory: AzureDirectory,
  ofOneProject: ProviderPullRequestRepository[],
) {
  const [first] = ofOneProject
  if (!first?.project) return
  const listed = await directory.getRepositories(access, first.owner.login, first.project)
  // Repositories are matched by id. One that isn't listed keeps what it had, and a listed one that
  // lacks an address gets an empty text for it.
  for (const repository of ofOneProject) {
    const found = listed.find(({ id }) => id === repository.id)
    if (found) repository.remoteInfo = { cloneUrlHTTPS: found.httpsUrl ?? '', cloneUrlSSH: found.sshUrl ?? '' }
  }
}
