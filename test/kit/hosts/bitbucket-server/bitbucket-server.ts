/*
 * Answers as a Bitbucket Data Center server at a configurable address, from state held in memory.
 * A request under that address is tied to a person by its token, checked against the published
 * description, and then routed; every answer after the token check carries that person in its
 * headers. Lists share one paging function, and those of pull requests are sorted by update time
 * first. Writes to a pull request must name its current version, which each write raises.
 */
import { createPublishedCheck, readOpenApiTypes } from '../published.ts'
import { type HostAnswer, pageOf, type RouteHandler, routes, type StandIn } from '../stand-in.ts'
import { createBitbucketServerAnswers } from './bitbucket-server-answers.ts'
import { createBitbucketServerState, type PullRequest, type Repository } from './bitbucket-server-state.ts'

type Request = Parameters<RouteHandler>[0]

/**
 * The published paths are compared in the form `/api/latest/…`, into which `handle` rewrites each
 * request's path.
 */
const refuseUnpublished = createPublishedCheck(
  () => readOpenApiTypes('@coderabbitai/bitbucket/server/openapi'),
  // The last three are described in words: `username.N`.
  ['start', 'limit', 'avatarSize', 'username.1', 'role.1', 'approved.1'],
)

const refusal = (status: number, message: string): HostAnswer => ({ status, json: { errors: [{ message }] } })
const sameName = (a: string, b: string) => a.toLowerCase() === b.toLowerCase()

/**
 * Lists each part a person has in a pull request, so one person may appear more than once. The
 * author always counts as `UNAPPROVED`, and there is always at least this one entry.
 */
const rolesIn = ({ author, reviewers, participants }: PullRequest) => [
  { person: author, status: 'UNAPPROVED', role: 'AUTHOR' },
  ...reviewers.map(({ person, status = 'UNAPPROVED' }) => ({ person, status, role: 'REVIEWER' })),
  ...participants.map(({ person, status = 'UNAPPROVED' }) => ({ person, status, role: 'PARTICIPANT' })),
]

export interface BitbucketServerOptions {
  /** The server's address with its context path, if any. */
  baseUrl?: string
  /** The most rows of one page, whatever is asked for. */
  maxLimit?: number
  /** Rows with one update time come in another order with each request, as a database may give them. */
  shufflesTies?: boolean
}

export type BitbucketServer = ReturnType<typeof createBitbucketServer>

/** Plays Bitbucket Data Center. Seed it with `addPullRequest('ACME/app', {…})`; spoil its answers with `hosts.intercept`. */
export function createBitbucketServer(options: BitbucketServerOptions = {}) {
  const { baseUrl = 'https://git.example.com/bitbucket', maxLimit = 1000, shufflesTies = false } = options
  const state = createBitbucketServerState()
  const answers = createBitbucketServerAnswers(baseUrl)
  // Only a Bearer header is read, and the text after it must be a granted token in full.
  const personOf = ({ headers }: Pick<Request, 'headers'>) =>
    state.grants.get(/^Bearer (.*)/.exec(headers.authorization ?? '')?.[1] ?? '')
  // Counts the lists of pull requests, and only when ties are to be shuffled.
  let listings = 0

  function page<Row>({ query }: Request, all: Row[], show: (row: Row) => unknown): HostAnswer {
    const start = Number(query.start ?? 0)
    // Too high a limit is lowered without an error: asking for 5000 gives at most 1000 by default,
    // and the answer names the lowered limit. A caller has to follow `nextPageStart` rather than
    // add up its own limit.
    const limit = Math.min(Number(query.limit ?? 25), maxLimit)
    const { rows, next } = pageOf(all, start, limit)
    return { json: { values: rows.map(show), size: rows.length, start, limit, isLastPage: !next, nextPageStart: next } }
  }

  function pullRequestPage(request: Request, found: PullRequest[]): HostAnswer {
    const sign = request.query.order === 'OLDEST' ? -1 : 1
    // Every second list starts from the reversed order. The sort below is stable, so this shows
    // only among equal times: two rows that tie come as A, B in one request and as B, A in the
    // next, which can repeat or skip a row across pages.
    const ties = shufflesTies && ++listings % 2 === 0 ? found.toReversed() : found
    return page(
      request,
      ties.toSorted((a, b) => sign * (b.updatedAt - a.updatedAt)),
      answers.pullRequest,
    )
  }

  // Compares by identity, which holds because `addRepository` returns the same object for the same
  // path.
  const pullRequestsOf = (repository: Repository) => state.pullRequests.filter((each) => each.repository === repository)

  const inRepository =
    (answer: (repository: Repository, request: Request) => HostAnswer): RouteHandler =>
    (request) => {
      const { project, slug } = request.params
      // Project and slug match in any case, so `acme/App` finds `ACME/app`.
      const repository = state.repositories.find((each) => sameName(each.project, project) && sameName(each.slug, slug))
      return repository ? answer(repository, request) : refusal(404, `Repository ${project}/${slug} does not exist.`)
    }

  /** Answers a request for a pull request. With `change` it is a write, and must name the current version. */
  const inPullRequest = (change?: (json: Request['json']) => Partial<PullRequest>) =>
    inRepository((repository, { params, json }) => {
      const pullRequest = pullRequestsOf(repository).find(({ id }) => String(id) === params.id)
      if (!pullRequest) return refusal(404, `Pull request ${params.id} does not exist.`)
      if (change) {
        // Checked before anything changes. Two writes that both read version 0 show why: the first
        // raises it to 1, and the second gets a 409 and must read again.
        if (json.version !== pullRequest.version) return refusal(409, 'The pull request is out of date.')
        // Version and time come after the change, so no change can set them itself.
        Object.assign(pullRequest, change(json), { version: pullRequest.version + 1, updatedAt: state.tick() })
      }
      return { json: answers.pullRequest(pullRequest) }
    })

  const repo = '/projects/:project/repos/:slug'
  // The routes start with the context path of the base address. A base without one has the path
  // `/`, whose slash is cut so that the prefix does not begin with two.
  const api = routes(
    {
      'GET /users': (request) => {
        const filter = request.query.filter?.toLowerCase() ?? ''
        return page(
          request,
          state.people.filter(({ name }) => name.toLowerCase().includes(filter)),
          answers.user,
        )
      },
      'GET /projects': (request) =>
        page(request, [...new Set(state.repositories.map(({ project }) => project))], (key) => ({
          id: 1,
          key,
          name: key,
        })),
      'GET {/projects/:project}?/repos': (request) => {
        // The project is optional in this route; without it, the repositories of all projects are
        // listed.
        const { project } = request.params
        return page(
          request,
          state.repositories.filter((each) => !project || sameName(each.project, project)),
          answers.repository,
        )
      },
      'GET /projects/:project/permissions/users': (request) =>
        page(request, state.people, (person) => ({ user: answers.user(person) })),
      'GET /dashboard/pull-requests': (request) => {
        const { state: wanted, role, participantStatus } = request.query
        // Leaving the state out is how this list gives every state, unlike the list of one
        // repository, which takes `ALL`.
        if (wanted === 'ALL') return refusal(400, 'ALL is not a valid state.')
        // One and the same part must meet all the conditions: being a reviewer and having approved
        // in another role is not enough. A condition not given falls back to the part's own value
        // and so holds. Several statuses may come in one text, as `APPROVED,NEEDS_WORK`.
        const concernsMe = (each: PullRequest) =>
          rolesIn(each).some(
            (part) =>
              part.person === personOf(request) &&
              (role ?? part.role) === part.role &&
              (participantStatus ?? part.status).split(',').includes(part.status),
          )
        return pullRequestPage(
          request,
          state.pullRequests.filter((each) => (wanted ?? each.state) === each.state && concernsMe(each)),
        )
      },
      [`GET ${repo}`]: inRepository((repository) => ({ json: answers.repository(repository) })),
      [`GET ${repo}/default-branch`]: inRepository(() => ({ json: { id: 'refs/heads/main', displayId: 'main' } })),
      [`GET ${repo}/permissions/search`]: inRepository(({ permissions }, request) => {
        // The account itself must be listed with `REPO_ADMIN`; a missing entry is refused like a
        // lower right.
        if (permissions[personOf(request)!.name] !== 'REPO_ADMIN') return refusal(401, 'You are not permitted.')
        const found = Object.entries(permissions).filter(([name]) => name.includes(request.query.filterText ?? ''))
        // A name known only from the permissions becomes a person here, as the answer needs an id.
        // From then on that person also shows up in `GET /users`.
        return page(request, found, ([name, permission]) => ({ user: answers.user(state.addPerson(name)), permission }))
      }),
      [`GET ${repo}/commits/:sha`]: inRepository(({ commits }, { params: { sha } }) => {
        const author = commits[sha]
        if (!author) return refusal(404, `Commit ${sha} does not exist.`)
        // Only a person with an account has an `id`; any other author is sent as the bare name and
        // address.
        return { json: { id: sha, author: 'id' in author ? answers.user(author) : author } }
      }),
      [`GET ${repo}/commits/:sha/pull-requests`]: inRepository((repository, request) =>
        pullRequestPage(
          request,
          pullRequestsOf(repository).filter(({ headSha }) => headSha === request.params.sha),
        ),
      ),
      [`GET ${repo}/pull-requests`]: inRepository((repository, request) => {
        // Without a state only open ones are listed. What the named parameters leave over, such as
        // `username.1`, goes to the check on participants.
        const { state: wanted = 'OPEN', at, direction, filterText = '', draft, ...filters } = request.query
        const isOutgoing = direction === 'OUTGOING'
        // As in the dashboard, a single part must satisfy all filters, and one not given is
        // compared with itself. Without any, the author's part already passes, so nothing is
        // dropped.
        const hasParticipant = (each: PullRequest) =>
          rolesIn(each).some(
            ({ person, role, status }) =>
              sameName(person.name, filters['username.1'] ?? person.name) &&
              (filters['role.1'] ?? role) === role &&
              (filters['approved.1'] !== 'false' || status !== 'APPROVED'),
          )
        // Searches all pull requests, not just those into this repository, because an outgoing one
        // may target another. `at` follows the direction too: the source branch for outgoing, the
        // target branch otherwise.
        const found = state.pullRequests.filter(
          (each) =>
            (isOutgoing ? (each.fork ?? each.repository) : each.repository) === repository &&
            (!at || at === `refs/heads/${isOutgoing ? each.branch : each.baseBranch}`) &&
            (wanted === 'ALL' || wanted === each.state) &&
            `${each.title}\n${each.description ?? ''}`.toLowerCase().includes(filterText.toLowerCase()) &&
            (draft ?? String(each.isDraft)) === String(each.isDraft) &&
            hasParticipant(each),
        )
        return pullRequestPage(request, found)
      }),
      [`GET ${repo}/pull-requests/:id`]: inPullRequest(),
      [`PUT ${repo}/pull-requests/:id`]: inPullRequest(({ reviewers }) => ({
        reviewers: reviewers.map(({ user }: { user: { name: string } }) => ({ person: state.addPerson(user.name) })),
      })),
      [`POST ${repo}/pull-requests/:id/decline`]: inPullRequest(() => ({ state: 'DECLINED' })),
      [`POST ${repo}/pull-requests/:id/merge`]: inPullRequest(({ strategyId }) => ({
        state: 'MERGED',
        mergeStrategy: strategyId,
      })),
    },
    `${new URL(baseUrl).pathname.replace(/\/$/, '')}/rest/api/:version(1.0|latest)`,
  )

  const standIn: StandIn = {
    hostNames: [new URL(baseUrl).hostname],
    async handle(request) {
      // Anything outside the context path gets a bare 404, before the token is looked at and
      // without user headers.
      if (!request.url.href.startsWith(`${baseUrl}/`)) return { status: 404 }
      const person = personOf(request)
      if (!person) return { ...refusal(401, 'Authentication failed.'), headers: { 'x-ausername': 'anonymous' } }
      // The name is encoded because a header cannot carry every character.
      const headers = { 'x-auserid': String(person.id), 'x-ausername': encodeURIComponent(person.name) }
      // Drops the context path and evens out the version: `/bitbucket/rest/api/1.0/users` becomes
      // `/api/latest/users`.
      const published = request.url.pathname.replace(/^.*\/rest\/api\/(1\.0|latest)/, '/api/latest')
      // The route's answer is awaited before it is spread, since spreading a promise would lose
      // its fields. The user headers go on refusals as well, and replace any headers the answer
      // had.
      return { ...(refuseUnpublished(request, published) ?? (await api(request))), headers }
    },
  }
  const { repositoryUrl, pullRequestUrl, cloneUrl } = answers
  return { ...state, ...standIn, baseUrl, repositoryUrl, pullRequestUrl, cloneUrl }
}
