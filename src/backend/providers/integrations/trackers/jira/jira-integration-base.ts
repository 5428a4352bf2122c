/*
 * Reads the issues of Jira projects by draining pages and mapping the records, while subclasses
 * supply the request for a page and the wording of user and project. One project is read with its
 * truncation reported; several are searched together only for a user. Both ways build their query
 * in the same page reader, so state, sorting and user filter can't drift apart.
 */
import { Logger } from '#backend/foundation/logging/log-scope.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import type { ProviderIssueRecord } from '#common/providers/provider-records.ts'
import type { CollectionScope } from '#common/providers/reads/read-metadata.ts'
import type { PagedResult } from '#backend/providers/clients/facade/page-cursor.ts'
import type { JiraIssueListInput } from '#backend/providers/clients/trackers/jira/jira-provider-api.ts'
import type { ProviderSession } from '#backend/providers/integrations/frame/session.ts'
import { IssuesIntegration } from '../issues-integration.ts'
import {
  toIssueStates,
  type ProjectIssueOptions,
  type ProjectRequest,
  type TrackerProject,
  type TruncatedIssueRead,
} from '../tracker-types.ts'
import { drainProjectIssues, searchProjectsIssues, toJiraUserFilter, type JiraPageReader } from './issue-drains.ts'
import { toJiraAutolinks } from './jira-projects.ts'

/** The common part of the integrations for Jira Cloud and Jira Server. */
export abstract class JiraIntegrationBase extends IssuesIntegration {
  /** Reads a page of issues. There is at least one project, and all are of one site. */
  protected abstract readIssuePage(
    session: ProviderSession,
    projects: readonly [TrackerProject, ...TrackerProject[]],
    input: JiraIssueListInput,
  ): Promise<PagedResult<ProviderIssueRecord>>

  /** The value for the user in a query's user fields. */
  protected abstract userFieldOf(user: string, userId: string | undefined): string

  protected abstract describeProject(project: TrackerProject): string

  protected toAutolinks(projects: TrackerProject[]) {
    return toJiraAutolinks(projects)
  }

  protected async getProviderCurrentAccount(session: ProviderSession) {
    // The first site stands for the connection. Without any site there is no account, and
    // undefined is answered.
    const [site] = (await this.getProviderResourcesForUser(session)) ?? []
    return site && this.getProviderUncachedAccountForResource(session, site)
  }

  protected async getProviderIssuesForProjectWithTruncation(
    session: ProviderSession,
    project: TrackerProject,
    options: ProjectIssueOptions,
  ): Promise<TruncatedIssueRead> {
    const scope: CollectionScope = { providerId: this.id, resourceId: project.resourceId, projectId: project.key }
    const { issues, metadata, status } = await drainProjectIssues(
      this.#pageReader(session, [project], options),
      scope,
      () => {
        Logger.warn(`${this.name} project ${this.describeProject(project)} no longer exists or is not visible`)
        // The cached project list of the site still names the missing project, so it is evicted.
        this.discovery.evictProjects(session, project.resourceId)
      },
    )
    const read = { values: this.toIssues(issues, 'project'), metadata, scope, truncated: status !== 'complete' }
    if (!read.truncated) return read
    // A narrower request is suggested only when the page limit ended a read without a user filter.
    // With a user, or after an incomplete read, the answer is 'none'.
    return { ...read, recovery: status === 'backstop' && options.user === undefined ? 'narrow-scope' : 'none' }
  }

  protected async searchProviderProjectIssues(
    session: ProviderSession,
    requests: readonly ProjectRequest[],
  ): Promise<Issue[][] | undefined> {
    const [first, ...others] = requests
    // Undefined sends the caller to single reads. All projects of a search share one budget of ten
    // pages, and a group of one gains nothing from it.
    if (first?.options.user === undefined || others.length === 0) return undefined
    const projects = [first.project, ...others.map(({ project }) => project)] as const
    // The options of the first request serve for all, which holds because requests are grouped by
    // site and equal options beforehand.
    const lists = await searchProjectsIssues(
      this.#pageReader(session, projects, first.options),
      projects.map(({ id }) => id),
    )
    return lists?.map((issues) => this.toIssues(issues, 'project'))
  }

  #pageReader(
    session: ProviderSession,
    projects: readonly [TrackerProject, ...TrackerProject[]],
    { state, sort, filters, user: name, userId }: ProjectIssueOptions,
  ): JiraPageReader {
    // Without a name the query isn't limited to a user. With one but no filters, it finds the
    // issues assigned to that user.
    const user =
      name === undefined
        ? undefined
        : toJiraUserFilter(filters, { userField: this.userFieldOf(name, userId), mention: name })
    // Only the cursor changes between pages; the rest of the query must stay the same for the
    // cursor to fit.
    return (cursor) => this.readIssuePage(session, projects, { cursor, states: toIssueStates(state), sort, user })
  }
}
