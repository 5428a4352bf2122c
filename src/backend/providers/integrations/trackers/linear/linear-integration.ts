/*
 * Answers workspaces, teams, projects and issues from Linear in the form the shared tracker code
 * expects. Teams get the workspace's id, name and URL attached, and these later feed the
 * autolinks. Issue reads for one team and for several share one path: `#toIssueQuery` turns the
 * options into a query, `drainIssues` collects its pages, and `concernsUsers` filters the mapped
 * issues once more. The user's own issues take a separate, account-wide path with a larger page
 * budget.
 */
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { isCancellation } from '#common/async/cancellation.ts'
import { buildAutolinkReferences } from '#common/providers/autolink-references.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import { isResourceDescriptor } from '#common/providers/models/item-parts.ts'
import type { CollectionScope } from '#common/providers/reads/read-metadata.ts'
import type { IssueSort } from '#common/providers/search-criteria.ts'
import { ProviderReadUnsupportedError } from '#backend/providers/clients/core/errors.ts'
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import type { LinearIssueQuery } from '#backend/providers/clients/trackers/linear/linear-provider-api.ts'
import type { CheckedToken } from '#backend/providers/integrations/frame/integration-base.ts'
import type { ProviderSession } from '#backend/providers/integrations/frame/session.ts'
import type { IssueListOptions } from '#backend/providers/integrations/git-host/hook-types.ts'
import { DiscoveryCache } from '../discovery-cache.ts'
import { IssuesIntegration } from '../issues-integration.ts'
import {
  isComplete,
  toDiscovered,
  toIssueStates,
  type Discovered,
  type ProjectIssueOptions,
  type ProjectRequest,
  type TrackerIssueTarget,
  type TrackerProject,
  type TrackerResource,
  type TruncatedIssueRead,
} from '../tracker-types.ts'
import { readLinearEtagFields } from './linear-etags.ts'

export interface LinearWorkspaceProject {
  id: string
  name: string
  state: string
  url: string
}

/**
 * Both limits count pages, not issues. A search over several teams is a single drain, so its teams
 * share the first limit.
 */
const teamIssuePageBudget = 10
const ownIssuePageBudget = 50

/**
 * The integration for Linear. One credential can read one workspace. Linear's teams are the projects here, and its own
 * projects a second list.
 */
export class LinearIntegration extends IssuesIntegration {
  readonly #workspaceProjects = new DiscoveryCache<Discovered<LinearWorkspaceProject>>()

  getWorkspaceProjectsResult(connectionId?: string, { fresh }: { fresh?: boolean } = {}) {
    return this.readSettled('getProjectsForResources', { connectionId }, async (session) => {
      const projects = await this.getWorkspaceProjects(session, fresh)
      await this.confirmScopedAuthFailures(session, projects?.metadata)
      return projects
    })
  }

  protected async getWorkspaceProjects(session: ProviderSession, fresh?: boolean) {
    // Captured before the first await, so that a connection change while the token or the pages
    // are being fetched is noticed as well.
    const isCurrent = this.captureDiscoveryLifetime(session)
    const { api, token } = await this.connection(session)
    const read = async () => toDiscovered(await api.getAllPages(token, 'getLinearProjectsFn', {}))
    // Stricter than the rule for team lists in `TrackerDiscovery`, where an incomplete list is
    // also worth keeping if it has values.
    const isWorthKeeping = ({ metadata }: Discovered<unknown>) => isComplete(metadata)
    return this.#workspaceProjects.read(this.discoveryKey(session), read, { isCurrent, force: fresh, isWorthKeeping })
  }

  override clearDiscoveryCaches(): void {
    super.clearDiscoveryCaches()
    this.#workspaceProjects.clear()
  }

  protected async getProviderUncachedResourcesForUser(
    session: ProviderSession,
  ): Promise<TrackerResource[] | undefined> {
    const { api, token } = await this.connection(session)
    const organization = await api.read(token, 'getLinearOrganizationFn', {})
    // A missing organization stays undefined, which means that the workspace can't be told. An
    // empty list would claim that there is none.
    return organization && [organization]
  }

  protected async readProjects(
    session: ProviderSession,
    { id, name, url }: TrackerResource,
  ): Promise<Discovered<TrackerProject>> {
    const { api, token } = await this.connection(session)
    const teams = await api.getAllPages(token, 'getLinearTeamsFn', {})
    const workspace = { resourceId: id, resourceName: name, resourceUrl: url }
    // The other fields of the page read stay beside the new values, so `toDiscovered` still
    // receives them. `url` comes last and replaces any URL from the team: the key `ENG` gives a
    // path ending in `/team/ENG`.
    return toDiscovered({
      ...teams,
      values: teams.values.map((team) => ({ ...team, ...workspace, url: `${url}/team/${team.key}` })),
    })
  }

  /** Checks a token, and answers the workspace as well, by which people tell their connections apart. */
  override async checkToken(session: ProviderSession): Promise<CheckedToken> {
    // This comes first and isn't caught, so a rejected token fails the check before the workspace
    // is asked for.
    const checked = await super.checkToken(session)
    // A token that works is taken, whether or not its workspace can be told.
    const [workspace] = (await this.getProviderUncachedResourcesForUser(session).catch(() => undefined)) ?? []
    return workspace
      ? { ...checked, resource: { id: workspace.id, name: workspace.name, url: workspace.url } }
      : checked
  }

  protected async readAccount(session: ProviderSession) {
    const { api, token } = await this.connection(session)
    return api.getCurrentUser(token)
  }

  protected async getProviderCurrentAccount(session: ProviderSession) {
    return this.toAccount(await this.readAccount(session))
  }

  protected toAutolinks(teams: TrackerProject[]) {
    return teams.flatMap(({ key, resourceId: id, resourceName: name, resourceUrl: url }) =>
      buildAutolinkReferences(key, `${url}/issue/${key}-<num>`, { id, name, url }),
    )
  }

  protected async getProviderIssueByResourceId(session: ProviderSession, _resourceId: string, identifier: string) {
    const { api, token } = await this.connection(session)
    const record = await api.readIfExists(token, 'getLinearIssueFn', { identifier })
    return record && this.toIssues([record], 'batch')[0]
  }

  protected override async getProviderIssuesEtagFieldsByResourceId(
    session: ProviderSession,
    targets: readonly TrackerIssueTarget[],
  ) {
    const { api, token } = await this.connection(session)
    return readLinearEtagFields(api, token, targets)
  }

  protected async getProviderIssuesForProjectWithTruncation(
    session: ProviderSession,
    team: TrackerProject,
    options: ProjectIssueOptions,
  ): Promise<TruncatedIssueRead | undefined> {
    if (!isResourceDescriptor(team)) return undefined
    const query = await this.#toIssueQuery(session, [team], options)
    // The query is missing only when issues of the current user were wanted and no user id was
    // found. Going on without the user would answer other people's issues, so the read fails
    // instead.
    if (!query)
      throw new ProviderReadUnsupportedError(this.name, 'could not resolve the current user to scope issues to')
    const read = await this.drainIssues(session, query, options.sort, { providerId: this.id, projectId: team.id })
    return read.truncated ? { ...read, recovery: 'none' } : read
  }

  protected async searchProviderProjectIssues(session: ProviderSession, requests: readonly ProjectRequest[]) {
    // The requests share their options, so the first one speaks for all. Without any request,
    // `options` is undefined and the check below answers undefined.
    const options = requests[0]?.options
    const teams = requests.map(({ project }) => project)
    // The combined search needs something that narrows it, either a user or at least one Linear
    // project.
    if ((options?.user === undefined && !options?.linearProjects?.length) || !teams.every(isResourceDescriptor))
      return undefined
    const query = await this.#toIssueQuery(session, teams, options)
    const read = query && (await this.drainIssues(session, query, options.sort, { providerId: this.id }))
    // The pages mix the teams, so a cut list doesn't tell which team lacks issues. Since the
    // answer must be complete for every request, a partial read is given up as a whole.
    if (!read || read.truncated || !isComplete(read.metadata)) return undefined
    // `ENG-42` is grouped under `ENG`. An id without a hyphen gives the index -1, which `Math.max`
    // raises to 0; otherwise `slice(0, -1)` would drop only the last character and invent a team
    // key.
    const byTeam = Map.groupBy(read.values, ({ id }) => id.slice(0, Math.max(0, id.lastIndexOf('-'))))
    // Mapping over the teams keeps the order of the requests, and a team without issues gets an
    // empty list.
    return teams.map(({ key }) => byTeam.get(key) ?? [])
  }

  protected async searchProviderMyIssuesWithTruncation(
    session: ProviderSession,
    resources: unknown,
    signal?: AbortSignal,
    { state, sort }: IssueListOptions = {},
  ) {
    // This search covers the whole account and can't be limited to given resources, so it declines
    // when there are some.
    if (resources !== undefined) return undefined
    const { api, token } = await this.connection(session)
    const readPage = (cursor?: string) =>
      api.getIssuesForCurrentUser(token, { cursor, states: toIssueStates(state), sort, signal })
    const { values, truncated = false } = await drainPages(
      (cursor) =>
        readPage(cursor).catch((error: unknown) => {
          // A failed first page and a cancellation reach the caller. Another failure on a later
          // page is logged and handed to `drainPages` as a missing page, not as an error.
          if (cursor === undefined || isCancellation(error)) throw error
          Logger.error(error, 'searchProviderMyIssues')
          return undefined
        }),
      ownIssuePageBudget,
    )
    return { values: this.toIssues(values, 'account'), truncated }
  }

  /**
   * Reads all pages of issues. When the first one fails, the read fails; when a later one does, the list is cut short.
   */
  protected async drainIssues(
    session: ProviderSession,
    query: LinearIssueQuery,
    sort: IssueSort | undefined,
    scope: CollectionScope,
  ) {
    const { api, token } = await this.connection(session)
    // Read outside `drainPages`, so that its error rejects the whole read directly. `readPage`
    // then hands out this result when there is no cursor, which saves a second request for the
    // first page.
    const first = await api.getLinearIssues(token, query, { sort })
    const readPage = async (cursor?: string) =>
      cursor === undefined ? first : api.getLinearIssues(token, query, { cursor, sort })
    const { values, metadata, truncated = false } = await drainPages(readPage, teamIssuePageBudget, scope)
    return {
      values: this.toIssues(values, 'project').filter((issue) => concernsUsers(issue, query)),
      metadata,
      truncated,
    }
  }

  /** Makes a query. Undefined when it is for the current user, and that can't be found out. */
  async #toIssueQuery(
    session: ProviderSession,
    teams: TrackerProject[],
    options: ProjectIssueOptions,
  ): Promise<LinearIssueQuery | undefined> {
    const query = {
      teams: teams.map(({ id }) => id),
      projects: options.linearProjects,
      states: toIssueStates(options.state),
    }
    // A query without `assignees` makes `concernsUsers` accept every issue.
    if (options.user === undefined) return query
    // A user id in the options saves the account request.
    const viewerId = options.userId ?? (await this.readAccount(session))?.id
    if (!viewerId) return undefined
    return {
      ...query,
      assignees: [viewerId],
      githubSyncedCreators: options.filters?.includes('assignee') ? undefined : [viewerId],
    }
  }
}

/**
 * Decides whether a mapped issue belongs in the answer. An assignee match is enough; otherwise the
 * author must be among `githubSyncedCreators`, and `syncedWith` must not be an empty list. For an
 * unassigned issue by the user, `[]` rejects it, while one entry or an undefined `syncedWith` lets
 * it pass, since undefined means that nothing is known about the syncing.
 */
function concernsUsers({ assignees = [], author, syncedWith }: Issue, query: LinearIssueQuery): boolean {
  if (!query.assignees || assignees.some(({ id }) => query.assignees?.includes(id))) return true
  return query.githubSyncedCreators?.includes(author?.id ?? '') === true && syncedWith?.length !== 0
}
