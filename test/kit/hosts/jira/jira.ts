/*
 * Plays a Jira site in memory, either a cloud site or, with `server`, a server of one's own, which
 * differ in authorization, paging, user shape and routes. A request enters through `handle`, which
 * checks the token, holds a cloud request to what the vendor's client sends, and passes it to the
 * route table. The routes find issues in the one `jira` object, and `toWire` turns them into
 * Jira's shape with just the fields asked for. Tests fill and change that same object, and since
 * the routes read it anew at each request, a change shows in the next answer.
 */
import * as vendor from 'jira.js/cloud'
import { BulkIssueResultsSchema, PageProjectSchema, SearchAndReconcileResultsSchema } from 'jira.js/cloud'
import { createPublishedCheck, requestsOfClient } from '../published.ts'
import { basicAuthorization, pageOf, routes, type HostAnswer, type RouteHandler, type StandIn } from '../stand-in.ts'
import { parseJql } from './jql.ts'

export interface JiraUserState {
  /** The account id in the cloud, the user name on a server. */
  id: string
  displayName: string
}

/**
 * Fields mostly bear Jira's own names, because `toWire` spreads an issue into the answer and
 * replaces only those whose wire shape differs.
 */
export interface JiraIssueState {
  id: string
  key: string
  summary: string
  description: string | null
  status: { name: string; category: 'new' | 'indeterminate' | 'done' }
  assignee?: JiraUserState
  creator?: JiraUserState
  comments: string[]
  labels: string[]
  votes: number
  /**
   * The sprint's name; it is answered as a list under `sprintField`, or as null when absent.
   */
  sprint?: string
  /**
   * Timestamps are sorted as text, so all issues need the same format for the order to follow
   * time.
   */
  created: string
  updated: string
  /** The issue's changelog. */
  changes?: { created: string; author: JiraUserState }[]
}

export interface JiraStandIn extends StandIn {
  /** Where people open it, and what they connect. */
  readonly url: string
  readonly cloudId: string
  /** What a person types: in the cloud `email:token`. Another text is refused. */
  token: string
  readonly me: JiraUserState
  projects: { id: string; key: string; name: string }[]
  readonly issues: JiraIssueState[]
  /** The most rows that it serves at once. */
  pageSize: number
  /** Open and assigned to `me` unless said otherwise. Its project is made when it is new. */
  addIssue(key: string, fields?: Partial<JiraIssueState>): JiraIssueState
}

/**
 * Both `toWire` and `GET /field` use this id, so a client that looks the sprint field up by its
 * schema finds the values under it.
 */
const sprintField = 'customfield_10020'
/** The vendor publishes a client of the cloud only, and of its third version, whose paths are those of the second. */
const refuseUnpublished = createPublishedCheck(() => requestsOfClient(vendor))

const refusal = (status: number, message: string): HostAnswer => ({
  status,
  json: { errorMessages: [message], errors: {} },
})

/** A Jira Cloud site, or, with `server`, a Jira Server at that address. */
export function createJira({ site = 'acme', server }: { site?: string; server?: string } = {}): JiraStandIn {
  const url = server ?? `https://${site}.atlassian.net`
  const cloudId = `cloud-${site}`
  // The hyphen keeps one key from matching a longer one: `ABC-1` starts with `AB` but not with
  // `AB-`.
  const projectOf = ({ key }: JiraIssueState) => jira.projects.find((project) => key.startsWith(`${project.key}-`))
  // An id must match exactly, while a key may come in any case: `ab-1` finds `AB-1`. Stored keys
  // therefore have to be upper case.
  const findIssue = (name: string) => jira.issues.find(({ id, key }) => id === name || key === name.toUpperCase())
  const toUser = (user?: JiraUserState) =>
    user
      ? {
          ...(server ? { name: user.id, key: `key-${user.id}` } : { accountId: user.id }),
          displayName: user.displayName,
        }
      : null

  // Shapes an issue for the wire. `id` and `key` stand outside `fields` and are answered whatever
  // is wanted; with an empty `wanted`, `fields` is empty.
  function toWire(issue: JiraIssueState, wanted: string[]) {
    const { id, key, status, comments, votes, sprint } = issue
    // A server writes a sprint as one line of text, the cloud as an object, so a client has to
    // read both. The value is used only when the issue has a sprint.
    const sprintValue = server
      ? `Sprint@1f[id=7,state=ACTIVE,name=${sprint},goal=]`
      : { id: 7, state: 'active', name: sprint }
    // The spread comes first so that the members below it replace the stored values: `votes` turns
    // from 3 into `{ votes: 3 }`.
    const fields = {
      ...issue,
      status: { id: status.name, name: status.name, statusCategory: { key: status.category, colorName: 'blue-gray' } },
      assignee: toUser(issue.assignee),
      creator: toUser(issue.creator),
      comment: { total: comments.length, comments: comments.map((body) => ({ body })) },
      votes: { votes },
      issuetype: { name: 'Task' },
      project: projectOf(issue),
      [sprintField]: sprint ? [sprintValue] : null,
    }
    return { id, key, fields: Object.fromEntries(Object.entries(fields).filter(([name]) => wanted.includes(name))) }
  }

  // Serves both kinds of search: filters by the parsed JQL, sorts, cuts out a page and shapes its
  // rows. A query that `parseJql` can't read throws here.
  const search: RouteHandler = ({ query }) => {
    const { matches, projects, order } = parseJql(query.jql ?? '', jira.me.id)
    // One unknown project refuses the whole query, as opposed to finding nothing. Names are
    // compared with case, against id and key.
    const gone = projects.find((name) => !jira.projects.some(({ id, key }) => name === id || name === key))
    if (gone) return refusal(400, `The value '${gone}' does not exist for the field 'project'.`)
    // Whatever the field, its values are compared as text, which puts timestamps of one format in
    // order of time.
    const sortKey = (issue: JiraIssueState) => String(issue[order.field as 'updated'])
    // `filter` makes a new array, so the sort leaves the order of `jira.issues` alone.
    const found = jira.issues
      .filter((issue) => {
        const { id = '', key = '' } = projectOf(issue) ?? {}
        const people = { assignee: issue.assignee?.id, creator: issue.creator?.id }
        return matches({
          project: [id, key],
          ...people,
          comments: issue.comments,
          isDone: issue.status.category === 'done',
        })
      })
      .sort((a, b) => sortKey(a).localeCompare(sortKey(b)) * (order.isDescending ? -1 : 1))
    // A server is asked for an offset, the cloud for the token of the page before: `after-50`
    // becomes 50. Without either, the search starts at 0.
    const startAt = Number((server ? query.startAt : query.nextPageToken?.replace('after-', '')) ?? 0)
    // `pageSize` caps what the client asks for: with 250 asked and 100 allowed, it gets 100 and
    // must go on from there. Without `maxResults` the size is NaN and the page is empty.
    const { rows, next } = pageOf(found, startAt, Math.min(Number(query.maxResults), jira.pageSize))
    const issues = rows.map((issue) => toWire(issue, query.fields?.split(',') ?? []))
    // A server tells the total and leaves it to the client to work out whether more follows; the
    // cloud answer below has a token instead and no total.
    if (server) return { json: { issues, startAt, total: found.length } }
    return cloudAnswer(SearchAndReconcileResultsSchema, {
      issues,
      isLast: !next,
      ...(next && { nextPageToken: `after-${next}` }),
    })
  }

  // Wraps a route that needs an issue, so that an unknown id or key gets the same 404 everywhere
  // and the inner function can rely on having one.
  const withIssue =
    (answer: (issue: JiraIssueState, request: Parameters<RouteHandler>[0]) => HostAnswer): RouteHandler =>
    (request) => {
      const issue = findIssue(request.params.key)
      return issue
        ? answer(issue, request)
        : refusal(404, 'Issue does not exist or you do not have permission to see it.')
    }

  const cloudRoutes: Record<string, RouteHandler> = {
    'GET /search/jql': search,
    'GET /project/search': ({ query }) => {
      const { rows, next } = pageOf(jira.projects, Number(query.startAt), jira.pageSize)
      const page = { startAt: Number(query.startAt), maxResults: jira.pageSize, total: jira.projects.length }
      return cloudAnswer(PageProjectSchema, { values: rows, isLast: !next, ...page })
    },
    'POST /issue/bulkfetch': ({ json }) => {
      // An unknown name is dropped without an error, since `flatMap` flattens the empty list away.
      // The client has to notice by itself that fewer issues came back than it asked for.
      const found = (json.issueIdsOrKeys as string[]).flatMap((name) => findIssue(name) ?? [])
      return cloudAnswer(BulkIssueResultsSchema, {
        issues: found.map((issue) => toWire(issue, json.fields)),
        issueErrors: [],
      })
    },
  }
  // The first group of routes depends on the kind of host, the rest is common to both. Paths lie
  // below the cloud id, or below the server's own path: a server at `/jira/` answers under
  // `/jira/rest/api/2`, its last slash removed.
  const rest = routes(
    {
      ...(server ? { 'GET /search': search, 'GET /project': () => ({ json: jira.projects }) } : cloudRoutes),
      'GET /myself': () => ({ json: toUser(jira.me) }),
      'GET /field': () => ({
        json: [{ id: 'summary' }, { id: sprintField, schema: { custom: 'com.pyxis.greenhopper.jira:gh-sprint' } }],
      }),
      'GET /issue/:key': withIssue((issue, { query }) => {
        const histories = issue.changes?.map(({ created, author }) => ({ created, author: toUser(author) })) ?? []
        // Without the expansion this is false, and spreading false adds nothing, so `changelog` is
        // then absent and not empty.
        const expanded = query.expand === 'changelog' && { changelog: { histories } }
        return { json: { ...toWire(issue, query.fields?.split(',') ?? []), ...expanded } }
      }),
      'GET /issue/:key/comment': withIssue(({ comments, created }, { query }) => {
        // Anybody may comment on a public project, and nobody then stands beside it.
        const all = comments.map((body, index) => ({
          id: String(index + 1),
          body,
          created,
          ...(index % 3 > 0 && { author: toUser(jira.me) }),
        }))
        // The capped size is answered as `maxResults`, so a client that steps by the size it asked
        // for would skip comments.
        const [startAt, maxResults] = [Number(query.startAt), Math.min(Number(query.maxResults), jira.pageSize)]
        return { json: { startAt, maxResults, total: all.length, comments: pageOf(all, startAt, maxResults).rows } }
      }),
      'PUT /issue/:key': withIssue((issue, { json }) => (Object.assign(issue, json.fields), { status: 204 })),
      'POST /issue/:key/transitions': withIssue((issue, { json }) => {
        // The id of the transition becomes the name of the status, and whichever transition is
        // sent, the issue counts as done afterwards.
        issue.status = { name: json.transition.id, category: 'done' }
        return { status: 204 }
      }),
    },
    `${server ? new URL(server).pathname.replace(/\/$/, '') : `/ex/jira/${cloudId}`}/rest/api/2`,
  )

  const jira: JiraStandIn = {
    hostNames: [new URL(url).hostname, ...(server ? [] : ['api.atlassian.com'])],
    url,
    cloudId,
    token: server ? 'jira-server-token' : 'ada@example.com:ATATT-jira-token',
    me: { id: server ? 'ada' : 'account-ada', displayName: 'Ada Lovelace' },
    projects: [],
    issues: [],
    pageSize: 100,
    // Stores an issue and returns the stored object itself, so a test can go on changing it.
    // `fields` is spread last and wins over the defaults; an explicit `assignee: undefined` leaves
    // the issue unassigned.
    addIssue(key, fields) {
      const projectKey = key.replace(/-\d+$/, '')
      if (!jira.projects.some((project) => project.key === projectKey)) {
        jira.projects.push({ id: String(100 + jira.projects.length), key: projectKey, name: `Project ${projectKey}` })
      }
      // Each issue is a minute younger than the one before, which gives sorting a definite order:
      // the first is made at 00:00, the third at 00:02. The zone is written `+0000` in place of
      // `Z`.
      const time = new Date(Date.UTC(2024, 0, 1, 0, jira.issues.length)).toISOString().replace('Z', '+0000')
      const issue: JiraIssueState = {
        id: String(10_001 + jira.issues.length),
        key,
        summary: `Work on ${key}`,
        description: null,
        status: { name: 'Backlog', category: 'new' },
        assignee: jira.me,
        comments: [],
        labels: [],
        votes: 0,
        created: time,
        updated: time,
        ...fields,
      }
      jira.issues.push(issue)
      return issue
    },
    handle(request) {
      // Answered before the token is checked, because a client asks for the cloud id by the site's
      // address before it can build any other path.
      if (!server && request.url.href === `${url}/_edge/tenant_info`) return { json: { cloudId } }
      const expected = server ? `Bearer ${jira.token}` : basicAuthorization(jira.token)
      if (request.headers.authorization !== expected) return refusal(401, 'You are not authenticated.')
      // The client's description has paths of the third version without a gateway prefix, so
      // `/ex/jira/cloud-acme/rest/api/2/myself` is looked up as `/rest/api/3/myself`. The routes
      // still get the request as it came.
      const path = request.url.pathname.replace(/^.*\/rest\/api\/2/, '/rest/api/3')
      return (server ? undefined : refuseUnpublished(request, path)) ?? rest(request)
    },
  }
  return jira
}

/** Holds an answer to Jira's published description. */
function cloudAnswer(schema: { parse(value: unknown): unknown }, json: object): HostAnswer {
  schema.parse(json)
  return { json }
}
