/*
 * Reads issues from a tracker in pages that are spans of projects, not numbers of issues. A read
 * finds the projects that the selectors name, takes its position from the cursor, picks the
 * projects of that position and fetches their issues in one batch. It then writes a cursor with
 * the next page and with whatever must be tried again. Page numbers are indexes into the sorted
 * project list, so the projects must be found and sorted before a page can be picked. One report
 * runs through all the steps, and whether it already holds a failed fetch decides if a further
 * failure is added.
 */
import type { Issue } from '#common/providers/models/issue.ts'
import type { Account } from '#common/providers/models/item-parts.ts'
import { defaultSort } from '#common/providers/search-criteria.ts'
import { decodePageCursor } from '#backend/providers/clients/facade/page-cursor.ts'
import type { IssuesIntegration } from '../trackers/issues-integration.ts'
import {
  isComplete,
  type ProjectRequest,
  type TrackerProject,
  type TrackerResource,
} from '../trackers/tracker-types.ts'
import { isLinear } from './discovery.ts'
import { checkIssueListRequest, type IssueListRequest } from './issue-lists.ts'
import { canMergeBy, sortIssues } from './issue-order.ts'
import { emptyPage, refusedPage, requestedPageOf, toPageAnswer, type PageAnswer, type PageRequest } from './paging.ts'
import { openTrackerRead, type ReadContext, type ReadTarget } from './read-context.ts'
import type { ReadReport } from './read-report.ts'
import { crossScopeOrderingWarning, readCompletionWarning, selectorNotFoundWarning } from './read-warnings.ts'
import { parseTrackerPageCursor, writeTrackerPageCursor, type TrackerPageCursor } from './tracker-page-cursor.ts'
import { checkTrackerSelector, matchesSelector } from './tracker-selectors.ts'
import { withViewer } from './viewers.ts'

export interface TrackerIssuesOptions extends ReadTarget, PageRequest, Omit<IssueListRequest, 'repos'> {
  /** The site or workspace. `project` is a project or team. Each is given by id, key or name. */
  org?: string
  project?: string
  /** The ids of Linear's workspace projects; its teams are the projects here. */
  linearProjects?: string[]
}

/**
 * How many projects a page of the person's own issues covers. These are few, and one search finds them in many
 * projects.
 */
const projectsPerPersonalPage = 500

interface FoundProjects {
  resources: TrackerResource[]
  projects: TrackerProject[]
  /** Whether every project could be listed. */
  isComplete: boolean
}

/**
 * Qualifies the project id by its resource, so id 7 in resources r1 and r2 gives 'r1:7' and
 * 'r2:7'. Cursors carry these keys, so with a different form the projects named in an earlier
 * cursor would no longer be recognised.
 */
const projectKeyOf = ({ resourceId, id }: TrackerProject) => `${resourceId}:${id}`

/**
 * Lists the person's issues on a tracker, or with `includeAllAssignees` everybody's. A page contains the issues of
 * `itemsPerPage` projects; without a page size it contains all.
 */
export async function listIssueTrackerIssuesPage(
  context: ReadContext,
  options: TrackerIssuesOptions,
): Promise<PageAnswer<Issue>> {
  const { integration, report } = await openTrackerRead(context, options, 'tracker issue reads')
  if (!integration) return emptyPage(report, options)
  const refusal = checkIssueListRequest(report.origin, options)
  if (refusal) return refusedPage(report, options, refusal)
  // Must come before the projects are looked up, or the forced read could still work from the
  // discovery it is meant to drop.
  if (options.forceSync) integration.invalidateDiscoveryForConnection(options.connectionId)

  const found = await findProjects(integration, report, options, true)
  if (!found) return emptyPage(report, options)
  const { sort = defaultSort } = options
  // Looks at all the projects found, not just those of this page, because the order has to make
  // sense across pages as well.
  if (found.projects.length > 1 && !canMergeBy(sort)) {
    return refusedPage(report, options, crossScopeOrderingWarning(report.origin, sort, 'project'))
  }

  const position = readPosition(options)
  const { projects, pages, nextPage, hasMore } = selectProjects(found, position, options)
  // The state and the workspace projects come from the position, not from the options, so that
  // later pages keep the filter with which the first one began.
  const filters = { ...options, state: position.state, linearProjects: position.linearProjects }
  const { issues, failed } = await readProjects(integration, report, found.resources, projects, filters)
  // An empty result without a failure is the one case in which a vanished workspace project could
  // be mistaken for a lack of issues.
  if (issues.length === 0 && !report.fetchFailed)
    await checkLinearProjects(integration, report, position.linearProjects)

  // While projects may be missing from the list, their pages are read again, less the projects that are done.
  const retryPages = found.isComplete ? [] : pages
  const completed = projects.map(projectKeyOf).filter((key) => !failed.includes(key))
  // Needed only while pages are read again. If page 1 came from an incomplete list, it stays in
  // `retryPages`, and the next read takes from it just the projects that are not listed here.
  const completedProjects = retryPages.length > 0 ? [...(position.completedProjects ?? []), ...completed] : []
  const cursor = writeTrackerPageCursor({ ...position, nextPage, retryPages, retryProjects: failed, completedProjects })
  // The issues of a single project keep the order in which the tracker gave them; those of several
  // are sorted together.
  const page = toPageAnswer(
    report,
    { page: position.currentPage },
    projects.length > 1 ? sortIssues(issues, sort) : issues,
    cursor,
  )
  // Replaces the value from `toPageAnswer`. A cursor may exist merely to retry projects or because
  // the list had a gap, while this says whether more known projects follow.
  return { ...page, hasMore }
}

function readPosition(options: TrackerIssuesOptions): TrackerPageCursor {
  const { cursor, state, linearProjects, itemsPerPage } = options
  const page = decodePageCursor(cursor).page ?? requestedPageOf(options)
  // Gives true or undefined, never false.
  const unpaged = itemsPerPage === undefined || undefined
  // A tracker cursor replaces the position as a whole, so the state and workspace projects in the
  // options count only when there is none.
  return parseTrackerPageCursor(cursor) ?? { currentPage: page, nextPage: page, unpaged, state, linearProjects }
}

function selectProjects(found: FoundProjects, position: TrackerPageCursor, options: TrackerIssuesOptions) {
  const { nextPage, retryPages = [], retryProjects = [], completedProjects = [] } = position
  // With an infinite size each index divides to 0, which puts all projects on page 1. A page size
  // of 20 covers 20 projects when everybody's issues are read, but 500 for the person's own. A
  // size of 0 is raised to 1.
  const size = position.unpaged
    ? Infinity
    : Math.max(options.itemsPerPage ?? 1, options.includeAllAssignees ? 1 : projectsPerPersonalPage)
  // Without a next page the cursor was written just for retries, so no new projects are added.
  const pages = nextPage === undefined ? retryPages : [...retryPages, nextPage]
  // The index is the place in the whole sorted list: with a size of 20, index 45 falls on page 3.
  // A project that failed before is picked wherever it now stands, even if its page isn't read
  // again.
  const isSelected = (project: TrackerProject, index: number) =>
    retryProjects.includes(projectKeyOf(project)) ||
    (pages.includes(Math.floor(index / size) + 1) && !completedProjects.includes(projectKeyOf(project)))
  // With 45 projects and a size of 20, page 2 reaches 40 and more follow; page 3 reaches 60 and is
  // the last.
  const hasMore = nextPage !== undefined && nextPage * size < found.projects.length
  // A list of projects with a gap in it may end too early.
  const following = nextPage !== undefined && (hasMore || !found.isComplete) ? nextPage + 1 : undefined
  return { projects: found.projects.filter(isSelected), pages, nextPage: following, hasMore }
}

/**
 * Finds the projects that the selectors name, in a fixed order. Undefined when they name none; the report then says
 * why.
 */
async function findProjects(
  integration: IssuesIntegration,
  report: ReadReport,
  options: TrackerIssuesOptions,
  mayRefresh: boolean,
): Promise<FoundProjects | undefined> {
  const { connectionId, org, project } = options
  const resources = report
    .take(await integration.getResourcesForUserResultCore(connectionId))
    ?.filter((resource) => matchesSelector(resource, org))
  if (!resources) return undefined
  const discovered = report.take(await integration.getProjectsForResourcesWithMetadataResult(resources, connectionId))
  if (!discovered) return undefined
  report.addMetadata(discovered.metadata)
  const projects = discovered.values.filter((candidate) => matchesSelector(candidate, project))
  // The locale is fixed so that the order doesn't depend on the machine. A different order would
  // move projects between pages from one read to the next.
  projects.sort((a, b) => projectKeyOf(a).localeCompare(projectKeyOf(b), 'en'))
  // The org is tested first, because an unknown org leaves no projects either and the project
  // would get the blame. Finding nothing without a selector is no miss and gives an empty list.
  const isMissed = org && resources.length === 0 ? 'org' : project && projects.length === 0 ? 'project' : undefined
  if (!isMissed) return { resources, projects, isComplete: isComplete(discovered.metadata) }

  const check = await checkTrackerSelector({ integration, report, org, project }, isMissed)
  if (check.verdict === 'stale' && mayRefresh) {
    integration.invalidateDiscoveryForConnection(connectionId)
    // Passing false limits this to one repetition; a second 'stale' verdict ends in a report
    // instead of a loop.
    return findProjects(integration, report, options, false)
  }
  // A tracker shows a stranger nothing, so a name counts as gone only while the tracker still knows the person.
  if (
    check.verdict === 'missing' &&
    report.take(await integration.getUncachedAccountForResourceResult(check.resource, connectionId))
  ) {
    const selector =
      check.missed === 'org' && org
        ? { kind: 'org' as const, value: org }
        : { kind: 'project' as const, value: project ?? '' }
    report.warn(selectorNotFoundWarning(report.origin, selector, org))
  } else if (!report.fetchFailed) report.fail(readCompletionWarning(report.origin, 'Project', 'interrupted'))
  return undefined
}

async function readProjects(
  integration: IssuesIntegration,
  report: ReadReport,
  resources: TrackerResource[],
  projects: TrackerProject[],
  { connectionId, includeAllAssignees, filters, state, sort, linearProjects }: TrackerIssuesOptions,
): Promise<{ issues: Issue[]; failed: string[] }> {
  const requests: ProjectRequest[] = []
  const viewers = new Map<string, Account>()
  const failed: string[] = []
  // Grouped so that the account is looked up once per resource, not once per project.
  for (const [resourceId, members] of Map.groupBy(projects, (project) => project.resourceId)) {
    const resource = resources.find(({ id }) => id === resourceId)
    const result = resource && (await integration.getAccountForResourceResult(resource, connectionId))
    // For the person's own issues the account is the filter, so its failure goes to the report.
    // For everybody's issues it serves only to mark the viewer, and the read goes on without it.
    const account = includeAllAssignees ? result?.value : report.take(result)
    if (account) viewers.set(resourceId, account)
    // Without an account the requests would carry no user and could bring in other people's
    // issues. The projects are marked as failed instead, so that the cursor tries them again.
    if (!account && !includeAllAssignees) {
      if (!report.fetchFailed) report.fail(readCompletionWarning(report.origin, 'Issue', 'interrupted'))
      failed.push(...members.map(projectKeyOf))
      continue
    }
    const user = includeAllAssignees
      ? undefined
      : { user: account?.username ?? account?.name ?? account?.id, userId: account?.id }
    requests.push(
      ...members.map((project) => ({ project, options: { ...user, filters, state, sort, linearProjects } })),
    )
  }

  const results = await integration.getIssuesForProjectsWithTruncationResult(requests, connectionId)
  // Results are matched to requests by index, so projects skipped above must not have a request.
  const issues = requests.flatMap(({ project }, index) => {
    const read = report.take(results[index])
    // A project is tried again if it gave nothing, or if one of its failures has no
    // `skippedItems`. Failures that do have it don't bring the project back.
    if (!read || read.metadata?.failures?.some(({ skippedItems }) => !skippedItems)) failed.push(projectKeyOf(project))
    report.addMetadata(read?.metadata)
    if (read?.truncated) report.truncate('Issue', read.recovery === 'narrow-scope' ? 'scope-too-large' : 'exhausted')
    // What a partly failed project did return is still shown, even though the project is tried
    // again.
    return withViewer(read?.values ?? [], viewers.get(project.resourceId))
  })
  return { issues, failed }
}

/**
 * Checks the workspace projects of a filter. One that is gone would find nothing, which must not pass for "no issues".
 */
async function checkLinearProjects(
  integration: IssuesIntegration,
  report: ReadReport,
  ids: readonly string[] = [],
): Promise<void> {
  if (ids.length === 0 || !isLinear(integration)) return
  const projects = report.take(
    await integration.getWorkspaceProjectsResult(report.origin.connectionId, { fresh: true }),
  )
  // An incomplete list can't prove that a project is gone, so nothing is said about the ids.
  if (!projects || !isComplete(projects.metadata)) return
  // Gives one warning per absent id: with a and b wanted and only a listed, b alone is named.
  for (const value of ids.filter((wanted) => !projects.values.some(({ id }) => id === wanted))) {
    report.warn(selectorNotFoundWarning(report.origin, { kind: 'linearProject', value }))
  }
}
