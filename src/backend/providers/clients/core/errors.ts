/** How a request to a git host or tracker fails. None of these errors ever holds an access token. */
import { localizeMessage } from '../foundation/localize-message.ts'
import { readProviderErrorBody, toProviderResponse, type ProviderResponse, type ResponseBodyKind } from './response.ts'
import type { TokenInfo } from './token.ts'

export interface GraphQLErrorEntry {
  message: string
  /** GitHub's word for the failure, such as `NOT_FOUND`. */
  type?: string
  path?: readonly (string | number)[]
  extensions?: Record<string, unknown>
}

/** An answer with a status other than success, or a GraphQL answer with `errors`. */
export class ProviderFetchError extends Error {
  override readonly name = 'ProviderFetchError'
  readonly response: ProviderResponse
  readonly errors: readonly GraphQLErrorEntry[] | undefined
  /** When the answer came, in milliseconds since the epoch. Times in its headers count from then. */
  readonly receivedAt = Date.now()

  constructor(label: string, response: ProviderResponse, errors?: readonly GraphQLErrorEntry[]) {
    const { status, statusText } = response
    const refusal = status >= 200 && status < 300 ? '' : `(${status}) ${statusText}. `
    super(`${label} request failed: ${refusal}${errors?.[0]?.message ?? ''}`)
    this.response = response
    this.errors = errors
  }

  static async fromResponse(label: string, response: Response): Promise<ProviderFetchError> {
    const read = await readProviderErrorBody(response)
    return new ProviderFetchError(label, toProviderResponse(response, read?.body ?? null), read?.errors)
  }

  get status(): number {
    return this.response.status
  }

  get statusText(): string {
    return this.response.statusText
  }
}

/**
 * A host did not answer in time. This is a failure and not a cancellation, which would end the reads of other hosts,
 * too.
 */
export class ProviderTimeoutError extends Error {
  override readonly name = 'ProviderTimeoutError'
  readonly code = 'ETIMEDOUT'

  constructor(host: string, timeoutMs: number) {
    super(`The request to ${host} timed out after ${timeoutMs}ms`)
  }
}

export class UnexpectedResponseError extends Error {
  override readonly name = 'UnexpectedResponseError'
  readonly original: Error

  constructor(original: Error) {
    super('Expected data but the provider returned an unexpected response')
    this.original = original
  }

  static is = (value: unknown): value is UnexpectedResponseError => value instanceof UnexpectedResponseError

  override toString(): string {
    return `${super.toString()} (${String(this.original)})`
  }
}

type MarkupKind = Extract<ResponseBodyKind, 'html' | 'markup'>

const markupAdvice = {
  html: 'A 2xx HTML response is not a valid payload and usually means the request was unauthenticated and was answered with a sign-in page; check that the token is valid, unexpired and correctly scoped.',
  markup:
    'The body is markup rather than the declared payload, so it cannot be read as one. Inspect `response.body` for the leading part of what the server actually sent.',
}
const keptMarkupLength = 2000

/** A successful answer holds a web page where data was asked for. */
export class UnexpectedResponseBodyError extends Error {
  override readonly name = 'UnexpectedResponseBodyError'
  readonly code = 'ERR_UNEXPECTED_RESPONSE_BODY'
  readonly contentType: string
  readonly bodyKind: MarkupKind
  readonly response: ProviderResponse<string>
  readonly #url: string

  constructor(url: string, contentType: string, response: ProviderResponse<string>, bodyKind: MarkupKind) {
    const { origin, pathname } = new URL(url)
    super(
      `Expected a data response from ${origin}${pathname} but the server returned '${contentType}' with status ${response.status}. ${markupAdvice[bodyKind]}`,
    )
    this.#url = url
    this.contentType = contentType
    this.bodyKind = bodyKind
    this.response = { ...response, body: response.body.slice(0, keptMarkupLength) }
  }

  /** The address with its query, which is why it isn't a member that is serialised with the error. */
  get url(): string {
    return this.#url
  }
}

export const AuthenticationErrorReason = { required: 1, invalidOrExpired: 2, noAccess: 3 } as const
export type AuthenticationErrorReason = (typeof AuthenticationErrorReason)[keyof typeof AuthenticationErrorReason]

const authenticationMessages = {
  0: 'providerRequest.noSession',
  1: 'providerRequest.authenticationRequired',
  2: 'providerRequest.credentialsInvalid',
  3: 'providerRequest.credentialsLackAccess',
} as const

export class AuthenticationError extends Error {
  override readonly name = 'AuthenticationError'
  readonly id: string
  readonly reason: AuthenticationErrorReason | undefined
  readonly original: Error | undefined
  readonly authInfo: string

  /** Of `token` only the descriptive fields are read, so a whole `TokenWithInfo` may be passed. */
  constructor(token: TokenInfo, reasonOrMessage?: AuthenticationErrorReason | string, original?: Error) {
    super(
      typeof reasonOrMessage === 'string'
        ? reasonOrMessage
        : localizeMessage(authenticationMessages[reasonOrMessage ?? 0], { provider: token.providerId }),
    )
    this.id = token.providerId
    this.reason = typeof reasonOrMessage === 'string' ? undefined : reasonOrMessage
    this.original = original
    this.authInfo = describeToken(token)
  }

  static is = (value: unknown): value is AuthenticationError => value instanceof AuthenticationError

  override toString(): string {
    return `${super.toString()} ${this.authInfo}`
  }
}

function describeToken({ cloud, type, microHash, expiresAt, scopes }: TokenInfo): string {
  const expiry = expiresAt && (Number.isNaN(expiresAt.getTime()) ? String(expiresAt) : expiresAt.toISOString())
  const details = [
    cloud ? 'cloud' : 'self-managed',
    type,
    microHash,
    expiry && `expiresAt=${expiry}`,
    scopes?.length && `[${scopes.join(',')}]`,
  ]
  return `(token details: ${details.filter(Boolean).join(', ')})`
}

abstract class ProviderRefusal extends Error {
  readonly original: Error

  constructor(original: Error) {
    super(original.message)
    this.original = original
  }
}

export class ProviderNotFoundError extends ProviderRefusal {
  override readonly name = 'ProviderNotFoundError'
  static is = (value: unknown): value is ProviderNotFoundError => value instanceof ProviderNotFoundError
}

/** A refusal with a 4xx status for which there is no other error class. */
export class ProviderClientError extends ProviderRefusal {
  override readonly name = 'ProviderClientError'
  static is = (value: unknown): value is ProviderClientError => value instanceof ProviderClientError
}

export class ProviderRateLimitError extends ProviderRefusal {
  override readonly name = 'ProviderRateLimitError'
  /** A short hash that identifies the token whose quota is spent. */
  readonly microHash: string | undefined
  /** When the limit ends, in seconds since the epoch. */
  readonly resetAt: number | null

  constructor(original: Error, token: Pick<TokenInfo, 'microHash'>, resetAt: number | null) {
    super(original)
    this.microHash = token.microHash
    this.resetAt = resetAt
  }

  static is = (value: unknown): value is ProviderRateLimitError => value instanceof ProviderRateLimitError
}

/** A request was not sent, because a similar one failed a moment ago. */
export class LookupBackedOffError extends Error {
  override readonly name = 'LookupBackedOffError'
  /** Until when such requests aren't sent, in milliseconds since the epoch. */
  readonly until: number

  constructor(until: number, subject: string) {
    super(`${subject} is held back after a failure, until ${new Date(until).toISOString()}`)
    this.until = until
  }
}

export class ProviderReadUnsupportedError extends Error {
  override readonly name = 'ProviderReadUnsupportedError'

  constructor(integrationName: string, detail: string) {
    super(`${integrationName}: ${detail}`)
  }
}

/** A GraphQL answer lacks the data that was asked for. */
export class ProviderGraphQLError extends Error {
  override readonly name = 'ProviderGraphQLError'
  readonly errors: readonly GraphQLErrorEntry[]

  constructor(message: string, errors?: readonly GraphQLErrorEntry[] | null) {
    super(message)
    this.errors = errors ?? []
  }
}

/** Arguments were refused before anything was sent. */
export class ProviderArgumentError extends Error {
  override readonly name: string = 'ProviderArgumentError'
  readonly providerId: string

  constructor(providerId: string, message: string) {
    super(message)
    this.providerId = providerId
  }
}

export class ProviderUnsupportedSortError extends ProviderArgumentError {
  override readonly name = 'ProviderUnsupportedSortError'
  readonly sort: string
  readonly supported: readonly string[]

  constructor(sortScope: string, sort: string, supported: readonly string[]) {
    super(sortScope, `'${sortScope}' cannot order by '${sort}'; supported: ${supported.join(', ')}`)
    this.sort = sort
    this.supported = supported
  }
}

/** A GraphQL answer with status 200 lacks the project. This is treated like a 404. */
export class ProjectNotFoundError extends Error {
  override readonly name = 'ProjectNotFoundError'
  readonly status = 404
}

/** It is unknown where the repository lies, so an empty answer proves nothing. */
export class RepositoryPlacementError extends Error {
  override readonly name = 'RepositoryPlacementError'

  constructor(integrationName: string, { owner, repo }: { owner: string; repo: string }) {
    super(`${integrationName}: nothing read for '${owner}/${repo}', whose collection couldn't be settled`)
  }
}
