/*
 * Reads the sites, projects, account and issues of one self-managed Jira server for the shared
 * Jira base class. The session's base URL is turned into a single resource, projects are then read
 * for it, and issue pages are requested by project id. Requests take their address from the
 * session by way of `apiBaseUrlFor`, so the resource passed in only labels the results. The search
 * for the user's own issues is the one read here that follows cursors itself, and it keeps what it
 * already has when a later page fails.
 */
import { throwIfCancelled } from '#common/async/cancellation.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import { mergeCompleteness } from '#common/providers/reads/merge-completeness.ts'
import type { ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import { failedReadMetadata } from '#backend/providers/clients/core/read-failure.ts'
import type { JiraIssueListInput } from '#backend/providers/clients/trackers/jira/jira-provider-api.ts'
import type { ProviderSession } from '#backend/providers/integrations/frame/session.ts'
import type { IssueListOptions } from '#backend/providers/integrations/git-host/hook-types.ts'
import {
  isComplete,
  toIssueStates,
  type Discovered,
  type TrackerProject,
  type TrackerResource,
} from '../tracker-types.ts'
import { jiraPageBudget } from './issue-drains.ts'
import { JiraIntegrationBase } from './jira-integration-base.ts'
import { toJiraProject } from './jira-projects.ts'

/** The integration for Jira Server and Data Center: one site at one address, which may have a context path. */
export class JiraServerIntegration extends JiraIntegrationBase {
  protected async getProviderUncachedResourcesForUser(session: ProviderSession): Promise<TrackerResource[]> {
    const url = this.apiBaseUrlFor(session)
    // Only the scheme is cut off, so a port or context path stays part of the id. The same host
    // and path give the same id under http and https, while `url` keeps the scheme for building
    // links.
    const name = url.replace(/^https?:\/\//, '')
    return [{ id: name, key: name, name, url }]
  }

  protected async readProjects(session: ProviderSession, server: TrackerResource): Promise<Discovered<TrackerProject>> {
    const { api, token } = await this.connection(session)
    const projects = await api.getJiraServerProjects(token, this.apiBaseUrlFor(session))
    // A server shows a stranger an empty list, so that one is believed only from a server that knows the user.
    const account = projects?.length === 0 ? await this.getProviderAccountForResource(session, server) : undefined
    // An undefined list skips the account read and ends here as unknown. An empty list ends here
    // only when the account has neither a username nor a name; with either one, the line below
    // answers an empty list without that mark.
    if (!projects?.length && !account?.username && !account?.name)
      return { values: [], metadata: { completeness: 'unknown' } }
    return { values: (projects ?? []).map((project) => toJiraProject(project, server)) }
  }

  protected async readAccount(session: ProviderSession) {
    const { api, token } = await this.connection(session)
    return api.getCurrentUser(token, { baseUrl: this.apiBaseUrlFor(session) })
  }

  /**
   * The tuple type guarantees at least one project, which is what makes `projects[0]` valid.
   * Projects are named by id, which is there even when Jira gave no key.
   */
  protected async readIssuePage(
    session: ProviderSession,
    projects: readonly [TrackerProject, ...TrackerProject[]],
    input: JiraIssueListInput,
  ) {
    const { api, token } = await this.connection(session)
    const baseUrl = this.apiBaseUrlFor(session)
    return projects.length === 1
      ? api.getJiraServerIssuesForProjectPaged(token, baseUrl, projects[0].id, input)
      : api.getJiraServerIssuesForProjectsPaged(
          token,
          baseUrl,
          projects.map(({ id }) => id),
          input,
        )
  }

  protected userFieldOf(user: string): string {
    return user
  }

  protected describeProject({ name, id }: TrackerProject): string {
    return `'${name}' (${id})`
  }

  /** Reads an issue. The token is sent to the session's own server, whatever resource the target names. */
  protected async getProviderIssueByResourceId(session: ProviderSession, _resourceId: string, key: string) {
    const { api, token } = await this.connection(session)
    const record = await api.readIfExists(token, 'getJiraIssueFn', { key, baseUrl: this.apiBaseUrlFor(session) })
    // Undefined has two sources: no record was found, or `toIssues` dropped a record it could make
    // no issue from.
    return record && this.toIssues([record], 'batch')[0]
  }

  protected async searchProviderMyIssuesWithTruncation(
    session: ProviderSession,
    _resources: unknown,
    signal?: AbortSignal,
    { state, sort }: IssueListOptions = {},
  ) {
    const { api, token } = await this.connection(session)
    const list = { states: toIssueStates(state), sort, signal }
    const values: Issue[] = []
    let metadata: ProviderReadMetadata | undefined
    let cursor: string | undefined
    try {
      for (let pages = 1; ; pages++) {
        throwIfCancelled(signal)
        const page = await api.getJiraServerIssuesForCurrentUser(token, this.apiBaseUrlFor(session), {
          ...list,
          cursor,
        })
        // A missing first page is taken as an empty list and ends the loop below. After a cursor
        // was given, the same answer would silently cut off the rest, so it counts as an error.
        if (!page && cursor !== undefined)
          throw new Error('Jira Server returned no page after advertising a continuation')
        values.push(...this.toIssues(page?.data ?? [], 'account'))
        metadata = mergeCompleteness(metadata, page?.metadata, 'disjoint')
        if (!page?.hasMore) break
        // Without this check, a repeated cursor would fetch the same page again and add its issues
        // twice until the budget ran out.
        if (!page.nextCursor || page.nextCursor === cursor)
          throw new Error('Jira Server returned no advancing issue continuation')
        // Tested after `hasMore`, so a list that ends exactly on the last permitted page finishes
        // normally. Only a further page beyond the budget raises the error, and the issues read so
        // far are kept by the catch below.
        if (pages === jiraPageBudget) {
          throw new Error(`Jira Server account-wide issue drain stopped at the ${jiraPageBudget}-page backstop`)
        }
        cursor = page.nextCursor
      }
    } catch (error) {
      // With nothing collected and no cursor followed, there is no partial result to save, so the
      // error goes to the caller. Otherwise the failure is merged into the metadata, from which
      // `truncated` is worked out.
      if (cursor === undefined && values.length === 0) throw error
      metadata = mergeCompleteness(metadata, failedReadMetadata({ providerId: this.id }, error))
    }
    return { values, truncated: !isComplete(metadata), metadata }
  }

  protected apiBaseUrlFor(session: ProviderSession): string {
    return this.getSelfManagedInstallationUrl(session)
  }
}
