import type { HostAnswer, HostHandler, HostRequest, StandIn } from '../stand-in.ts'
import { executeGitHubQuery } from './github-graphql.ts'
import { createRestApi, notFound } from './github-rest.ts'
import { GitHubState, type GitHubViewer } from './github-state.ts'

/**
 * GitHub, or with an address an Enterprise Server. Every GraphQL document is executed on GitHub's real schema.
 *
 *     const github = new GitHubStandIn()
 *     const token = github.addToken('ghp_ada', 'ada')
 *     const pullRequest = github.addPullRequest('acme/app', { title: 'Fix it', reviewRequests: ['grace'] })
 *     github.addCheck(pullRequest, { conclusion: 'FAILURE', log: 'boom' })
 *     await using hosts = await startHosts([github])
 *     hosts.intercept('mutation WritePullRequest', 'cut-after')
 */
export class GitHubStandIn extends GitHubState implements StandIn {
  readonly hostNames: readonly string[]
  /** The root of the REST API, as a client takes it for `baseUrl`. */
  readonly apiUrl: string
  /** What was wrong with a client's documents. With a sound client it stays empty. */
  readonly faults: string[] = []
  /** The requests that are left to every token. At 0 GitHub answers with its rate limit. */
  remainingRequests = 5000
  /** Whether other programs have used up the limit of the REST API. */
  isRestLimitSpent = false
  /** Seconds since the epoch. */
  rateLimitReset = Math.floor(Date.now() / 1000) + 3600

  readonly #graphqlUrl: string
  readonly #storageHost: string
  readonly #restApis = new Map<GitHubViewer, HostHandler>()

  constructor(origin = 'https://github.com') {
    super(origin)
    const isCloud = origin === 'https://github.com'
    const { hostname } = new URL(origin)
    this.apiUrl = isCloud ? 'https://api.github.com' : `${origin}/api/v3`
    this.#graphqlUrl = isCloud ? `${this.apiUrl}/graphql` : `${origin}/api/graphql`
    this.#storageHost = `logs.${hostname}`
    this.hostNames = [...new Set([hostname, new URL(this.apiUrl).hostname, this.#storageHost])]
    if (isCloud) return
    this.installedVersion = '3.15.2'
    this.lackedFields.add('PullRequest.stack').add('PullRequest.stackEntry')
  }

  readonly handle: HostHandler = async (request) => {
    if (request.url.hostname === this.#storageHost) return this.#serveLog(request)
    const viewer = this.tokens.get(request.headers.authorization?.replace(/^(Bearer|token) /, '') ?? '')
    if (!viewer) return { status: 401, json: { message: 'Bad credentials' } }

    const isGraphql = request.method === 'POST' && request.url.href === this.#graphqlUrl
    const remaining = this.isRestLimitSpent && !isGraphql ? 0 : this.remainingRequests
    const answer = remaining > 0 ? await this.#serve(request, viewer, isGraphql) : rateLimited(isGraphql)
    const headers = {
      ...(viewer.scopes && { 'x-oauth-scopes': viewer.scopes.join(', ') }),
      'x-ratelimit-limit': '5000',
      'x-ratelimit-remaining': String(Math.min(remaining, this.remainingRequests)),
      'x-ratelimit-used': String(5000 - remaining),
      'x-ratelimit-reset': String(this.rateLimitReset),
      'x-ratelimit-resource': isGraphql ? 'graphql' : 'core',
    }
    return { ...answer, headers: { ...headers, ...answer.headers } }
  }

  #serve(request: HostRequest, viewer: GitHubViewer, isGraphql: boolean) {
    this.remainingRequests--
    if (isGraphql) {
      const { answer, faults } = executeGitHubQuery(this, viewer, request.json)
      this.faults.push(...faults)
      return { json: answer }
    }
    const prefix = new URL(this.apiUrl).pathname.replace(/\/$/, '')
    const logAddress = (jobId: number) => `https://${this.#storageHost}/${jobId}?signature=s`
    return this.#restApis.getOrInsertComputed(viewer, () => createRestApi(this, viewer, { prefix, logAddress }))(
      request,
    )
  }

  #serveLog({ url, headers }: HostRequest): HostAnswer {
    if (headers.authorization) this.faults.push('The storage of job logs was sent a token')
    const checks = this.items().flatMap((item) => (item.kind === 'PullRequest' ? item.checks : []))
    const log = checks.find(({ databaseId }) => url.pathname === `/${databaseId}`)?.log
    if (log === undefined || log === null) return notFound
    const bytes = typeof log === 'string' ? Buffer.from(log) : log
    const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(headers.range ?? '') ?? []
    if (from === undefined || this.storageIgnoresRange) return { body: bytes }
    if (Number(from) >= bytes.length) return { status: 416 }
    const end = to ? Number(to) : bytes.length - 1
    const range = { 'content-range': `bytes ${from}-${end}/${bytes.length}` }
    return { status: 206, headers: range, body: bytes.subarray(Number(from), end + 1) }
  }
}

function rateLimited(isGraphql: boolean): HostAnswer {
  const message = 'API rate limit exceeded for user'
  return isGraphql ? { json: { errors: [{ type: 'RATE_LIMITED', message }] } } : { status: 403, json: { message } }
}
