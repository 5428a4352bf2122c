/*
 * Plays Bitbucket Cloud in memory for tests, both its API and the site that renews tokens. A
 * request to the site goes straight to its routes, while one to the API must first pass the token
 * check and the check against the published description. The API routes read the shared state and
 * shape it with the answer builders, and lists go through one paging function that applies `q`,
 * `page` and `fields`. Each created host has its own state, and writes change the seeded objects
 * in place, so later answers show them.
 */
import { createPublishedCheck, readOpenApiTypes } from '../published.ts'
import { basicAuthorization, type HostAnswer, pageOf, type RouteHandler, routes, type StandIn } from '../stand-in.ts'
import {
  issueAnswer,
  issueUrl,
  pullRequestAnswer,
  pullRequestUrl,
  repositoryAnswer,
  repositoryUrl,
  userAnswer,
  workspaceAnswer,
} from './bitbucket-answers.ts'
import { parseBitbucketQuery, pickFields } from './bitbucket-query.ts'
import { createBitbucketState, fullNameOf, type PullRequest, type Repository, uuidOf } from './bitbucket-state.ts'

type Request = Parameters<RouteHandler>[0]

/**
 * Paths are written here without `/2.0`, so `handle` strips that prefix before it asks. Whatever
 * answer this gives takes the place of the route's own.
 */
const refuseUnpublished = createPublishedCheck(
  () => [
    ...readOpenApiTypes('@coderabbitai/bitbucket/cloud/openapi'),
    // Newer than the description.
    { method: 'GET', path: '/user/workspaces', query: ['administrator'] },
  ],
  ['page', 'pagelen', 'fields', 'q', 'sort'],
)

const refusal = (status: number, message: string): HostAnswer => ({
  status,
  json: { type: 'error', error: { message } },
})
/**
 * Ordered from the least right to the most, since `withRole` compares positions. The role `none`
 * is left out on purpose of that comparison: its index is -1, below `member` at 0.
 */
const roles = ['member', 'contributor', 'admin']

/** One page of a list, after its `q`, with the link to the next. */
function page<Row>({ url, query }: Request, all: Row[], { maxLength = 100, show = (row: Row): unknown => row } = {}) {
  // The length arrives as text and is 10 when not given. Too long a page is refused rather than
  // cut, so a caller that asks for 101 rows sees a 400.
  const pagelen = Number(query.pagelen ?? 10)
  if (pagelen > maxLength) return refusal(400, 'Invalid pagelen')
  let found = all
  try {
    // The filter runs on the full rows, before `show` and `fields` cut them down, so `q` can test
    // a field that the answer leaves out. A query that cannot be parsed throws and becomes a 400
    // below.
    if (query.q) found = all.filter(parseBitbucketQuery(query.q))
  } catch (err) {
    return refusal(400, String(err))
  }
  // Pages count from 1: page 3 with a length of 10 starts at row 20. The list of repositories
  // names its cursor `after`, and both names are read as a page number.
  const number = Number(query.page ?? query.after ?? 1)
  const { rows, next } = pageOf(found, (number - 1) * pagelen, pagelen)
  // Copying the request's address keeps its other parameters, so the next page has the same
  // filter, length and fields.
  const nextUrl = new URL(url)
  nextUrl.searchParams.set(url.pathname === '/2.0/repositories' ? 'after' : 'page', String(number + 1))
  const json = { values: rows.map(show), page: number, pagelen, next: next ? nextUrl.href : undefined }
  // Only fields without a plus narrow the answer. When all of them have one, nothing is picked and
  // the whole page is returned.
  const picked = query.fields?.split(',').filter((field) => !field.startsWith('+'))
  return {
    json: picked?.length
      ? pickFields(
          json,
          picked.map((field) => field.split('.')),
        )
      : json,
  }
}

/** A page of pull requests: only open ones, unless a state is asked for; and without their people, unless those are. */
function pullRequestPage(request: Request, pullRequests: PullRequest[], defaultStates = ['OPEN']): HostAnswer {
  const { q = '', fields = '' } = request.query
  const asked = request.url.searchParams.getAll('state')
  // States asked for by parameter come first. Otherwise a `q` that compares the state with `=`
  // turns the default off, or a query for merged pull requests would find none among the open
  // ones. An empty list lets every state through.
  const states = asked.length > 0 ? asked : /\bstate\s*=/.test(q) ? [] : defaultStates
  // The filter makes a new array, so the sort leaves the seeded order alone. The times are texts
  // of one format, which sort as text, here with the latest first.
  const all = pullRequests
    .filter(({ state }) => states.length === 0 || states.includes(state))
    .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt))
    .map((each) => pullRequestAnswer(each, fields.includes('links.clone')))
  // A field counts as asked for when its path is named or when `values.*` is. The people are
  // removed in `show`, after `q` has run, so a query on reviewers works even when the answer omits
  // them.
  const has = (field: string) => fields.includes(`values.${field}`) || fields.includes('values.*')
  const show = ({ participants, reviewers, ...rest }: (typeof all)[number]) => ({
    ...rest,
    ...(has('participants') && { participants }),
    ...(has('reviewers') && { reviewers }),
  })
  return page(request, all, { maxLength: 50, show })
}

export type BitbucketCloud = ReturnType<typeof createBitbucketCloud>

/** Seed it with `addPullRequest('acme/app', {…})` and `addIssue('acme/app')`; spoil its answers with `hosts.intercept`. */
export function createBitbucketCloud() {
  const state = createBitbucketState()
  // Finds whose token the header carries by building the header that each granted token would
  // need. A text like `email:token` must come as Basic and one without a colon as Bearer; no match
  // gives undefined.
  const personOf = ({ headers }: Pick<Request, 'headers'>) =>
    state.grants
      .entries()
      .find(
        ([token]) => headers.authorization === (token.includes(':') ? basicAuthorization(token) : `Bearer ${token}`),
      )?.[1]

  // Keeps repositories where the account has at least the given role: `contributor` also lets
  // `admin` through, but not `member`.
  const withRole = (role = 'member') =>
    state.repositories.filter((each) => roles.indexOf(each.role) >= roles.indexOf(role))
  // A workspace is listed once, however many of its repositories the account has a role in, and
  // not at all if they are all `none`.
  const workspaces = () => [...new Set(withRole().map(({ workspace }) => workspace))].map(workspaceAnswer)
  // Compares the objects themselves, so a pull request must hold the very repository that the
  // state holds, as `addPullRequest` sees to.
  const pullRequestsOf = (repository: Repository) => state.pullRequests.filter((each) => each.repository === repository)
  const issuesOf = (repository: Repository) => state.issues.filter((each) => each.repository === repository)

  const inRepository =
    (answer: (repository: Repository, request: Request) => HostAnswer): RouteHandler =>
    (request) => {
      // Lowercased so that a request for `Acme/App` finds a repository seeded as `acme/app`.
      const name = `${request.params.workspace}/${request.params.slug}`.toLowerCase()
      const repository = state.repositories.find((each) => fullNameOf(each) === name)
      return repository ? answer(repository, request) : refusal(404, `Repository ${name} not found`)
    }
  // A handler that returns nothing is answered with the pull request as it stands after the
  // handler ran, so a write only has to change the object.
  const inPullRequest = (answer: (pullRequest: PullRequest, request: Request) => HostAnswer | void) =>
    inRepository((repository, request) => {
      const pullRequest = pullRequestsOf(repository).find(({ id }) => String(id) === request.params.id)
      if (!pullRequest) return refusal(404, 'Pull request not found')
      return answer(pullRequest, request) ?? { json: pullRequestAnswer(pullRequest) }
    })

  const repo = '/repositories/:workspace/:slug'
  const api = routes(
    {
      'GET /user': (request) => ({ json: { ...userAnswer(personOf(request)!), username: personOf(request)!.name } }),
      'GET /user/workspaces': (request) =>
        page(
          request,
          workspaces().map((workspace) => ({ workspace })),
        ),
      'GET /user/permissions/workspaces': (request) =>
        page(
          request,
          workspaces().map((workspace) => ({ workspace: { ...workspace, name: workspace.slug } })),
        ),
      'GET /user/permissions/repositories': (request) => {
        // Translates the roles of the state into the permission names of this list. `none` is
        // there to cover the type; `withRole` has already dropped such repositories.
        const permissions = { none: 'none', member: 'read', contributor: 'write', admin: 'admin' }
        return page(
          request,
          withRole().map((each) => ({ repository: repositoryAnswer(each), permission: permissions[each.role] })),
        )
      },
      'GET /workspaces/:workspace/members': (request) =>
        page(
          request,
          [...new Set(state.grants.values())].map((person) => ({ user: userAnswer(person) })),
        ),
      'GET /workspaces/:workspace/pullrequests/:user': (request) => {
        const { workspace, user } = request.params
        // The user in the path is the id derived from the name, not the name itself. With no state
        // asked for, only the open ones are listed.
        const authored = state.pullRequests.filter(
          ({ repository, author }) => repository.workspace === workspace && uuidOf(author.name) === user,
        )
        return pullRequestPage(request, authored)
      },
      'GET /repositories{/:workspace}?': (request) => {
        const { workspace } = request.params
        // Without a `role` this means `member` and up, so public repositories without a role stay
        // out even when their workspace is named.
        const listed = withRole(request.query.role).filter((each) => !workspace || each.workspace === workspace)
        return page(request, listed.map(repositoryAnswer))
      },
      [`GET ${repo}`]: inRepository((repository) => ({ json: repositoryAnswer(repository) })),
      [`GET ${repo}/refs/branches`]: inRepository((repository, request) =>
        page(
          request,
          pullRequestsOf(repository).map((each) => ({
            name: each.branch,
            target: { hash: each.headSha, date: each.updatedAt },
          })),
        ),
      ),
      [`GET ${repo}/refs/tags`]: inRepository(({ tags }, request) =>
        page(
          request,
          tags.map((name) => ({ name, target: { hash: 'b'.repeat(40) } })),
        ),
      ),
      [`GET ${repo}/pullrequests`]: inRepository((repository, request) =>
        pullRequestPage(request, pullRequestsOf(repository)),
      ),
      [`GET ${repo}/pullrequests/:id`]: inPullRequest(() => {}),
      [`PUT ${repo}/pullrequests/:id`]: inPullRequest((pullRequest, { json }) => {
        // Replaces the whole list, so reviewers missing from the request are gone and those who
        // stay lose their recorded review.
        pullRequest.reviewers = json.reviewers.map(({ username }: { username: string }) => ({
          person: { name: username },
        }))
      }),
      [`POST ${repo}/pullrequests/:id/merge`]: inPullRequest((pullRequest, { json }) => {
        if (pullRequest.state !== 'OPEN') return refusal(400, 'This pull request is already closed.')
        // The new time also moves the pull request to the front of the lists, which are sorted by
        // it.
        Object.assign(pullRequest, { state: 'MERGED', updatedAt: state.tick(), mergeStrategy: json.merge_strategy })
        return undefined
      }),
      [`GET ${repo}/commit/:sha`]: inRepository(({ commits }, { params: { sha } }) => {
        const author = commits[sha]
        if (!author) return refusal(404, 'Commit not found')
        // The raw text is there for each known commit, but `user` only when the author is tied to
        // an account.
        return { json: { hash: sha, author: { raw: author.raw, user: author.person && userAnswer(author.person) } } }
      }),
      [`GET ${repo}/commit/:sha/pullrequests`]: inRepository((repository, request) => {
        // Both of these states answer before the commit is looked at, so even an unknown commit
        // gets the 400 or the 202.
        if (repository.commitLinks === 'app-missing') return refusal(400, 'Invalid or unknown installation')
        if (repository.commitLinks === 'indexing') return { status: 202, json: { values: [], repo_indexed: false } }
        const holding = pullRequestsOf(repository).filter(({ headSha }) => headSha === request.params.sha)
        // A commit that is recorded but heads no pull request gives an empty page; only one found
        // in neither place is a 404. The empty list of states lets merged and declined ones
        // through too.
        const isKnown = holding.length > 0 || request.params.sha in repository.commits
        return isKnown ? pullRequestPage(request, holding, []) : refusal(404, 'Commit not found')
      }),
      [`GET ${repo}/issues`]: inRepository((repository, request) =>
        page(request, issuesOf(repository).map(issueAnswer)),
      ),
      [`GET ${repo}/issues/:id`]: inRepository((repository, { params }) => {
        const issue = issuesOf(repository).find(({ id }) => String(id) === params.id)
        return issue ? { json: issueAnswer(issue) } : refusal(404, 'No Issue matches the given query.')
      }),
    },
    '/2.0',
  )

  const site = routes({
    'POST /site/oauth2/access_token': ({ body }) => {
      // The body is a form, not JSON. The new token is named after the number of grants, so the
      // first renewal with one seeded token gives `renewed-1`. Having no colon, it works as
      // Bearer, and the refresh token is handed back unchanged.
      const refreshToken = new URLSearchParams(String(body)).get('refresh_token')
      return { json: { access_token: state.addToken(`renewed-${state.grants.size}`), refresh_token: refreshToken } }
    },
  })

  const standIn: StandIn = {
    hostNames: ['api.bitbucket.org', 'bitbucket.org'],
    handle(request) {
      // The site comes before the token check, because a token is renewed when the old one no
      // longer works.
      if (request.url.hostname === 'bitbucket.org') return site(request)
      // Routes such as `GET /user` rely on this check when they take the person as given.
      if (!personOf(request)) return refusal(401, 'Token is invalid, expired, or not supported.')
      return refuseUnpublished(request, request.url.pathname.replace(/^\/2\.0/, '')) ?? api(request)
    },
  }
  // The spread copies references, so the lists a test reads are the same ones the routes answer
  // from.
  return { ...state, ...standIn, repositoryUrl, pullRequestUrl, issueUrl }
}
