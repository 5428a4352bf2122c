import type { BackendClient } from '../client/backend-client.ts'

type App = Pick<BackendClient['app'], 'track'>

/** A usage event is never worth a wait or an error. */
export function trackQuietly(app: App, event: Parameters<App['track']>[0], properties: object = {}): void {
  Promise.try(() => app.track(event, { ...properties })).catch(() => {})
}
