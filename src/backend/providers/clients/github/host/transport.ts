/**
 * Sends all requests to GitHub. It knows addresses, headers and retries, and leaves out of queries what the
 * installation or the token refuses.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { getLogScope, Logger, startLogScope } from '#backend/foundation/logging/log-scope.ts'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { isRecord, textOf } from '#common/json/read.ts'
import { isTransientProviderFailure, statusOfFailure } from '#backend/providers/clients/core/classify-failure.ts'
import { ProviderFetchError, ProviderTimeoutError } from '#backend/providers/clients/core/errors.ts'
import { readRateLimitReset } from '#backend/providers/clients/core/map-provider-error.ts'
import type { ProviderRequest, ProviderRequestFunction } from '#backend/providers/clients/core/request.ts'
import type { ProviderResponse } from '#backend/providers/clients/core/response.ts'
import { operationHead } from '#backend/providers/clients/frame/client-frame.ts'
import { gitHubApiUrl, isGitHubCloud, versionedRestHeaders } from '../model/github-service.ts'
import type { GitHubAnswer } from '../model/graphql-errors.ts'
import type { GitHubAbilities } from '../model/selections.ts'
import { abilitiesOf, refusalsIn, type GitHubInstallations, type TokenFacts } from './installations.ts'
import type { GitHubQuery } from './read.ts'
import { writeRequest, type AnswerOf, type GitHubRoute, type ParametersOf } from './routes.ts'

export interface GitHubTarget {
  /** The API root of an Enterprise Server; absent for GitHub's own service. */
  baseUrl?: string
  token?: string
  /** The token's scopes, as far as they are known before it was used. */
  scopes?: readonly string[]
  /** Headers for every request, with the authorization. */
  headers: Record<string, string>
  signal?: AbortSignal
}

export interface SendOptions extends Pick<ProviderRequest, 'redirect'> {
  headers?: Record<string, string>
}

/** One installation, reached with one token. */
export interface GitHubHost {
  readonly isCloud: boolean
  rest<Route extends GitHubRoute>(
    this: void,
    route: Route,
    parameters: ParametersOf<Route>,
    options?: SendOptions,
  ): Promise<ProviderResponse<AnswerOf<Route>>>
  /**
   * Sends a query. Errors in the answer don't make it fail. When fields were refused, the query is written anew without
   * them and sent once more.
   */
  graphql<Data>(
    this: void,
    write: (abilities: GitHubAbilities) => GitHubQuery,
    options?: SendOptions,
  ): Promise<GitHubAnswer<Data>>
  /** The server's version; undefined for GitHub's own service, and for a server that doesn't tell it. */
  getEnterpriseVersion(this: void): Promise<string | undefined>
}

/** Connects to GitHub. `request` is the client's own function, which decides about certificates. */
export function reachGitHub(
  installations: GitHubInstallations,
  request: ProviderRequestFunction,
  { token = '', scopes, headers, signal, ...target }: GitHubTarget,
): GitHubHost {
  const baseUrl = (target.baseUrl ?? gitHubApiUrl).replace(/\/+$/, '')
  const isCloud = isGitHubCloud(baseUrl)
  const facts = installations.factsOf(baseUrl, token, scopes)

  async function send<Body>(
    { url, method = 'POST', body }: ProviderRequest,
    options: SendOptions = {},
    { mayRetry, name = '' }: { mayRetry: boolean; name?: string },
  ) {
    const content = body === undefined ? undefined : { 'Content-Type': 'application/json' }
    const sent = { url, method, body, signal, ...options, headers: { ...headers, ...content, ...options.headers } }
    const run = async () => {
      using scope = startLogScope(`[GITHUB] ${method} ${url}`, { level: 'trace', onlyExit: true })
      if (name) scope?.addExitInfo(name)
      return await request<Body>(sent)
    }
    const answer = await requestWithRetries(run, mayRetry, signal)
    facts.scopes = answer.headers['x-oauth-scopes']?.match(/[^\s,]+/g) ?? undefined
    return answer
  }

  async function post<Data>({ document, variables }: GitHubQuery, options?: SendOptions): Promise<GitHubAnswer<Data>> {
    const url = `${baseUrl.replace(/\/v3$/, '')}/graphql`
    const body = JSON.stringify({ query: document, variables })
    // A mutation whose answer was lost may have been applied.
    const call = { mayRetry: document.startsWith('query'), name: operationHead(document) }
    const answer = await send<GitHubAnswer<Data>>({ url, body }, options, call)
    if (!isRecord(answer.body)) throw new SyntaxError('GitHub answered without JSON')
    const { data, errors } = answer.body as GitHubAnswer<Data>
    return { data, errors, headers: answer.headers }
  }

  const host: GitHubHost = {
    isCloud,
    async rest<Route extends GitHubRoute>(route: Route, parameters: ParametersOf<Route>, options?: SendOptions) {
      const { method, path, body } = writeRequest(route, parameters)
      if (facts.restLimit && Date.now() < facts.restLimit.endsAt) throw facts.restLimit.refusal
      const sent = { url: `${baseUrl}${path}`, method, body }
      const versioned = /\/(stacks|merge-async)\b/.test(route) ? { headers: versionedRestHeaders } : undefined
      return send<AnswerOf<Route>>(sent, { ...versioned, ...options }, { mayRetry: method === 'GET' }).catch(
        (error: unknown) => {
          if (error instanceof ProviderFetchError) facts.restLimit = restLimitOf(error)
          throw error
        },
      )
    },
    async graphql<Data>(write: (abilities: GitHubAbilities) => GitHubQuery, options?: SendOptions) {
      const first = write(abilitiesOf(baseUrl, facts))
      const answer = await post<Data>(first, options)
      const refused = refusalsIn(answer.errors)
      if (refused.length === 0) return answer
      const reduced = write(abilitiesOf(baseUrl, { ...facts, refused: new Set([...facts.refused, ...refused]) }))
      if (reduced.document === first.document) return answer
      const second = await post<Data>(reduced, options)
      const stillRefused = refusalsIn(second.errors)
      for (const name of refused) if (!stillRefused.includes(name)) facts.refused.add(name)
      return second
    },
    async getEnterpriseVersion() {
      if (isCloud) return undefined
      const known = installations.versions.get(baseUrl)
      if (known) return known
      const { body } = await host.rest('GET /meta', {})
      // Only an Enterprise Server has it, and the published schema is that of GitHub's own service.
      const version = textOf((body as { installed_version?: string }).installed_version)
      if (version) installations.versions.set(baseUrl, version)
      return version
    },
  }
  return host
}

function restLimitOf(refusal: ProviderFetchError): TokenFacts['restLimit'] {
  const { headers, status } = refusal.response
  const isSpent = headers['x-ratelimit-resource'] === 'core' && headers['x-ratelimit-remaining'] === '0'
  if (!isSpent || (status !== 403 && status !== 429)) return undefined
  const endsAt = (readRateLimitReset(refusal) ?? 0) * 1000
  return endsAt <= Date.now() + longestLimitMs ? { refusal, endsAt } : undefined
}

/** The longest time for which a rate limit is believed. GitHub's limits last an hour. */
const longestLimitMs = 3_600_000
const retryDelaysMs = [200, 600]

/**
 * Whether to send a failed request again. A plain 500 and a time-out would come back the same a moment later, and the
 * time-out has taken long enough already.
 */
function isWorthRetrying(error: unknown): boolean {
  const status = statusOfFailure(error)
  if (status !== undefined) return status >= 502 && status <= 504 && !String(error).includes('timeout')
  return isTransientProviderFailure(error) && !(error instanceof ProviderTimeoutError)
}

async function requestWithRetries<T>(run: () => Promise<T>, retryAllowed: boolean, signal?: AbortSignal): Promise<T> {
  for (let attempt = 0; ; attempt++) {
    throwIfCancelled(signal)
    try {
      return await run()
    } catch (error) {
      const delayMs = retryDelaysMs[attempt]
      if (!retryAllowed || delayMs === undefined || signal?.aborted || !isWorthRetrying(error)) throw error
      const retry = `retrying ${attempt + 1}/${retryDelaysMs.length} in ${delayMs}ms`
      warn(`Transient request failure (status ${statusOfFailure(error) ?? 500}); ${retry}`)
      await delay(delayMs, undefined, { signal }).catch(() => throwIfCancelled(signal))
    }
  }
}

export const warn = (message: string): void => Logger.log('warn', getLogScope(), message)
