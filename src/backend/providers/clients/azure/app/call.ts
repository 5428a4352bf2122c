import type { ProviderReference } from '#common/providers/models/item-parts.ts'
import type { CallingIntegration } from '#backend/providers/clients/frame/context.ts'
import type { ClientCall } from '#backend/providers/clients/frame/client-frame.ts'
import type { AzureRestContext } from '../rest/rest-context.ts'

export interface AzureCall extends ClientCall {
  integration: CallingIntegration & ProviderReference
  /** The address above the organization or collection. */
  baseUrl: string
}

/** The REST context of a call, which sends through the client frame. */
export type RestOfCall = (call: AzureCall) => AzureRestContext
