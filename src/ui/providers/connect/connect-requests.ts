import type { ProviderId } from '#common/providers/provider-ids.ts'
import { createPageValue } from '#ui/foundation/page-value.ts'

export interface ConnectRequest {
  providerId: ProviderId
  /** Gets the focus back. */
  opener: HTMLElement | null
  /** Goes on with what the person came for; null where that was all. */
  onConnected: (() => void) | null
}

export const connectRequest = createPageValue<ConnectRequest | null>(null)

/** Lets the person connect a provider, or look after its connections. */
export const openConnectDialog = (
  providerId: ProviderId,
  opener: HTMLElement | null,
  onConnected: ConnectRequest['onConnected'],
): void => connectRequest.set({ providerId, opener, onConnected })
