/*
 * Supplies the Jira Cloud requests behind the shared issue reads: sites, projects, accounts,
 * single issues, change checks and a user's own issues. Each hook obtains the API and token from
 * the session first, and then addresses one site by its id. The kind of token decides whether the
 * sites are requested or taken from the session. Lists are drained up to a page budget, and what
 * was cut off is passed on as truncation or metadata.
 */
import { throwIfCancelled } from '#common/async/cancellation.ts'
import type { Issue } from '#common/providers/models/issue.ts'
import { mergeCompleteness } from '#common/providers/reads/merge-completeness.ts'
import type { ProviderReadMetadata } from '#common/providers/reads/read-metadata.ts'
import { isPersonalToken } from '#backend/providers/clients/core/token.ts'
import { drainPages } from '#backend/providers/clients/facade/drain-pages.ts'
import { requireDate } from '#backend/providers/clients/trackers/dates.ts'
import { toJiraState } from '#backend/providers/clients/trackers/jira/issue-mapper.ts'
import type { JiraIssueListInput } from '#backend/providers/clients/trackers/jira/jira-provider-api.ts'
import type { JiraIssue } from '#backend/providers/clients/trackers/jira/wire.ts'
import type { CheckedToken } from '#backend/providers/integrations/frame/integration-base.ts'
import type { ProviderSession } from '#backend/providers/integrations/frame/session.ts'
import type { IssueListOptions } from '#backend/providers/integrations/git-host/hook-types.ts'
import { readEtagBatch, type EtagSlot } from '../etag-batches.ts'
import {
  toDiscovered,
  toIssueStates,
  type TrackerIssueTarget,
  type TrackerProject,
  type TrackerResource,
} from '../tracker-types.ts'
import { jiraPageBudget } from './issue-drains.ts'
import { JiraIntegrationBase } from './jira-integration-base.ts'
import { toJiraProject } from './jira-projects.ts'

/**
 * With 250 distinct keys of one site, the check makes three reads, of 100, 100 and 50.
 */
const keysPerEtagRead = 100
const noResourceUrl = 'Jira direct issue reads require a resource URL'

/**
 * The integration for Jira Cloud. An OAuth token can read several sites, and a personal token the one for which it was
 * connected.
 */
export class JiraIntegration extends JiraIntegrationBase {
  /**
   * Checks a token. A person names the site by its address, while requests need its id, which only the site can tell.
   */
  override async checkToken(session: ProviderSession): Promise<CheckedToken> {
    // The lookup is needed only while the id is missing. A session that already has one goes to
    // the check unchanged.
    const siteUrl = session.resource?.id ? undefined : session.resource?.url
    const { api, token } = await this.connection(session)
    const site = siteUrl === undefined ? undefined : await api.read(token, 'getJiraSiteFn', { siteUrl })
    // What the session says of its site wins over the looked-up values, except for the id. It is
    // set last because the session's own may be present but empty.
    return super.checkToken(site ? { ...session, resource: { ...site, ...session.resource, id: site.id } } : session)
  }

  protected async getProviderUncachedResourcesForUser(
    session: ProviderSession,
  ): Promise<TrackerResource[] | undefined> {
    const { api, token } = await this.connection(session)
    // A personal token makes no request here: its only site is the one in the session, and without
    // that the answer is undefined.
    const sites = isPersonalToken(token)
      ? session.resource && [session.resource]
      : await api.read(token, 'getJiraSitesFn', {})
    return sites?.map((site) => ({ ...site, key: site.id }))
  }

  protected async readProjects(session: ProviderSession, site: TrackerResource) {
    const { api, token } = await this.connection(session)
    const readPage = (cursor?: string) => api.getJiraProjectsForResource(token, site.id, { cursor })
    // The budget applies to each site, so a site with very many projects can yield a partial list,
    // which stays marked as such.
    const read = await drainPages(readPage, jiraPageBudget, { providerId: this.id, resourceId: site.id })
    return toDiscovered({ ...read, values: read.values.map((project) => toJiraProject(project, site)) })
  }

  protected async readAccount(session: ProviderSession, site: TrackerResource) {
    const { api, token } = await this.connection(session)
    return api.getCurrentUserForResource(token, site.id)
  }

  protected async readIssuePage(
    session: ProviderSession,
    projects: readonly [TrackerProject, ...TrackerProject[]],
    input: JiraIssueListInput,
  ) {
    const { api, token } = await this.connection(session)
    // All projects are of one site, so the id and address of the first one hold for the whole
    // request.
    const [{ key, resourceId, resourceUrl: siteUrl }] = projects
    return projects.length === 1
      ? api.getIssuesForProjectPaged(token, key, resourceId, { ...input, siteUrl })
      : api.getIssuesForProjectsPaged(
          token,
          projects.map((project) => project.key),
          resourceId,
          { ...input, siteUrl },
        )
  }

  protected userFieldOf(user: string, userId: string | undefined): string {
    // The id is preferred, and the name serves only when no id is known.
    return userId ?? user
  }

  protected describeProject({ key }: TrackerProject): string {
    return `'${key}'`
  }

  protected async getProviderIssueByResourceId(
    session: ProviderSession,
    resourceId: string,
    key: string,
    siteUrl?: string,
  ) {
    // An empty address is refused like a missing one, before any request is made.
    if (!siteUrl) throw new Error(noResourceUrl)
    const { api, token } = await this.connection(session)
    // Trailing slashes are cut from the address, however many there are.
    const record = await api.readIfExists(token, 'getJiraIssueFn', {
      resourceId,
      key,
      siteUrl: siteUrl.replace(/\/+$/, ''),
    })
    // An issue that doesn't exist passes through as it is, without being mapped.
    return record && this.toIssues([record], 'batch')[0]
  }

  protected override async getProviderIssuesEtagFieldsByResourceId(
    session: ProviderSession,
    targets: readonly TrackerIssueTarget[],
  ) {
    const { api, token } = await this.connection(session)
    // Names are put in upper case so that 'abc-1' and 'ABC-1' share one read and match the
    // comparison below. A target without an address is refused as a failure, which keeps the batch
    // from being answered as undefined.
    const slots = targets.map(({ resourceId, identifier, resourceUrl }): EtagSlot =>
      resourceUrl
        ? { group: resourceId, name: identifier.toUpperCase() }
        : { refusal: new Error(noResourceUrl), isFailure: true },
    )
    return readEtagBatch(slots, {
      chunkSize: keysPerEtagRead,
      async chunk(siteId, keys) {
        // A missing answer is treated as one without issues or errors, so each name in the chunk
        // is then reported as missing.
        const { issues = [], errorCount = 0 } = (await api.getJiraIssuesEtagFields(token, siteId, keys)) ?? {}
        // A name of digits only, such as '10042', is compared with the id, and one such as 'ABC-7'
        // with the key.
        const find = (name: string) =>
          issues.find(({ id, key }) => (/^\d+$/.test(name) ? id : key.toUpperCase()) === name)
        // The fields are converted only when a name is looked up, so a record that can't be
        // converted fails its own target and not the whole chunk.
        return { hasErrors: errorCount > 0, find: (name) => toEtagFields(find(name)) }
      },
      missing: (_siteId, name) => `Jira bulk fetch did not return ${name}`,
    })
  }

  protected async searchProviderMyIssuesWithTruncation(
    session: ProviderSession,
    resources: readonly { id?: string }[] | undefined,
    signal?: AbortSignal,
    { state, sort }: IssueListOptions = {},
  ) {
    const { api, token } = await this.connection(session)
    // Undefined resources select all sites, while an empty list selects none and leads to
    // undefined below.
    const sites = (await this.getProviderResourcesForUser(session))?.filter(
      ({ id }) => resources?.some((site) => site.id === id) ?? true,
    )
    if (!sites?.length) return undefined
    const values: Issue[] = []
    let metadata: ProviderReadMetadata | undefined
    let truncated = false
    // The sites are read one after another, each with its own page budget, so a large site doesn't
    // use up the pages of the next.
    for (const { id: resourceId, url: siteUrl } of sites) {
      // Stops between sites; the signal also goes along with each page request.
      throwIfCancelled(signal)
      const list = { states: toIssueStates(state), sort, siteUrl, signal }
      const readPage = (cursor?: string) =>
        api.getIssuesForResourceForCurrentUser(token, resourceId, { ...list, cursor })
      const read = await drainPages(readPage, jiraPageBudget, { providerId: this.id, resourceId })
      values.push(...this.toIssues(read.values, 'account'))
      metadata = mergeCompleteness(metadata, read.metadata)
      // One site that was cut off marks the whole list as truncated, and later complete sites
      // don't undo this.
      truncated ||= read.truncated === true
    }
    return { values, truncated, metadata }
  }
}

function toEtagFields(issue: JiraIssue | undefined) {
  if (!issue) return undefined
  const { status, updated, votes } = issue.fields
  // Only the category 'DONE' counts as closed. A status that yields no state or another category
  // is taken as opened.
  const state = toJiraState(status)?.category === 'DONE' ? ('closed' as const) : ('opened' as const)
  // Missing votes count as 0, whereas the date is required.
  return { state, updatedDate: requireDate(updated), thumbsUpCount: votes?.votes ?? 0 }
}
