import { createPublishedCheck } from '../published.ts'
import type { HostHandler, StandIn } from '../stand-in.ts'
import { createRoot } from './gitlab-graph.ts'
import { createRestApi } from './gitlab-rest.ts'
import { GitLabState } from './gitlab-state.ts'
import { readPublishedRequests } from './published-requests.ts'
import { selectFields } from './select-fields.ts'

/** The library lacks the last: the documentation has it for lists of merge requests too. */
const refuseUnpublished = createPublishedCheck(readPublishedRequests, ['page', 'per_page', 'non_archived'])

/**
 * GitLab, or with an address a self-managed installation, which may lie under a context path. No schema of its GraphQL
 * API is at hand: there this proves our logic, and not that GitLab has the fields.
 *
 *     const gitlab = new GitLabStandIn('https://git.example.com/lab')
 *     const token = gitlab.addToken('glpat-ada', 'ada')
 *     gitlab.addMergeRequest('acme/web/app', { reviews: { grace: 'APPROVED' }, jobs: [{ name: 'test', status: 'FAILED' }] })
 *     await using hosts = await startHosts([gitlab])
 */
export class GitLabStandIn extends GitLabState implements StandIn {
  readonly hostNames: readonly string[]
  readonly #apiPath: string
  readonly #restApis = new Map<string, HostHandler>()

  constructor(url = 'https://gitlab.com') {
    super(url)
    const api = new URL(`${url}/api`)
    this.hostNames = [api.hostname]
    this.#apiPath = api.pathname
  }

  readonly handle: HostHandler = (request) => {
    if (!request.url.pathname.startsWith(`${this.#apiPath}/`))
      return { status: 404, json: { message: '404 Not Found' } }
    const viewer = this.tokens.get(request.headers.authorization?.replace(/^Bearer /, '') ?? '')
    if (!viewer) return { status: 401, json: { message: '401 Unauthorized' } }
    if (request.url.pathname === `${this.#apiPath}/graphql`) {
      const { query, variables = {} } = request.json
      return { json: selectFields(createRoot(this, viewer), query, variables, this.lackedFields) }
    }
    const prefix = `${this.#apiPath}/v4`
    const answer = this.#restApis.getOrInsertComputed(viewer, () => createRestApi(this, viewer, prefix))
    return refuseUnpublished(request, request.url.pathname.replace(prefix, '')) ?? answer(request)
  }
}
