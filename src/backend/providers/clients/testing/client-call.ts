import type { IntegrationId } from '#common/providers/integration-ids.ts'
import { toTokenWithInfo } from '../core/token.ts'

/** A call of an app-level client with a personal token, as an integration would make it. */
export function clientCall(id: IntegrationId, accessToken: string, baseUrl: string) {
  const domain = new URL(baseUrl).host
  return {
    integration: {
      id,
      name: 'The host',
      domain,
      icon: id,
      getIgnoreSSLErrors: () => false,
      trackRequestException() {},
    },
    session: toTokenWithInfo(id, { id: 'connection', accessToken, type: 'pat' }),
    baseUrl,
  }
}
