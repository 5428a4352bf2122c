import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import type { HttpClient } from '../core/http-client.ts'
import { localizeMessage } from '../foundation/localize-message.ts'

/** Where a client says that a host is in trouble. */
export interface NoticeHooks {
  onError(message: string): void
  onRequestFailed(message: string): void
  onRequestTimedOut(providerName: string): void
}

/** What each app-level client is built with. */
export interface ApiClientContext {
  http: HttpClient
  hooks: { ui: NoticeHooks }
}

/** What a client uses of the integration that calls it. */
export interface CallingIntegration {
  readonly id: IntegrationId
  readonly name: string
  readonly domain: string
  getIgnoreSSLErrors(): boolean
  trackRequestException(options?: { connectionId?: string }): void
}

/** People learn of a failing host through the provider warnings of the read, so notices only go to the log. */
export function createLoggedNotices(logger: ScopedLogger): NoticeHooks {
  return {
    onError: (message) => logger.warn(message),
    onRequestFailed: (message) => logger.warn(message),
    onRequestTimedOut: (name) => logger.warn(localizeMessage('providerRequest.timedOut', { name })),
  }
}
