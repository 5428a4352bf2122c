import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { IntegrationId } from '#common/providers/integration-ids.ts'
import type { HttpClient } from '../core/http-client.ts'
import { localizeMessage } from '../foundation/localize-message.ts'

/** Receives notices that a host is in trouble. */
export interface NoticeHooks {
  onError(message: string): void
  onRequestFailed(message: string): void
  onRequestTimedOut(providerName: string): void
}

/** What an app-level client needs to send requests. */
export interface ApiClientContext {
  http: HttpClient
  hooks: { ui: NoticeHooks }
}

/** The integration that calls a client, as the client sees it. */
export interface CallingIntegration {
  readonly id: IntegrationId
  readonly name: string
  readonly domain: string
  getIgnoreSSLErrors(): boolean
  trackRequestException(options?: { connectionId?: string }): void
}

/** Writes notices to the log only. People learn about a failing host from the warnings of the read. */
export function createLoggedNotices(logger: ScopedLogger): NoticeHooks {
  return {
    onError: (message) => logger.warn(message),
    onRequestFailed: (message) => logger.warn(message),
    onRequestTimedOut: (name) => logger.warn(localizeMessage('providerRequest.timedOut', { name })),
  }
}
