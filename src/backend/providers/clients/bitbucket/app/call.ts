import { Logger } from '#backend/foundation/logging/log-scope.ts'
import { isCancellation } from '#common/async/cancellation.ts'
import type { ItemAccount, ProviderReference, ReadProjection } from '#common/providers/models/item-parts.ts'
import { ProviderNotFoundError } from '#backend/providers/clients/core/errors.ts'
import type { ClientCall } from '#backend/providers/clients/frame/client-frame.ts'
import type { CallingIntegration } from '#backend/providers/clients/frame/context.ts'
import type { BitbucketRead } from '../host/read.ts'

export interface BitbucketCall extends ClientCall {
  integration: CallingIntegration & ProviderReference
  /** The base of the REST API. */
  baseUrl: string
}

export interface ModelOptions {
  currentAccount?: ItemAccount
  projection?: ReadProjection
}

/** Sends a read, and answers what it found. */
export type Ask = <Value>(call: BitbucketCall, read: BitbucketRead<Value>) => Promise<Value>

/** Logs a failure and answers nothing, for reads that only decorate what is shown. */
export function logAndAnswerNothing(err: unknown): undefined {
  if (!isCancellation(err) && !ProviderNotFoundError.is(err)) Logger.warn(`Bitbucket request failed: ${String(err)}`)
  return undefined
}
