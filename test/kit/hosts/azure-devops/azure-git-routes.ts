import { type HostAnswer, pageOf, type RouteHandler } from '../stand-in.ts'
import { list, refusal } from './azure-answers.ts'
import {
  guidOf,
  identityIdOf,
  projectIdOf,
  type PullRequest,
  type Repository,
  repositoryIdOf,
  sameName,
} from './azure-state.ts'
import { findProject, noSuchProject, type Visit } from './azure-work-routes.ts'

/**
 * Taken from the handler's own parameter, so it follows the router's type.
 */
type Request = Parameters<RouteHandler>[0]

/**
 * The project is optional, since a repository's id is enough to find it.
 */
const repositoryRoute = '{/:project}?/_apis/git/repositories/:repo'
const pullRequestRoute = `${repositoryRoute}/pullrequests/:id`

/**
 * Takes a function rather than a visit, because the table is built once while the visit changes
 * with each request. Handlers must call it when they answer, not when they are made.
 */
export function gitRoutes(visit: () => Visit): Record<string, RouteHandler> {
  // Wraps a handler so that it gets the repository in place of having to look it up.
  const inRepository =
    (answer: (repository: Repository, request: Request) => HostAnswer): RouteHandler =>
    (request) => {
      const { project, repo } = request.params
      // Only repositories of the visited organization count. An id matches by itself; a name
      // matches only within the project of the path, as two projects may each have an `app`.
      const repository = visit().state.repositories.find(
        (each) =>
          each.project.organization === visit().organization &&
          (repositoryIdOf(each) === repo ||
            (each.project === findProject(visit(), project) && sameName(each.name, repo))),
      )
      return repository ? answer(repository, request) : refusal(404, 'TF401019: The Git repository does not exist.')
    }

  // Compares the objects themselves, so a pull request has to hold the very repository that is in
  // the state, not a copy.
  const pullRequestsOf = (repository: Repository) =>
    visit().state.pullRequests.filter((each) => each.repository === repository)

  // Builds on the repository wrapper, so the id is looked up within that repository only. Parts of
  // a path are text, hence the comparison as strings.
  const inPullRequest = (answer: (pullRequest: PullRequest, request: Request) => HostAnswer) =>
    inRepository((repository, request) => {
      const pullRequest = pullRequestsOf(repository).find(({ id }) => String(id) === request.params.id)
      return pullRequest ? answer(pullRequest, request) : refusal(404, 'TF401180: The pull request was not found.')
    })

  // The criteria are joined by and. Results come newest first by id, in the short form for lists.
  function search(pullRequests: PullRequest[], { query }: Request): HostAnswer {
    const { organization, answers } = visit()
    // A criterion that the query leaves out fits everything, except the status, which then means
    // `active`. `all` works because it is passed as one of the values of each pull request: for a
    // completed one, both `completed` and `all` fit.
    const fits = (name: string, ...values: string[]) => {
      const wanted = query[`searchCriteria.${name}`] ?? (name === 'status' ? 'active' : undefined)
      return wanted === undefined || values.includes(wanted)
    }
    // The filter makes a new array, so sorting it leaves the order of the state alone.
    const found = pullRequests
      .filter(
        (each) =>
          fits('status', each.status, 'all') &&
          fits('sourceRefName', `refs/heads/${each.branch}`) &&
          fits('repositoryId', repositoryIdOf(each.repository)) &&
          fits('creatorId', identityIdOf(organization, each.author)) &&
          fits('reviewerId', ...each.reviewers.map(({ person }) => identityIdOf(organization, person))),
      )
      .sort((a, b) => b.id - a.id)
    // Without `$top`, a page holds up to 101 results.
    const { rows } = pageOf(found, Number(query.$skip ?? 0), Number(query.$top ?? 101))
    return list(rows.map((each) => answers.pullRequest(each, { inList: true })))
  }

  // Takes the id first and returns the test for one reviewer, which suits `find` directly. Ids are
  // derived for the visited organization, as they are in the answers.
  const isReviewer = (id: string) => (reviewer: PullRequest['reviewers'][number]) =>
    identityIdOf(visit().organization, reviewer.person) === id

  return {
    'GET {/:project}?/_apis/git/repositories': ({ params }) => {
      const project = params.project && findProject(visit(), params.project)
      // A project that was named but not found is an error, while no project at all means the
      // whole organization.
      if (params.project && !project) return noSuchProject
      const repositories = visit().state.repositories.filter((each) =>
        project ? each.project === project : each.project.organization === visit().organization,
      )
      return list(repositories.map((each) => visit().answers.repository(each)))
    },

    'GET {/:project}?/_apis/git/pullrequests': (request) => {
      const { params } = request
      const ofOrganization = visit().state.pullRequests.filter(
        ({ repository }) => repository.project.organization === visit().organization,
      )
      if (params.project === undefined) return search(ofOrganization, request)
      // Narrows the organization's pull requests to the project before the search.
      const project = findProject(visit(), params.project)
      const pullRequests = ofOrganization.filter(({ repository }) => repository.project === project)
      return project ? search(pullRequests, request) : noSuchProject
    },

    [`GET ${repositoryRoute}`]: inRepository((repository, { query }) => ({
      json: visit().answers.repository(repository, query.includeParent === 'true'),
    })),

    [`GET ${repositoryRoute}/refs`]: inRepository((repository, { query }) => {
      // Branches are known only through the pull requests that come from them. The filter is a
      // prefix below `refs/`: `heads/fix` finds `refs/heads/fix` and `refs/heads/fix-2`.
      const refs = pullRequestsOf(repository)
        .map(({ branch, headSha }) => ({ name: `refs/heads/${branch}`, objectId: headSha }))
        .filter(({ name }) => name.startsWith(`refs/${query.filter ?? ''}`))
      const { rows, next } = pageOf(refs, Number(query.continuationToken ?? 0), Number(query.$top))
      return list(rows, next ? { 'x-ms-continuationtoken': String(next) } : undefined)
    }),

    [`GET ${repositoryRoute}/commits/:sha`]: inRepository(({ commits }, { params: { sha } }) =>
      commits[sha] ? { json: { commitId: sha, author: commits[sha] } } : refusal(404, 'TF401175: No such commit.'),
    ),

    [`GET ${repositoryRoute}/commits/:sha/mergebases`]: inRepository(({ commits }, { params: { sha } }) =>
      list(commits[sha] ? [{ commitId: sha }] : []),
    ),

    [`GET ${repositoryRoute}/items`]: inRepository(({ files }, { query: { path = '' } }) =>
      path in files
        ? { headers: { 'content-type': 'application/octet-stream' }, body: files[path] }
        : refusal(404, 'TF401174: The item could not be found.'),
    ),

    [`GET ${repositoryRoute}/pullrequests`]: inRepository((repository, request) =>
      search(pullRequestsOf(repository), request),
    ),

    [`POST ${repositoryRoute}/pullrequestquery`]: inRepository((repository, { json }) => {
      // One result for each query, in the same order, so a client can match them by position.
      const results = json.queries.map(({ items }: { items: string[] }) => {
        // Here `items` are commits, and a pull request is found by its head commit only.
        const holding = pullRequestsOf(repository).filter(({ headSha }) => items.includes(headSha))
        const shortened = holding.map((each) => ({ ...visit().answers.pullRequest(each), reviewers: undefined }))
        // Pull requests with the same head share an entry: two of them on commit `abc` give `{
        // abc: [first, second] }`. A commit without any has no entry.
        return Object.groupBy(shortened, (each) => each.lastMergeSourceCommit.commitId)
      })
      return { json: { queries: json.queries, results } }
    }),

    [`GET ${pullRequestRoute}`]: inPullRequest((pullRequest) => ({ json: visit().answers.pullRequest(pullRequest) })),

    [`PATCH ${pullRequestRoute}`]: inPullRequest((pullRequest, { json }) => {
      // A description that is missing or null keeps the present one, while an empty text replaces
      // it.
      pullRequest.description = json.description ?? pullRequest.description
      if (json.status === 'completed') {
        // To complete, the client has to name the head commit it has seen. If the branch has moved
        // on since, it gets a 409 and the pull request stays open.
        if (json.lastMergeSourceCommit?.commitId !== pullRequest.headSha) {
          return refusal(409, 'TF401192: The source branch has been modified since the last merge attempt.')
        }
        // In another status, or without a successful merge status, nothing is completed and the
        // answer shows the pull request unchanged. A client has to read the status in the answer
        // to know what happened.
        if (pullRequest.status === 'active' && pullRequest.mergeStatus === 'succeeded') {
          const { mergeStrategy } = json.completionOptions ?? {}
          Object.assign(pullRequest, { status: 'completed', closedAt: visit().state.tick(), mergeStrategy })
        }
      }
      return { json: visit().answers.pullRequest(pullRequest) }
    }),

    [`POST ${pullRequestRoute}/labels`]: inPullRequest(({ labels }, { json: { name } }) => {
      // Adds to the array of the pull request itself, so the label is there for the next request.
      labels.push(name)
      return { json: { id: guidOf(name), name } }
    }),

    [`DELETE ${pullRequestRoute}/labels/:name`]: inPullRequest((pullRequest, { params }) => {
      // The name must match exactly, and removing a label that is not there also gives 204.
      pullRequest.labels = pullRequest.labels.filter((name) => name !== params.name)
      return { status: 204 }
    }),

    [`PUT ${pullRequestRoute}/reviewers/:reviewer`]: inPullRequest(({ reviewers }, { params, json }) => {
      // Whom one may add: the person who asks, and the groups. Each is wrapped as a reviewer
      // without a vote.
      const people = [visit().person, ...visit().state.groups].map((person) => ({ person }))
      // Present reviewers come first, so a second request for the same id finds the existing entry
      // and updates it, where a new one would be a duplicate.
      const reviewer = [...reviewers, ...people].find(isReviewer(params.reviewer))
      if (!reviewer) return refusal(400, 'The identity is unknown.')
      if (!reviewers.includes(reviewer)) reviewers.push(reviewer)
      // The id is kept out of the entry, since it is derived from the person. The rest, such as
      // `vote` or `isRequired`, overwrites what the entry held.
      const { id, ...changes } = json
      Object.assign(reviewer, changes)
      return { json: { id } }
    }),

    [`DELETE ${pullRequestRoute}/reviewers/:reviewer`]: inPullRequest((pullRequest, { params }) => {
      // Removes whoever has this id. An id that fits nobody leaves the list as it was.
      pullRequest.reviewers = pullRequest.reviewers.filter((each) => !isReviewer(params.reviewer)(each))
      return { status: 204 }
    }),

    [`GET ${pullRequestRoute}/threads`]: inPullRequest(({ threads, createdAt }) =>
      list(
        threads.map(({ file, comments }, index) => ({
          id: index + 1,
          threadContext: file ? { filePath: file } : null,
          comments: comments.map(({ author, content, isSystem }, position) => ({
            id: position + 1,
            author: visit().answers.identity(visit().organization, author),
            content,
            commentType: isSystem ? 'system' : 'text',
            publishedDate: createdAt,
          })),
        })),
      ),
    ),

    [`POST ${pullRequestRoute}/threads`]: inPullRequest(({ threads }, { json }) => ({
      json: { id: threads.push({ comments: [{ author: visit().person, content: json.comments[0].content }] }) },
    })),

    [`PATCH ${pullRequestRoute}/threads/:thread/comments/:comment`]: inPullRequest(({ threads }, { params, json }) => {
      // Ids of threads and comments are their places counted from 1, so thread 2 and comment 1
      // mean `threads[1].comments[0]`. The subtraction turns the text from the path into a number.
      // This holds as long as threads and comments are only added at the end.
      const comment = threads[params.thread - 1]?.comments[params.comment - 1]
      if (!comment) return refusal(404, 'The comment does not exist.')
      comment.content = json.content
      return { json: { id: Number(params.comment) } }
    }),

    'POST /_apis/security/permissionevaluationbatch': ({ json }) => {
      const evaluations = json.evaluations.map(({ token, permissions }: { token: string; permissions: string }) => {
        // The token has to name both the project's id and the repository's id; names do not match.
        const repository = visit().state.repositories.find(
          (each) => token === `repoV2/${projectIdOf(each.project)}/${repositoryIdOf(each)}`,
        )
        const bit = Number(permissions)
        // True only for a known repository that does not deny the bit. For an unknown one the
        // lookup gives undefined, which is not `false`, so the permission is refused. With 4 among
        // the denied bits, `"4"` gives false and `"8"` gives true.
        return { token, permissions: bit, value: repository?.deniedPermissionBits.includes(bit) === false }
      })
      return { json: { evaluations } }
    },
  }
}
