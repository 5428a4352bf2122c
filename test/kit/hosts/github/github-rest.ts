/*
 * Answers the REST routes of one viewer from the shared in-memory records. `routes` picks a
 * handler by method and path; those under a repository are wrapped by `inRepository` or
 * `ofPullRequest`, which find the record and check access first. Small builder functions then turn
 * records into GitHub's JSON. A merge can span several requests: the first registers it in
 * `runningMerges`, and later polls count it down until it is carried out.
 */
import type { components } from '@octokit/openapi-types'
import { routes, type HostAnswer, type HostHandler, type RouteHandler } from '../stand-in.ts'
import { mergeObstacle } from './github-mutations.ts'
import type { GitHubCommit, GitHubPullRequest, GitHubRepository, GitHubStack } from './github-records.ts'
import {
  canPush,
  canSee,
  fileAt,
  historyOf,
  pathOf,
  permissionOf,
  resolveRevision,
  type GitHubState,
  type GitHubViewer,
} from './github-state.ts'

type Schemas = components['schemas']

/** The stand-in answers the members that matter, each as GitHub describes it. */
type Part<Value> = Value extends (infer Row)[]
  ? Part<Row>[]
  : Value extends object
    ? { [Key in keyof Value]?: Part<Value[Key]> }
    : Value

/**
 * Serves alike for a missing record and for a repository the viewer can't see, so the answer
 * doesn't tell the two apart.
 */
export const notFound: HostAnswer = { status: 404, json: { message: 'Not Found' } }

/**
 * Pages count from 1, so page 2 of 30 takes the rows with index 30 to 59. A page past the end is
 * empty.
 */
function paged<Row>(rows: readonly Row[], { page = '1', per_page = '30' }: Record<string, string | undefined>): Row[] {
  return rows.slice((Number(page) - 1) * Number(per_page), Number(page) * Number(per_page))
}

/** The REST API as one viewer meets it. `logAddress` names a job's log in the storage. */
export function createRestApi(
  state: GitHubState,
  viewer: GitHubViewer,
  { prefix, logAddress }: { prefix: string; logAddress: (jobId: number) => string },
): HostHandler {
  const visible = () => [...state.repositories.values()].filter((repo) => canSee(repo, viewer))
  // Keyed by the pull request's id, which also serves as the `uuid` that clients poll with.
  // `polls` is the number of polls left until the merge is done.
  const runningMerges = new Map<string, { found: GitHubPullRequest; polls: number }>()

  const inRepository =
    (handler: (repo: GitHubRepository, request: Parameters<RouteHandler>[0]) => HostAnswer | undefined): RouteHandler =>
    (request) => {
      const repo = state.findRepository(`${request.params.owner}/${request.params.repo}`)
      // Tested first, so that a forbidden repository gets its own 403 and never reaches the
      // handler.
      if (repo && permissionOf(repo, viewer) === 'forbidden') {
        return { status: 403, json: { message: 'Resource protected by organization SAML enforcement.' } }
      }
      // Every falsy result ends as 404: no repository, one the viewer can't see, or a handler that
      // returned undefined.
      return (repo && canSee(repo, viewer) && handler(repo, request)) || notFound
    }

  const ofPullRequest = (
    handler: (found: GitHubPullRequest, request: Parameters<RouteHandler>[0]) => HostAnswer | undefined,
  ) =>
    inRepository((repo, request) => {
      const found = repo.pullRequests.find(({ number }) => number === Number(request.params.number))
      return found && handler(found, request)
    })

  const findJob = (repo: GitHubRepository, id: string) =>
    repo.pullRequests.flatMap(({ checks }) => checks).find(({ databaseId }) => databaseId === Number(id))

  // The rights are worked out for the viewer. `pull` can be true throughout because the callers
  // pass only repositories that `canSee` let through.
  const repository = (repo: GitHubRepository) =>
    ({
      id: repo.databaseId,
      node_id: repo.id,
      name: repo.name,
      full_name: pathOf(repo),
      owner: { login: repo.owner },
      html_url: `${state.origin}/${pathOf(repo)}`,
      clone_url: `${state.origin}/${pathOf(repo)}.git`,
      ssh_url: `git@${new URL(state.origin).hostname}:${pathOf(repo)}.git`,
      default_branch: repo.defaultBranch ?? undefined,
      fork: repo.parent !== null,
      archived: repo.isArchived,
      permissions: { admin: permissionOf(repo, viewer) === 'ADMIN', push: canPush(repo, viewer), pull: true },
    }) satisfies Part<Schemas['repository']>

  const commit = ({ oid, parents, message, author, date, files }: GitHubCommit) =>
    ({
      sha: oid,
      parents: parents.map((sha) => ({ sha })),
      commit: { message, author: { ...author, date }, committer: { ...author, date } },
      author: null,
      committer: null,
      stats: { additions: 1, deletions: 0 },
      files: Object.keys(files).map((filename) => ({ filename })),
    }) satisfies Part<Schemas['commit']>

  const pullRequest = ({ number, body }: GitHubPullRequest) => ({
    ...({ number, body } satisfies Part<Schemas['pull-request']>),
    body_html: `<p>${body}</p>`,
  })

  // Layers keep the order of the stored numbers. A number without a pull request in this
  // repository drops out, so `[4, 9]` with only 4 present gives one layer.
  const stack = (repo: GitHubRepository, { id, number, baseRef, pullRequests }: GitHubStack) =>
    ({
      id,
      number,
      node_id: `PRS_${id}`,
      open: true,
      base: { ref: baseRef },
      pull_requests: pullRequests.flatMap((layer) =>
        repo.pullRequests
          .filter((found) => found.number === layer)
          .map(({ isDraft, mergedAt, headRef, headSha }) => ({
            number: layer,
            draft: isDraft,
            merged_at: mergedAt,
            head: { ref: headRef, sha: headSha },
          })),
      ),
    }) satisfies Part<Schemas['pull-request-stack-minimal']>

  const mergeAnswer = (json: Schemas['pull-request-merge-async-result'], status = 200): HostAnswer => ({ status, json })

  function merge(found: GitHubPullRequest): HostAnswer {
    state.update(found, { state: 'MERGED' })
    return mergeAnswer({ status: 'merged', details: { message: 'Merged', sha: found.headSha } })
  }

  // The status depends on the caller: 202 when the merge has just begun, 200 on a poll and 409
  // when one is running already.
  function pending(found: GitHubPullRequest, status: number): HostAnswer {
    const how = { merge_method: 'default', merge_action: 'default' } as const
    const details = { message: 'Merging', uuid: found.id, expected_head_sha: found.headSha, ...how }
    return mergeAnswer({ status: 'pending', details }, status)
  }

  const findStack = (repo: GitHubRepository, number: string) =>
    repo.stacks.find((found) => found.number === Number(number))

  return routes(
    {
      'GET /meta': () => ({ json: { installed_version: state.installedVersion } }),
      'GET /user': () => {
        const { databaseId, login, name, id } = state.addUser(viewer.login)
        return { json: { id: databaseId, node_id: id, login, name } satisfies Part<Schemas['public-user']> }
      },
      'GET /users/:login/ssh_signing_keys': ({ params }) => {
        // Users are looked up by lower-case login. A known user without keys gets an empty list,
        // an unknown one 404.
        const keys = state.users.get(params.login.toLowerCase())?.signingKeys
        return keys ? { json: keys.map((key) => ({ key })) satisfies Part<Schemas['ssh-signing-key'][]> } : notFound
      },
      'GET /enterprise/avatars/*': () => ({ headers: { 'content-type': 'image/png' }, body: 'picture' }),
      'GET /user/repos': ({ query }) => ({ json: paged(visible(), query).map(repository) }),
      'GET /orgs/:org/repos': ({ params, query }) =>
        state.users.has(params.org.toLowerCase())
          ? {
              json: paged(
                visible().filter(({ owner }) => owner === params.org),
                query,
              ).map(repository),
            }
          : notFound,
      'GET /search/commits': ({ query }) => {
        // The whole query is taken as one case-sensitive piece of the message, and without `q`
        // every visible commit matches. `total_count` below counts all matches, not just the page.
        const found = visible().flatMap(({ commits }) =>
          commits.filter(({ message }) => message.includes(query.q ?? '')),
        )
        return {
          json: { total_count: found.length, incomplete_results: false, items: paged(found, query).map(commit) },
        }
      },

      'GET /repos/:owner/:repo': inRepository((repo) => ({ json: repository(repo) })),
      'GET /repos/:owner/:repo/commits/:ref': inRepository((repo, { params }) => {
        // The first entry of the history is taken as the commit itself. An empty history leaves
        // `found` undefined, which ends as 404.
        const [found] = historyOf(repo, resolveRevision(repo, params.ref) ?? '')
        return found && { json: commit(found) }
      }),
      'GET /repos/:owner/:repo/compare/:basehead': inRepository((repo, { params }) => {
        const [base, head] = (params.basehead as string)
          .split('...')
          .map((side) => historyOf(repo, resolveRevision(repo, side) ?? ''))
        if (!base?.length || !head?.length) return undefined
        // Keeps the commits that only the head has and turns them round: base `B, A` and head `D,
        // C, B, A` give `C, D`. `filter` makes a new array, so `reverse` leaves the history alone.
        return {
          json: {
            commits: head
              .filter((found) => !base.includes(found))
              .reverse()
              .map(commit),
          },
        }
      }),
      'GET /repos/:owner/:repo/contents/:path': inRepository((repo, { params, query }) => {
        const oid = resolveRevision(repo, query.ref ?? 'HEAD') ?? ''
        const body = fileAt(repo, oid, params.path)
        // Compared with undefined so that an empty file still counts as found.
        if (body !== undefined) return { headers: { 'content-type': 'application/vnd.github.raw+json' }, body }
        // A path that is no file may be a folder, which is answered with an empty list. The slash
        // keeps `src` from matching `src-old/a.ts`.
        const paths = historyOf(repo, oid).flatMap(({ files }) => Object.keys(files))
        return paths.some((path) => path.startsWith(`${params.path}/`)) ? { json: [] } : undefined
      }),

      'GET /repos/:owner/:repo/pulls': inRepository((repo, { query }) => {
        // `head` has the form `owner:branch`, and a request without it matches nothing. The sort
        // puts the latest update first and works on the filtered copy, not on the stored list.
        const found = repo.pullRequests
          .filter(({ headRepository, headRef }) => query.head === `${headRepository?.split('/')[0]}:${headRef}`)
          .sort((a, b) => Date.parse(b.updatedAt) - Date.parse(a.updatedAt))
        return { json: paged(found, query).map(pullRequest) }
      }),
      'GET /repos/:owner/:repo/issues/:number/comments': inRepository((repo, { params, query, url }) => {
        const found = state.items().find((item) => item.repository === repo && String(item.number) === params.number)
        if (!found) return undefined
        // 45 comments at 30 a page give 2 as the last page. Page 1 then links to page 2 as both
        // next and last, and page 2 has no link header.
        const [page, last] = [Number(query.page ?? 1), Math.ceil(found.comments.length / Number(query.per_page ?? 30))]
        const linkTo = (number: number, name: string) => `<${url.origin}${url.pathname}?page=${number}>; rel="${name}"`
        const json = paged(found.comments, query).map(({ databaseId: id, author, body, createdAt }) => ({
          id,
          body,
          user: author === null ? null : { login: author },
          created_at: createdAt,
          html_url: `${state.origin}/${pathOf(repo)}/issues/${found.number}#issuecomment-${id}`,
        })) satisfies Part<Schemas['issue-comment']>[]
        return {
          json,
          headers: page < last ? { link: `${linkTo(page + 1, 'next')}, ${linkTo(last, 'last')}` } : undefined,
        }
      }),
      'GET /repos/:owner/:repo/pulls/:number': ofPullRequest((found) => ({ json: pullRequest(found) })),
      'PATCH /repos/:owner/:repo/pulls/:number': ofPullRequest((found, { json }) => ({
        json: pullRequest(state.update(found, { body: json.body })),
      })),
      'PUT /repos/:owner/:repo/pulls/:number/merge-async': ofPullRequest((found, { json }) => {
        // Asked before the obstacles, so a second start during a running merge gets 409 whatever
        // has changed since.
        if (runningMerges.has(found.id)) return pending(found, 409)
        const message = mergeObstacle(found, json.sha)
        if (message) return mergeAnswer({ status: 'failed', details: { message } })
        // With no polls to wait for, the merge is done within this request and is never registered
        // as running.
        if (state.pendingMergePolls === 0) return merge(found)
        runningMerges.set(found.id, { found, polls: state.pendingMergePolls })
        return pending(found, 202)
      }),
      'GET /repos/:owner/:repo/pulls/:number/merge-async/:uuid': ofPullRequest((found, { params }) => {
        const running = runningMerges.get(params.uuid)
        if (!running) return undefined
        // Counted down before the test: with 2 polls the first leaves 1 and stays pending, and the
        // second reaches 0 and merges.
        if (--running.polls > 0) return pending(found, 200)
        // Forgotten once done, so a further poll gets 404 and a new start is judged by
        // `mergeObstacle`, which refuses a merged pull request.
        runningMerges.delete(params.uuid)
        return merge(found)
      }),

      'GET /repos/:owner/:repo/stacks': inRepository((repo, { query }) => {
        const found = repo.stacks.filter(
          ({ pullRequests }) => !query.pull_request || pullRequests.includes(Number(query.pull_request)),
        )
        return { json: paged(found, query).map((each) => stack(repo, each)) }
      }),
      'POST /repos/:owner/:repo/stacks': inRepository((repo, { json }) => ({
        status: 201,
        json: stack(repo, state.addStack(pathOf(repo), json.pull_requests)),
      })),
      'POST /repos/:owner/:repo/stacks/:number/add': inRepository((repo, { params, json }) => {
        const found = findStack(repo, params.number)
        // Appends to the stored list, so new layers go on the end. An unknown stack skips the push
        // and ends as 404.
        found?.pullRequests.push(...json.pull_requests)
        return found && { json: stack(repo, found) }
      }),
      'POST /repos/:owner/:repo/stacks/:number/unstack': inRepository((repo, { params }) => {
        const found = findStack(repo, params.number)
        // An unknown stack is undefined here, equals no entry and removes nothing. The pull
        // requests of a removed stack are left alone.
        repo.stacks = repo.stacks.filter((other) => other !== found)
        return found && { status: 204 }
      }),

      'GET /repos/:owner/:repo/actions/jobs/:id': inRepository((repo, { params }) => {
        const job = findJob(repo, params.id)
        return job && { json: { status: job.conclusion ? 'completed' : 'in_progress' } satisfies Part<Schemas['job']> }
      }),
      'GET /repos/:owner/:repo/actions/jobs/:id/logs': inRepository((repo, { params }) => {
        const job = findJob(repo, params.id)
        // The log isn't sent but redirected to the storage. Only null counts as no log, so an
        // empty one still gets its redirect.
        return job && job.log !== null ? { status: 302, headers: { location: logAddress(job.databaseId) } } : undefined
      }),
    },
    prefix,
  )
}
