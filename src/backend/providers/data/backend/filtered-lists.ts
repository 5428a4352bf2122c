/** Reads one page of one connection's issues or pull requests, within a repository or a project. */
import type { Issue } from '#common/providers/models/issue.ts'
import { isProjectScopedProvider, isTrackerProvider } from '#common/providers/provider-ids.ts'
import type { IssueListRequest, ProviderFilter, PullRequestListRequest } from '#common/providers/read-requests.ts'
import type { RepositoryInput } from '#common/providers/search-criteria.ts'
import type { IntegrationService } from '#backend/providers/integrations/frame/integration-service.ts'
import { getSupportedFilters } from '#backend/providers/integrations/reads/capabilities.ts'
import type { PageAnswer } from '#backend/providers/integrations/reads/paging.ts'
import { toIssueRows } from '../records/issue-rows.ts'
import { toPullRequestRows } from '../records/pull-request-rows.ts'
import { issueSearchCapabilities, personalRelationships } from '../search/criteria.ts'
import { withProjectNames } from '../search/project-keys.ts'
import type { Slot, SlotPosition } from '../search/slot-pages.ts'
import { findViewer } from './core.ts'
import { scopeOf, servesInstallation, type ConnectionTarget } from './read-targets.ts'
import { toRowPage } from './row-pages.ts'

/** How many projects of a tracker one page covers. */
const trackerPageSize = 10

/**
 * A filter or a connection that names no installation matches. The two are compared only when both
 * name one.
 */
export const matchesFilter = (target: ConnectionTarget, { installation }: ProviderFilter): boolean =>
  !installation || !target.installation || servesInstallation(target, installation)

/**
 * The repositories that a filter names on a git host. Work items lie in a project, whichever of its repositories is
 * named.
 */
export function repositoriesOfFilter(
  { providerId, org, repo, project }: ProviderFilter,
  kind: 'issue' | 'pr',
): RepositoryInput[] | undefined {
  if (isTrackerProvider(providerId) || !org) return undefined
  if (!isProjectScopedProvider(providerId)) return repo ? [{ namespace: org, name: repo }] : undefined
  // For issues the project's name stands in for a missing repository: org 'acme' with project
  // 'web' gives the name 'web'. A pull request filter without a repository gives undefined.
  const name = repo ?? (kind === 'issue' ? project : undefined)
  return project && name ? [{ namespace: org, project, name }] : undefined
}

/**
 * Turns an empty list into undefined, so that a filter list which is passed on has at least one
 * entry.
 */
const orNone = <Item>(items: readonly Item[]) => (items.length > 0 ? [...items] : undefined)

/**
 * Takes one of three ways: a tracker is asked by project, a slot without repositories is listed
 * across the account, and a slot with repositories is searched where the host offers relationships
 * and listed otherwise.
 */
export async function readIssueSlot(
  manager: IntegrationService,
  { target, repos }: Slot,
  position: SlotPosition,
  { filter, includeAllAssignees = false, state }: Pick<IssueListRequest, 'filter' | 'includeAllAssignees' | 'state'>,
) {
  const { providerId, integrationId } = target
  const query = { ...scopeOf(target), ...position }
  const supported = getSupportedFilters(integrationId)
  const filters = includeAllAssignees ? undefined : orNone(repos ? supported.issues : supported.issuesAccountWide)
  const list = { ...query, filters, includeAllAssignees, state }

  async function read(): Promise<PageAnswer<Issue>> {
    if (isTrackerProvider(providerId)) {
      // Empty ids are dropped. When none remain, the read isn't limited to any Linear project.
      const linearProjects = orNone(filter?.linearProjectIds?.filter(Boolean) ?? [])
      return manager.listIssueTrackerIssuesPage({
        ...list,
        itemsPerPage: trackerPageSize,
        org: filter?.org,
        project: filter?.project,
        linearProjects,
      })
    }
    if (!repos) return manager.listIssuesPage(list)
    const offered = issueSearchCapabilities(providerId)?.relationships ?? []
    const relationships = includeAllAssignees
      ? undefined
      : personalRelationships.filter((name) => offered.includes(name))
    // Undefined relationships mean everybody's issues and still allow a search. An empty list
    // means that the host offers none of the personal ones, and a search without them wouldn't be
    // limited to the person, so the filtered listing is used.
    const canSearch = offered.length > 0 && relationships?.length !== 0
    return withProjectNames(manager, target, repos, (named) =>
      canSearch
        ? manager.searchIssuesPage({ ...query, repos: named, criteria: { relationships, state } })
        : manager.listIssuesPage({ ...list, repos: named }),
    )
  }

  const page = await read()
  // The account is asked for only when an item names no viewer and isn't marked as unresolved,
  // which saves a request for the other pages.
  const needsViewer = page.items.some(({ viewer, viewerUnresolved }) => !viewer && !viewerUnresolved)
  const viewer = needsViewer ? await findViewer(manager, target) : undefined
  return toRowPage(
    target,
    page,
    await toIssueRows(page.items, providerId, { viewer, askedForMention: filters?.includes('mention') }),
  )
}

export async function readPullRequestSlot(
  manager: IntegrationService,
  { target, repos }: Slot,
  position: SlotPosition,
  { state, visibility }: Pick<PullRequestListRequest, 'state' | 'visibility'>,
) {
  // The filters narrow the list to the person's pull requests in a repository. They are left out
  // for the visibility 'repository', which asks for all of them, and for a slot without
  // repositories.
  const filters =
    repos && visibility !== 'repository' ? orNone(getSupportedFilters(target.integrationId).pullRequests) : undefined
  const query = { ...scopeOf(target), ...position, states: state && [state], filters, includeReviews: true }
  // A slot without repositories passes an empty list here, not undefined as in the issue read.
  const page = await withProjectNames(manager, target, repos ?? [], (named) =>
    manager.listPullRequestsPage({ ...query, repos: named }),
  )
  return toRowPage(target, page, toPullRequestRows(page.items, target.providerId))
}
