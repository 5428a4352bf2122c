import { STATUS_CODES } from 'node:http'
import { setTimeout as delay } from 'node:timers/promises'
import { graphql as graphqlRequester, GraphqlResponseError } from '@octokit/graphql'
import { request as restRequester } from '@octokit/request'
import { getLogScope, Logger, startLogScope } from '#backend/foundation/logging/log-scope.ts'
import { throwIfCancelled } from '#common/async/cancellation.ts'
import { isRecord, recordOf, textOf } from '#common/json/read.ts'
import type { ProviderReference } from '#common/providers/models/item-parts.ts'
import { captureReadProvenance, stampReadProvenance } from '#common/providers/models/read-provenance.ts'
import { encodePathSegment } from '#backend/providers/clients/core/addresses.ts'
import { sessionAuthorization } from '#backend/providers/clients/core/authorization.ts'
import { isTransientProviderFailure, statusOfFailure } from '#backend/providers/clients/core/classify-failure.ts'
import {
  ProviderFetchError,
  ProviderTimeoutError,
  type GraphQLErrorEntry,
} from '#backend/providers/clients/core/errors.ts'
import { judgeProviderResponse } from '#backend/providers/clients/core/request.ts'
import { readProviderErrorMessage } from '#backend/providers/clients/core/response.ts'
import { tokenFingerprint } from '#backend/providers/clients/core/token.ts'
import { createClientFrame, operationHead, type ClientCall } from '#backend/providers/clients/frame/client-frame.ts'
import type { ApiClientContext, CallingIntegration } from '#backend/providers/clients/frame/context.ts'
import { FeatureFallback } from '../model/feature-fallback.ts'
import { isGitHubCloud, nextGlobalIdHeader, versionedRestHeaders } from '../model/github-service.ts'
import { GitHubGraphQLError } from '../model/graphql-errors.ts'
import type { PullRequestFeatures } from '../model/selections.ts'

export interface GitHubCall extends ClientCall {
  integration: (CallingIntegration & ProviderReference) | undefined
  /** The API root of an Enterprise Server; absent for GitHub's own service. */
  baseUrl?: string
}

export type Variables = Record<string, unknown>

export interface AliasedAnswer<Data> {
  data?: Data | null
  errors?: readonly GraphQLErrorEntry[]
}

export interface RestAnswer<Data> {
  status: number
  headers: Record<string, string | number | undefined>
  data: Data
}

export interface RestOptions {
  deferFailure?: boolean
  redirect?: 'manual'
}

/** The ways to GitHub for one call: with its token, to its installation, until its signal aborts. */
export interface GitHubRequests {
  readonly call: GitHubCall
  readonly isCloud: boolean
  /** What the items of this call name as their provider. */
  readonly provider: ProviderReference
  /** `route` is a method, a blank and a path template. What the template doesn't take is the query or the body. */
  request<Data>(route: string, parameters?: Variables, options?: RestOptions): Promise<RestAnswer<Data>>
  /** `request` for the endpoints that want an API version named. */
  requestPreview<Data>(route: string, parameters?: Variables): Promise<RestAnswer<Data>>
  /** Any error in the answer fails the call. */
  graphql: <Data>(document: string, variables?: Variables) => Promise<Data | null | undefined>
  /** Errors beside data are left to the caller, who knows which alias each concerns. */
  aliasedGraphql<Data>(document: string, variables: Variables): Promise<AliasedAnswer<Data>>
  /** `aliasedGraphql`, without the pull-request fields that this installation or token can't answer. */
  pullRequestGraphql<Data>(
    build: (features: PullRequestFeatures) => string,
    variables: Variables,
  ): Promise<AliasedAnswer<Data>>
  /** Fails with the error as it came, so that a write can tell what the host did. */
  writeGraphql<Data>(document: string, variables: Variables, onUnauthorized: () => void): Promise<Data>
  /** For an address that is no API call. It adds no token. */
  fetch(url: string, headers: Record<string, string>): Promise<Response>
  /** Nothing for GitHub's own service, and for a server that doesn't tell. */
  getEnterpriseVersion(): Promise<string | undefined>
}

const retryDelaysMs = [200, 600]
const cloudProvider: ProviderReference = { id: 'github', name: 'GitHub', domain: 'github.com', icon: 'github' }

export function createRequesters(context: ApiClientContext): (call: GitHubCall) => GitHubRequests {
  const frame = createClientFrame(context, 'github')
  const features = new FeatureFallback()
  const enterpriseVersions = new Map<string, string>()
  const requestersByToken = new Map<string, { rest: typeof restRequester; graphql: typeof graphqlRequester }>()

  const getDefaults = ({ session }: GitHubCall) =>
    requestersByToken.getOrInsertComputed(tokenFingerprint(session.accessToken), () => {
      const defaults = {
        headers: { authorization: sessionAuthorization(session) },
        request: { fetch: context.http.fetch, hook: sendAndJudge, log: Logger, parseSuccessResponseBody: false },
      }
      return { rest: restRequester.defaults(defaults), graphql: graphqlRequester.defaults(defaults) }
    })

  return (call) => {
    const { signal } = call
    const baseUrl = call.baseUrl?.replace(/\/+$/, '')
    const target = baseUrl === undefined ? {} : { baseUrl }
    const isCloud = isGitHubCloud(baseUrl)

    async function rest<Data>(route: string, parameters: Variables, { redirect, deferFailure }: RestOptions = {}) {
      // The template encodes a name, which leaves `..` as it is.
      for (const [, name = ''] of route.matchAll(/\{(\w+)\}/g)) encodePathSegment(parameters[name] as string)
      const send = () => getDefaults(call).rest(route, { ...parameters, ...target, request: { signal, redirect } })
      try {
        const mayRetry = /^(GET|HEAD) /i.test(route)
        return (await requestWithRetries(
          () => frame.withCertificateChoice(call, send),
          mayRetry,
          signal,
        )) as RestAnswer<Data>
      } catch (error) {
        return frame.handleRequestError({ ...call, deferFailure: deferFailure ?? call.deferFailure }, error)
      }
    }

    async function sendGraphql<Data>(
      document: string,
      variables: Variables,
      options: Variables = { request: { signal } },
    ) {
      const send = () => getDefaults(call).graphql<Data>(document, { ...variables, ...target, ...options })
      try {
        // A mutation whose answer was lost may have been applied.
        const mayRetry = /^\s*query\b/.test(document)
        return await requestWithRetries(() => frame.withCertificateChoice(call, send), mayRetry, signal)
      } catch (error) {
        if (!(error instanceof GraphqlResponseError)) throw error
        throw new GitHubGraphQLError(error.errors ?? [], error.data, error.headers)
      }
    }

    const fail = (error: unknown) => frame.handleRequestError(call, error)

    const sendAliased = <Data>(document: string, variables: Variables): Promise<AliasedAnswer<Data>> =>
      sendGraphql<Data>(document, variables).then(
        (data) => ({ data }),
        (error: unknown) => (error instanceof GitHubGraphQLError ? (error as AliasedAnswer<Data>) : fail(error)),
      )

    /** Errors without any data concern the whole request: a rate limit, or a scope that the token lacks. */
    const requireData = <Data>(answer: AliasedAnswer<Data>) => (!answer.data && answer.errors ? fail(answer) : answer)

    return {
      call,
      isCloud,
      provider: call.integration ?? cloudProvider,
      request: (route, parameters = {}, options) => rest(route, parameters, options),
      requestPreview: (route, parameters) => rest(route, { ...parameters, headers: versionedRestHeaders }),
      graphql: <Data>(document: string, variables = {}) => sendGraphql<Data>(document, variables).catch(fail),
      aliasedGraphql: <Data>(document: string, variables: Variables) =>
        sendAliased<Data>(document, variables).then(requireData),
      pullRequestGraphql: <Data>(build: (features: PullRequestFeatures) => string, variables: Variables) =>
        features
          .requestPullRequestQuery({ baseUrl, token: call.session.accessToken }, (enabled) =>
            sendAliased<Data>(build(enabled), variables),
          )
          .then(requireData),
      async writeGraphql<Data>(document: string, variables: Variables, onUnauthorized: () => void) {
        const options = {
          ...(isCloud ? { headers: nextGlobalIdHeader } : { request: { redirect: 'error' } }),
          // Some installations tell the state of a merge only to those who ask for this.
          mediaType: { previews: ['merge-info'] },
        }
        try {
          return await sendGraphql<Data>(document, variables, options)
        } catch (error) {
          if (statusOfFailure(error) === 401) onUnauthorized()
          throw error
        }
      },
      fetch: (url, headers) => frame.withCertificateChoice(call, () => context.http.fetch(url, { headers, signal })),
      async getEnterpriseVersion() {
        if (isCloud || baseUrl === undefined) return undefined
        if (!enterpriseVersions.has(baseUrl)) {
          const { data } = await rest<{ installed_version?: string }>('GET /meta', {})
          if (data.installed_version) enterpriseVersions.set(baseUrl, data.installed_version)
        }
        return enterpriseVersions.get(baseUrl)
      },
    }
  }
}

type EndpointOptions = Parameters<typeof restRequester.endpoint.parse>[0] & { method: string; query?: string }

/**
 * Stands around every request. Left alone, the requester takes a sign-in page or broken JSON for an answer without
 * data, reports a lost connection as a 500, and keeps the request's options on its errors.
 */
async function sendAndJudge(send: typeof restRequester, options: EndpointOptions) {
  const url = `${options.baseUrl}${options.url}`.replace(/^.+(?=https?:\/\/)/, '')
  using scope = startLogScope(`[GITHUB] ${options.method} ${url}`, { level: 'trace', onlyExit: true })
  if (options.query) scope?.addExitInfo(operationHead(options.query))
  const capture = captureReadProvenance()
  const answer = await send(options as never).catch((error: unknown) => Promise.reject(toRequestFailure(error)))
  if (answer.status >= 300 || answer.status === 204) {
    if (answer.data instanceof ReadableStream) await answer.data.cancel()
    return answer
  }
  const headers = { 'content-type': answer.headers['content-type'] ?? '' }
  const { body } = await judgeProviderResponse(url, new Response(answer.data, { status: answer.status, headers }))
  if (!isRecord(body) && !Array.isArray(body)) throw new SyntaxError('GitHub answered without JSON')
  return { ...answer, data: stampReadProvenance(body, capture) }
}

function toRequestFailure(error: unknown): unknown {
  const { response, cause, name } = recordOf(error) ?? {}
  if (name !== 'HttpError') return error
  if (!response) return cause
  const { status, headers, data: body } = response as { status: number; headers: Record<string, string>; data: unknown }
  const message = textOf(body)?.trimStart().startsWith('<') ? undefined : readProviderErrorMessage(body)
  const answer = { status, statusText: STATUS_CODES[status] ?? '', headers, body }
  return new ProviderFetchError('GitHub', answer, message ? [{ message }] : undefined)
}

/** A plain 500 and a time-out come back the same a moment later, and the time-out has cost enough already. */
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
      await delay(delayMs, undefined, { signal })
    }
  }
}

export const warn = (message: string): void => Logger.log('warn', getLogScope(), message)
