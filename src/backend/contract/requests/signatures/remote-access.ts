import type { PairedDevice, TunnelState } from '#common/remote-access/tunnel.ts'
import type { TestPushResult, WebPushSubscription } from '#common/remote-access/web-push.ts'
import type { SleepBlockingStatus } from '#common/settings/sleep-blocking.ts'

/** Reaching this back end from elsewhere. Push belongs to the calling browser's session; a desktop window has none. */
export interface RemoteAccessSignatures {
  'app.getSleepBlockingStatus': () => SleepBlockingStatus
  'tunnel.getState': () => TunnelState
  /** Answers when the first attempt has ended. */
  'tunnel.enable': () => TunnelState
  'tunnel.disable': () => TunnelState
  'tunnel.retry': () => TunnelState
  'tunnel.listDevices': () => PairedDevice[]
  'tunnel.revokeDevice': (deviceId: string) => boolean
  'tunnel.getPushConfig': () => { vapidPublicKeyBase64Url: string }
  'tunnel.subscribePush': (subscription: WebPushSubscription) => boolean
  'tunnel.unsubscribePush': (endpoint: string) => boolean
  'tunnel.getPushStatus': () => { subscribed: boolean }
  'tunnel.sendTestPush': () => TestPushResult
}
