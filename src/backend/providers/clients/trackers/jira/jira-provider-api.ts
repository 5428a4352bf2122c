/*
 * Reads and writes Jira issues, projects and accounts over REST, for cloud sites and for servers
 * alike. A defined `resourceId` selects the cloud; without it the call goes to the server's
 * `baseUrl`, and the same test decides the search route, the paging and the kind of authorization.
 * Public methods build a route, `#call` puts the site's root before it, and `#send` adds the
 * headers and turns a hidden refusal into an error. Before issues are read, `#issueContext` finds
 * the id of the site's sprint field, which is cached per token and site, because that id must be
 * among the requested fields.
 */
import { isCancellation, rejectOnAbort } from '#common/async/cancellation.ts'
import { PromiseCache } from '#common/collections/promise-cache.ts'
import type { ProviderIssueRecord, ProviderPage, ProviderPageInfo } from '#common/providers/provider-records.ts'
import type { IssueSort } from '#common/providers/search-criteria.ts'
import { path, withQuery } from '#backend/providers/clients/core/addresses.ts'
import { providerAuthHeaders } from '#backend/providers/clients/core/authorization.ts'
import { fanOutScopes } from '#backend/providers/clients/core/collection-reads.ts'
import { ProviderArgumentError, ProviderFetchError } from '#backend/providers/clients/core/errors.ts'
import { assertPositiveInteger, clampPageSize } from '#backend/providers/clients/core/paging.ts'
import { mapReadableRows } from '#backend/providers/clients/core/readable-rows.ts'
import {
  resolveRequestOptions,
  type ProviderApiConfig,
  type ProviderRequestOptions,
} from '#backend/providers/clients/core/request.ts'
import { tokenFingerprint } from '#backend/providers/clients/core/token.ts'
import type { IssueListInput, PagingInput } from '#backend/providers/clients/facade/descriptor.ts'
import { toJiraAccount, toJiraIssueRecord, type JiraFieldMapping } from './issue-mapper.ts'
import { jqlOrder, projectClause, stateClauses, userClauses, type JiraUserFilter } from './jql.ts'
import type { JiraField, JiraIssue, JiraProject, JiraSearchAnswer, JiraUser } from './wire.ts'

/** Names a cloud site by its id. Without one, the call goes to the server at the `baseUrl` of its options. */
interface SiteInput {
  resourceId?: string
}

interface LinkedSiteInput extends SiteInput {
  /** The site's address, from which those of issues are made. A server's is its `baseUrl`. */
  siteUrl?: string
}

export interface JiraIssueListInput
  extends LinkedSiteInput, Pick<IssueListInput, keyof PagingInput | 'states' | 'sort'> {
  user?: JiraUserFilter
  /**
   * Transitions are asked for unless this is exactly false; leaving it out asks for them.
   */
  includeTransitions?: boolean
}

interface JiraSearchInput extends LinkedSiteInput, PagingInput {
  /**
   * Clauses that are joined with AND, so one that holds an OR must bring its own parentheses.
   */
  jql: string[]
  sort?: IssueSort
  includeTransitions?: boolean
}

export interface JiraSite {
  id: string
  name: string
  url: string
}

/**
 * What a write needs of an issue: the id for the path and the project for the site.
 */
type WrittenIssue = Pick<ProviderIssueRecord, 'id' | 'project'>

const cloudApi = 'https://api.atlassian.com'
const pageSizeLimit = 100
const fieldMappingTtlMs = 60 * 60_000
const sprintFieldType = 'com.pyxis.greenhopper.jira:gh-sprint'
const issueFields = [
  'summary',
  'description',
  'created',
  'updated',
  'creator',
  'assignee',
  'comment',
  'votes',
  'labels',
  'status',
  'issuetype',
  'project',
  'components',
  'fixVersions',
]

/**
 * The API of Jira Cloud and Jira Server. It uses version 2, because version 3 answers descriptions in another markup.
 */
export class JiraProviderApi {
  readonly #config: ProviderApiConfig
  /**
   * Shared by all calls on this instance. An entry is made to last one hour, so a sprint field
   * that is added or replaced on a site can go unnoticed for that long.
   */
  readonly #fieldMappings = new PromiseCache<string, JiraFieldMapping>({ createTTL: fieldMappingTtlMs, capacity: 50 })

  constructor(config: ProviderApiConfig) {
    this.#config = config
  }

  /** The sites that an OAuth token may use. A personal token can't ask for them. */
  async getSites(_input: object, options: ProviderRequestOptions): Promise<ProviderPage<JiraSite[]>> {
    const sites = await this.#send<JiraSite[]>('jira', `${cloudApi}/oauth/token/accessible-resources`, options)
    return { data: sites.map(({ id, name, url }) => ({ id, name, url })) }
  }

  /** Finds a site by its address. A site tells its id to anybody, so the token isn't sent. */
  async getSite({ siteUrl }: { siteUrl: string }, { signal }: ProviderRequestOptions): Promise<ProviderPage<JiraSite>> {
    // Just the origin is kept, so the address of any page on the site will do.
    const { origin, hostname } = new URL(siteUrl)
    const { body } = await this.#config.request<{ cloudId?: string }>({ url: `${origin}/_edge/tenant_info`, signal })
    if (!body.cloudId) throw new TypeError(`${hostname} did not name its Jira site`)
    return { data: { id: body.cloudId, name: hostname.replace(/\.atlassian\.net$/, ''), url: origin } }
  }

  async getCurrentUser(site: SiteInput, options: ProviderRequestOptions) {
    return { data: toJiraAccount(await this.#call<JiraUser>(site, 'myself', options)) }
  }

  async getProjects(
    input: SiteInput & PagingInput,
    options: ProviderRequestOptions,
  ): Promise<ProviderPage<JiraProject[]>> {
    // Picks the three fields by hand, so that whatever else Jira answers about a project doesn't
    // reach the caller.
    const toProject = ({ id, key, name }: JiraProject) => ({ id, key, name })
    // A server answers all its projects at once, so the cursor is ignored and no page info is
    // returned.
    if (input.resourceId === undefined)
      return { data: (await this.#call<JiraProject[]>(input, 'project', options)).map(toProject) }

    const startAt = readOffset(input.cursor)
    const route = withQuery('project/search', { startAt, maxResults: pageSizeLimit, orderBy: 'key' })
    const { values, isLast } = await this.#call<{ values: JiraProject[]; isLast?: boolean }>(input, route, options)
    // Only an explicit false goes on; a missing `isLast` ends the paging. The next offset counts
    // the rows that came, not those asked for: 50 rows from offset 100 lead to 150.
    const hasNextPage = isLast === false
    return {
      data: values.map(toProject),
      pageInfo: { hasNextPage, endCursor: hasNextPage ? String(startAt + values.length) : null },
    }
  }

  /** All projects of several cloud sites. A site that fails is named in the metadata. */
  async getProjectsForResources({ resourceIds }: { resourceIds: string[] }, options: ProviderRequestOptions) {
    // Each site is a scope with its own cursor, read through `getProjects`. The site's id is put
    // on every project afterwards, because a project doesn't carry it itself.
    const { results, metadata } = await fanOutScopes<string, JiraProject, string>(resourceIds, {
      openScope: (resourceId) => (cursor) => this.getProjects({ resourceId, cursor }, options),
      toCollectionScope: (resourceId) => ({ providerId: 'jira', resourceId }),
    })
    return {
      data: results.flatMap(({ scope, data }) => data.map((project) => ({ ...project, resourceId: scope.resourceId }))),
      metadata,
    }
  }

  /** The issues of projects, which are named by key or id. */
  getIssuesForProjects(input: JiraIssueListInput & { projectKeys: string[] }, options: ProviderRequestOptions) {
    // The project clause comes first and is joined to the others with AND. The ways in which a
    // user can be concerned are already one clause in parentheses, so their ORs can't reach beyond
    // the named projects.
    const jql = [projectClause(input.projectKeys), ...userClauses(input.user), ...stateClauses(input.states)]
    return this.search({ ...input, jql }, options)
  }

  getIssuesForCurrentUser(input: JiraIssueListInput, options: ProviderRequestOptions) {
    return this.search({ ...input, jql: ['assignee = currentUser()', ...stateClauses(input.states)] }, options)
  }

  /**
   * Both issue lists end here. The query, the fields and the paging are put together for the kind
   * of site, then the rows are mapped one by one.
   */
  async search(input: JiraSearchInput, options: ProviderRequestOptions) {
    const { resourceId, cursor } = input
    if (input.pageSize !== undefined) assertPositiveInteger('pageSize', input.pageSize, 'Jira search')
    const pageSize = clampPageSize(input.pageSize, pageSizeLimit, pageSizeLimit)
    const jql = `${input.jql.join(' AND ')} ${jqlOrder(input.sort)}`
    // This must come before the route is built, since the field list depends on the sprint field
    // found here.
    const context = await this.#issueContext(input, options)
    // The two routes page differently: the cloud hands out an opaque token, which is passed back
    // unchanged, while a server takes a numeric offset. A cursor from one is of no use to the
    // other.
    const route = withQuery(resourceId === undefined ? 'search' : 'search/jql', {
      jql,
      maxResults: pageSize,
      fields: fieldList(context.fields),
      expand: input.includeTransitions === false ? undefined : 'transitions',
      ...(resourceId === undefined ? { startAt: cursor && readOffset(cursor) } : { nextPageToken: cursor }),
    })
    const answer = await this.#call<JiraSearchAnswer>(input, route, options)

    const scope = resourceId === undefined ? { providerId: 'jiraServer' } : { providerId: 'jira', resourceId }
    const kind = { rows: 'Jira issues', key: 'key', scope }
    // A row that can't be mapped is skipped and named in the metadata, so one bad issue doesn't
    // cost the caller the rest of the page.
    const page = mapReadableRows(answer.issues, (issue) => toJiraIssueRecord(issue, context), kind)
    // The offset is worked out from the raw answer and not from the mapped rows. Otherwise a
    // skipped issue would shift the next page back and repeat others.
    const pageInfo =
      resourceId === undefined
        ? offsetPageInfo(answer, cursor, pageSize)
        : { hasNextPage: Boolean(answer.nextPageToken), endCursor: answer.nextPageToken ?? null }
    return { ...page, pageInfo }
  }

  async getIssue(input: LinkedSiteInput & { key: string }, options: ProviderRequestOptions) {
    // Built before anything is sent, so a key that can't stand in a path, such as '..', fails
    // without a request.
    const route = path`issue/${input.key}`
    const context = await this.#issueContext(input, options)
    // Unlike `search`, this doesn't ask for transitions.
    const issue = await this.#call<JiraIssue>(input, withQuery(route, { fields: fieldList(context.fields) }), options)
    return { data: toJiraIssueRecord(issue, context) }
  }

  /**
   * The fields by which changes are noticed; for the cloud only. An issue that does not exist is left out without an
   * error.
   */
  async getIssuesEtagFields(input: { resourceId: string; keys: string[] }, options: ProviderRequestOptions) {
    const body = { issueIdsOrKeys: input.keys, fields: ['status', 'updated', 'votes'] }
    type Answer = { issues?: JiraIssue[]; issueErrors?: unknown[] }
    // The issues are returned as Jira sent them, not as records. Both lists may be missing from
    // the answer and then count as empty.
    const { issues = [], issueErrors = [] } = await this.#call<Answer>(input, 'issue/bulkfetch', options, 'POST', body)
    return { data: { issues, errorCount: issueErrors.length } }
  }

  async setIssueLabels(
    { issue, labels }: { issue: WrittenIssue; labels: { name: string }[] },
    options: ProviderRequestOptions,
  ) {
    // The list replaces the issue's labels and isn't added to them, so the caller must pass those
    // that should stay; an empty list removes them all.
    const fields = { labels: labels.map(({ name }) => name) }
    await this.#call(siteOf(issue), path`issue/${issue.id}`, options, 'PUT', { fields })
  }

  async setIssueComponents(
    { issue, components }: { issue: WrittenIssue; components: { id: string }[] },
    options: ProviderRequestOptions,
  ) {
    // Replaces the whole set, as with labels. Components are matched by id, so any other
    // properties are left out.
    const fields = { components: components.map(({ id }) => ({ id })) }
    await this.#call(siteOf(issue), path`issue/${issue.id}`, options, 'PUT', { fields })
  }

  /** Sets the status of an issue. `status` must be one of its `statusTransitions`. */
  async setIssueStatus(
    { issue, status }: { issue: WrittenIssue; status: { id?: string } },
    options: ProviderRequestOptions,
  ) {
    // Throws for an issue without a project, before the status is looked at and before any
    // request.
    const site = siteOf(issue)
    if (!status.id) throw new Error('Jira requires a status "id" for this function.')
    // Jira changes a status by carrying out a transition, so the id sent is that of the transition
    // and not that of the status it leads to.
    await this.#call(site, path`issue/${issue.id}/transitions`, options, 'POST', { transition: { id: status.id } })
  }

  /**
   * Collects what mapping an issue needs besides the issue itself: the sprint field, the site's id
   * and its address.
   */
  async #issueContext(site: LinkedSiteInput, options: ProviderRequestOptions) {
    const root = this.#restRoot(site, options)
    // Sites have their own field ids, so a mapping is kept per root. The token enters as a
    // fingerprint, which keeps the token itself out of the key.
    const key = `${tokenFingerprint(options.token ?? '')} ${root}`
    const read = this.#fieldMappings.getOrCreate(key, async () => {
      // Several callers may wait for the same read, so it runs without the signal of the one that
      // started it. Otherwise one caller's abort would fail the others. Each of them stops waiting
      // through its own `rejectOnAbort` below.
      const fields = await this.#call<JiraField[]>(site, 'field', { ...options, signal: undefined })
      // A site without a sprint field gives undefined, which is a valid mapping and simply adds no
      // field.
      return { sprint: fields.find(({ schema }) => schema?.custom === sprintFieldType)?.id }
    })
    const fields = await rejectOnAbort(read, options.signal).catch((error: unknown) => {
      // Issues can do without their sprints. A host that does not answer at all is not asked a second time.
      if (isCancellation(error) || !(error instanceof ProviderFetchError)) throw error
      // With an empty mapping the field list leaves the sprint out and the issue read goes on. A
      // refused token also lands here, but the issue request that follows makes its own check.
      return {}
    })
    // A server's root is also the address its issues are browsed at, so it can stand in for
    // `siteUrl`. The cloud's root is the API's address, so there a missing `siteUrl` stays
    // undefined.
    return {
      fields,
      resourceId: site.resourceId,
      siteUrl: site.siteUrl ?? (site.resourceId === undefined ? root : undefined),
    }
  }

  /**
   * The part of the address before the REST route. It also serves as part of the cache key, so the
   * same site must give the same text.
   */
  #restRoot({ resourceId }: SiteInput, options: ProviderRequestOptions): string {
    if (resourceId !== undefined) return `${cloudApi}/${path`ex/jira/${resourceId}`}`
    const { baseUrl } = resolveRequestOptions(this.#config, options)
    if (!baseUrl) throw new ProviderArgumentError('jiraServer', 'A Jira Server request needs the address of the server')
    // Trailing slashes go, because the callers add their own. A path such as '/jira' is kept,
    // since a server may live below one.
    return baseUrl.replace(/\/+$/, '')
  }

  #call<Body>(site: SiteInput, route: string, options: ProviderRequestOptions, method?: string, json?: object) {
    const url = `${this.#restRoot(site, options)}/rest/api/2/${route}`
    return this.#send<Body>(site.resourceId === undefined ? 'jira-server' : 'jira', url, options, method, json)
  }

  /**
   * Sends one request with the authorization of its kind and returns the body. Each request that
   * carries a token passes through here and so gets the login check.
   */
  async #send<Body>(
    kind: 'jira' | 'jira-server',
    url: string,
    options: ProviderRequestOptions,
    method?: string,
    json?: object,
  ) {
    const authorization = providerAuthHeaders(kind, resolveRequestOptions(this.#config, options))
    // The content type is set just when there is a body; spreading undefined adds nothing.
    const headers = { ...authorization, ...(json && { 'Content-Type': 'application/json' }) }
    const response = await this.#config.request<Body>({
      url,
      method,
      headers,
      body: json && JSON.stringify(json),
      signal: options.signal,
    })
    // Jira can pass over a token that it refuses and answer as it would a stranger: with success, and an empty list.
    const { 'x-seraph-loginreason': loginReason = '', 'x-ausername': userName } = response.headers
    if (/FAILED|DENIED/.test(loginReason) || userName === 'anonymous') {
      // The body is dropped, since it shows a stranger's view, and the status is replaced by 401,
      // so that callers meet the same error as for an open refusal.
      throw new ProviderFetchError('Jira', { ...response, body: null, status: 401, statusText: 'Unauthorized' })
    }
    return response.body
  }
}

/**
 * A missing sprint becomes an empty array, which `flat` removes, so the list doesn't end in a
 * stray comma.
 */
const fieldList = ({ sprint }: JiraFieldMapping) => [...issueFields, sprint ?? []].flat().join(',')

/**
 * Text that doesn't start with a number reads as 0, and so does a negative number: 'junk' and '-5'
 * give 0, '40' gives 40.
 */
const readOffset = (cursor: string | undefined) => Math.max(0, Number.parseInt(cursor ?? '', 10) || 0)

/**
 * Works out the next offset. The server's own `startAt` goes before the cursor, as the server may
 * have started elsewhere than asked.
 */
function offsetPageInfo(
  { issues, startAt, total }: JiraSearchAnswer,
  cursor: string | undefined,
  pageSize: number,
): ProviderPageInfo {
  const end = (typeof startAt === 'number' ? startAt : readOffset(cursor)) + issues.length
  // With a total, 100 + 2 = 102 is the end when the total is 102, and has a next page when it is
  // 103. Without one, a full page counts as a sign of more, which may cost one last empty page.
  return { hasNextPage: typeof total === 'number' ? end < total : issues.length >= pageSize, endCursor: String(end) }
}

function siteOf({ project }: WrittenIssue): SiteInput {
  if (!project) throw new Error('Jira requires a "project" for this function.')
  // A server's project has null here, but `#call` recognises a server by undefined.
  return { resourceId: project.resourceId ?? undefined }
}
