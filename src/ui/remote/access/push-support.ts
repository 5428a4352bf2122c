import { findConnectSite } from '#ui/foundation/client/connect-site.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'

/**
 * Whether this browser can get notices while no page is open. `install-steps`: once the person has put Orvane on the home
 * screen. `none`: never.
 */
export type PushSupport = 'ready' | 'blocked' | 'install-steps' | 'none'

export function readPushSupport(): PushSupport {
  // A desktop window gets the desktop's own notifications.
  if (getHostBridge() || !isSecureContext || !('serviceWorker' in navigator)) return 'none'
  if (!('PushManager' in window)) {
    // What opens from the home screen knows nothing of Safari's sign-in, and has no address bar for another one.
    return isApplePhone() && findConnectSite() ? 'install-steps' : 'none'
  }
  return Notification.permission === 'denied' ? 'blocked' : 'ready'
}

/** An iPad says that it is a Mac. */
const isApplePhone = () => /iPhone|iPad/.test(navigator.userAgent) || (isAppleDesktop() && navigator.maxTouchPoints > 1)
const isAppleDesktop = () => /Macintosh/.test(navigator.userAgent)
