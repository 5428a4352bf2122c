import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { isCancellation } from '#common/async/cancellation.ts'
import type { ItemAccount, ProviderReference, ReadProjection } from '#common/providers/models/item-parts.ts'
import { ProviderNotFoundError } from '#backend/providers/clients/core/errors.ts'
import type { ClientCall } from '#backend/providers/clients/frame/client-frame.ts'
import type { CallingIntegration } from '#backend/providers/clients/frame/context.ts'

export interface BitbucketCall extends ClientCall {
  integration: CallingIntegration & ProviderReference
  /** The base of the REST API. */
  baseUrl: string
}

/** On a server, `owner` is the project's key. */
export interface RepositoryName {
  owner: string
  repo: string
}

export interface ModelOptions {
  currentAccount?: ItemAccount
  projection?: ReadProjection
}

/** `route` begins with a slash and lies below the call's base. An empty answer is null. */
export type Get = <Body>(call: BitbucketCall, route: string) => Promise<Body | null>

/** For reads that only decorate what is shown. */
export function logAndAnswerNothing(err: unknown): undefined {
  if (!isCancellation(err) && !ProviderNotFoundError.is(err)) Logger.warn(`Bitbucket request failed: ${String(err)}`)
  return undefined
}
