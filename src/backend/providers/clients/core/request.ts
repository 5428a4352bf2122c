import { CancellationError, throwIfCancelled, toError } from '#common/async/cancellation.ts'
import { captureReadProvenance, stampReadProvenance } from '#common/providers/models/read-provenance.ts'
import type { Credential } from './authorization.ts'
import { ProviderFetchError, UnexpectedResponseBodyError } from './errors.ts'
import type { HttpClient } from './http-client.ts'
import {
  readProviderErrorMessage,
  readProviderResponseBody,
  toProviderResponse,
  type ProviderResponse,
  type ResponseBody,
} from './response.ts'

export interface ProviderRequest {
  url: string
  method?: string
  headers?: Record<string, string>
  body?: string
  signal?: AbortSignal
  /** With `manual`, a redirect is an answer without a body. */
  redirect?: 'manual' | 'error'
}

/** Sends one request. The parsed body says by which read it came. */
export type ProviderRequestFunction = <Body = unknown>(request: ProviderRequest) => Promise<ProviderResponse<Body>>

/** The second argument of every method of a provider API class. */
export interface ProviderRequestOptions extends Omit<Credential, 'appKey'> {
  /** The API base of a self-hosted server or an Azure DevOps collection; absent for the cloud service. */
  baseUrl?: string
  signal?: AbortSignal
}

/** What a provider API class is built with: the way to send, and the options for calls that bring none. */
export interface ProviderApiConfig extends Omit<ProviderRequestOptions, 'signal'> {
  request: ProviderRequestFunction
}

/** The options of a call, with the configured ones for all that it leaves out. */
export function resolveRequestOptions(config: ProviderApiConfig, options: ProviderRequestOptions = {}) {
  return {
    token: options.token ?? config.token,
    isPAT: options.isPAT ?? config.isPAT ?? false,
    basicCredentials: options.basicCredentials ?? config.basicCredentials,
    baseUrl: options.baseUrl ?? config.baseUrl,
    signal: options.signal,
  }
}

const failedRequests = new WeakMap<Error, { method: string; path: string }>()

/** The request that raised an error; undefined for an error from elsewhere, such as a mapper. */
export const requestOfFailure = (error: unknown) => (error instanceof Error ? failedRequests.get(error) : undefined)

/** Makes the function that sends requests. `label` names the host in messages about failures. */
export function createProviderRequest(
  { fetch }: Pick<HttpClient, 'fetch'>,
  label = 'Provider',
): ProviderRequestFunction {
  return async <Body>({ url, method = 'GET', headers, body, signal, redirect }: ProviderRequest) => {
    throwIfCancelled(signal)
    const capture = captureReadProvenance()
    try {
      const answer = await fetch(url, { method, headers, body, signal, redirect })
      if (redirect === 'manual' && answer.status >= 300 && answer.status < 400) {
        await answer.body?.cancel()
        return toProviderResponse(answer, null) as ProviderResponse<Body>
      }
      const response = await judgeProviderResponse(url, answer, signal, label)
      stampReadProvenance(response.body, capture)
      return response as ProviderResponse<Body>
    } catch (thrown) {
      const error = toError(thrown)
      if (signal?.aborted) throw toCancellation(error)
      failedRequests.set(error, { method, path: URL.parse(url)?.pathname ?? '' })
      throw error
    }
  }
}

export const toCancellation = (abort: Error): CancellationError =>
  abort instanceof CancellationError ? abort : new CancellationError(abort, 'aborted')

/** Answers the data of a response or throws. A bad status is reported before a bad body. */
async function judgeProviderResponse(
  url: string,
  response: Response,
  signal?: AbortSignal,
  label = 'Provider',
): Promise<ProviderResponse> {
  const contentType = response.headers.get('content-type') ?? ''
  const read = await readProviderResponseBody(response, contentType).catch((error: unknown): ResponseBody => {
    if (response.ok || signal?.aborted) throw error
    return { kind: 'unreadable', body: null, error }
  })
  const answer = toProviderResponse(response, read.body)

  if (!response.ok) {
    const message = read.kind === 'data' ? readProviderErrorMessage(read.body) : undefined
    throw new ProviderFetchError(label, answer, message === undefined ? undefined : [{ message }])
  }
  if (read.kind === 'unreadable') throw Object.assign(toError(read.error), { response: answer })
  if (read.kind !== 'data' && read.body.trim()) {
    throw new UnexpectedResponseBodyError(url, contentType, { ...answer, body: read.body }, read.kind)
  }
  return answer
}
