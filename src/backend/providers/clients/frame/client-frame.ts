import { getLogScope, Logger, startLogScope } from '#backend/foundation/logging/log-scope.ts'
import { isCancellation, throwIfCancelled, toError } from '#common/async/cancellation.ts'
import { recordOf } from '#common/json/read.ts'
import { captureReadProvenance, stampReadProvenance } from '#common/providers/models/read-provenance.ts'
import { authorizationHeader } from '../core/authorization.ts'
import { statusOfFailure } from '../core/classify-failure.ts'
import {
  AuthenticationError,
  AuthenticationErrorReason,
  ProviderFetchError,
  ProviderNotFoundError,
  UnexpectedResponseBodyError,
} from '../core/errors.ts'
import type { GraphQLAnswer, GraphQLOperation } from '../core/graphql.ts'
import { toTypedError } from '../core/map-provider-error.ts'
import { toCancellation } from '../core/request.ts'
import { parseJsonBody, toProviderResponse, type ProviderResponse } from '../core/response.ts'
import { isPersonalToken, type TokenWithInfo } from '../core/token.ts'
import { localizeMessage } from '../foundation/localize-message.ts'
import type { ApiClientContext, CallingIntegration } from './context.ts'
import { reportRequestFailure } from './failure-notices.ts'

/** The integration and the token of a call, and how it is made. */
export interface ClientCall {
  /** The calling integration. Without one, certificate errors are never ignored. */
  integration: CallingIntegration | undefined
  session: TokenWithInfo
  signal?: AbortSignal
  /** Whether the notice about a server failure is left with the error, and not shown. */
  deferFailure?: boolean
}

export interface ClientRequestInit {
  method?: string
  body?: string
  /** Headers in addition to the authorization and the JSON content type, which they may replace. */
  headers?: Record<string, string>
}

/** Sends the requests of the app-level clients for GitHub, GitLab, Azure DevOps and Bitbucket. */
export interface ClientFrame {
  /** Sends a request. Answers the parsed JSON, which says by which read it came, or throws the typed error. */
  request<Body>(call: ClientCall, url: string, init?: ClientRequestInit): Promise<Body>
  /** `request` for a caller that also needs the headers. */
  requestWithHeaders<Body>(call: ClientCall, url: string, init?: ClientRequestInit): Promise<ProviderResponse<Body>>
  /** Sends a GraphQL request. An answer with `errors` fails as a `ProviderFetchError`. */
  graphql<Data>(call: ClientCall, url: string, operation: GraphQLOperation): Promise<GraphQLAnswer<Data>>
  /** Runs a request of other code with the integration's setting for certificates. */
  withCertificateChoice<T>(call: Pick<ClientCall, 'integration'>, run: () => Promise<T>): Promise<T>
  /** Throws the typed error for anything with a `status` and a `response`. A server failure is announced first. */
  handleRequestError(call: ClientCall, error: unknown): never
  /** Logs the failure of an operation, and answers the error to throw. */
  handleException(error: unknown): Error
}

interface HostRules {
  label: string
  logTag: string
  statusPage: string
  /** Whether a status 503 is announced, too, and not only 500. */
  noticesUnavailable?: true
  noticesGatewayTimeout?: true
}

const hostRules = {
  github: {
    label: 'GitHub',
    logTag: 'GITHUB',
    statusPage: 'https://www.githubstatus.com',
    noticesUnavailable: true,
    noticesGatewayTimeout: true,
  },
  gitlab: { label: 'GitLab', logTag: 'GITLAB', statusPage: 'https://status.gitlab.com', noticesGatewayTimeout: true },
  azureDevOps: { label: 'AzureDevOps', logTag: 'AZURE', statusPage: 'https://status.dev.azure.com' },
  bitbucket: { label: 'Bitbucket', logTag: 'BITBUCKET', statusPage: 'https://bitbucket.status.atlassian.com' },
} satisfies Record<string, HostRules>

/** Creates the sender for one family of hosts. `host` is the id of its cloud integration. */
export function createClientFrame({ http, hooks }: ApiClientContext, host: keyof typeof hostRules): ClientFrame {
  const rules: HostRules = hostRules[host]

  const withCertificateChoice: ClientFrame['withCertificateChoice'] = ({ integration }, run) =>
    http.wrapForForcedInsecureSSL(integration?.getIgnoreSSLErrors() ?? false, run)

  async function send<Body>(call: ClientCall, url: string, init: ClientRequestInit, exitInfo?: string) {
    const { session, signal } = call
    const { method = 'GET', body } = init
    throwIfCancelled(signal)
    // An Azure DevOps address can hold a whole query.
    using scope = startLogScope(`[${rules.logTag}] ${method} ${host === 'azureDevOps' ? 'request' : url}`, {
      level: 'trace',
      onlyExit: true,
    })
    if (exitInfo) scope?.addExitInfo(exitInfo)
    const Authorization = authorizationHeader(session.providerId, {
      token: session.accessToken,
      // Azure DevOps takes either kind of token in the form of a personal one.
      isPAT: host === 'azureDevOps' || isPersonalToken(session),
    })
    const headers = { Authorization, 'Content-Type': 'application/json', ...init.headers }
    const capture = captureReadProvenance()
    try {
      const response = await withCertificateChoice(call, () => http.fetch(url, { method, headers, body, signal }))
      const answer = await readJson(call, url, response)
      stampReadProvenance(answer.body, capture)
      return answer as ProviderResponse<Body>
    } catch (error) {
      return handleRequestError(call, error)
    }
  }

  async function readJson({ session }: ClientCall, url: string, response: Response): Promise<ProviderResponse> {
    if (!response.ok) throw await ProviderFetchError.fromResponse(rules.label, response)
    const contentType = response.headers.get('content-type') ?? ''
    const read = parseJsonBody(await response.text())
    const isHtml = contentType.toLowerCase().startsWith('text/html')
    if (isHtml && host === 'azureDevOps') {
      const original = new Error(`(${response.status}) Azure DevOps returned a sign-in page instead of data`)
      throw new AuthenticationError(session, AuthenticationErrorReason.invalidOrExpired, original)
    }
    if (read.kind === 'data') return toProviderResponse(response, read.body)
    if (read.kind === 'unreadable' && !isHtml) throw read.error
    const page = toProviderResponse(response, read.body ?? '')
    throw new UnexpectedResponseBodyError(url, contentType, page, isHtml ? 'html' : 'markup')
  }

  function handleRequestError(call: ClientCall, thrown: unknown): never {
    const error = toError(thrown)
    if (call.signal?.aborted || isCancellation(error)) throw toCancellation(error)
    const typed = toTypedError(call.session, error)
    if (typed) throw typed

    const show = findNotice(call, error)
    if (show) reportRequestFailure(error, show, call.deferFailure, call.session.connectionId)
    Logger.log('debug', getLogScope(), `${rules.label} request failed: ${error.message}`)
    throw error
  }

  function findNotice({ integration }: ClientCall, error: Error): (() => void) | undefined {
    const status = statusOfFailure(error)
    const name = integration?.name ?? rules.label
    if (status === 502 && rules.noticesGatewayTimeout && error.message.includes('timeout')) {
      return () => hooks.ui.onRequestTimedOut(name)
    }
    // A requester may report a lost connection as a 500 that has no response.
    const hasFailed = status === 500 ? recordOf(error)?.response : status === 503 && rules.noticesUnavailable
    if (!hasFailed) return undefined
    const text =
      !integration || integration.id === host
        ? localizeMessage('providerRequest.serviceFailed', { name, service: rules.label, url: rules.statusPage })
        : localizeMessage('providerRequest.serverFailed', { name })
    return () => hooks.ui.onRequestFailed(text)
  }

  return {
    request: async <Body>(call: ClientCall, url: string, init = {}) => (await send<Body>(call, url, init)).body,
    requestWithHeaders: (call, url, init = {}) => send(call, url, init),
    async graphql<Data>(call: ClientCall, url: string, operation: GraphQLOperation) {
      const init = { method: 'POST', body: JSON.stringify(operation) }
      const response = await send<GraphQLAnswer<Data> | null>(call, url, init, operationHead(operation.query))
      if (!response.body) return handleRequestError(call, new SyntaxError('The GraphQL answer is empty'))
      if (response.body.errors) throw new ProviderFetchError(rules.label, response, response.body.errors)
      return response.body
    },
    withCertificateChoice,
    handleRequestError,
    handleException(thrown) {
      const error = toError(thrown)
      if (!isCancellation(error)) Logger.log('debug', getLogScope(), String(error))
      return error
    },
  }
}

/** The kind and name of a GraphQL document for the log, such as "query getIssue". */
export const operationHead = (document: string): string => /^[^({\n]*/.exec(document.trim())?.[0].trim() ?? ''

/** Answers `empty` when the requested thing doesn't exist. Every other failure is thrown. */
export async function orWhenNotFound<T, Empty>(read: Promise<T>, empty: Empty): Promise<T | Empty> {
  try {
    return await read
  } catch (error) {
    if (ProviderNotFoundError.is(error)) return empty
    throw error
  }
}
