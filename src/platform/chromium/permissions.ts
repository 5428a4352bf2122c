import { localOrigin, type PagePermission, type Session } from '../shell.ts'
import type { DevtoolsSession } from './devtools.ts'

const permissions: PagePermission[] = [
  'microphone',
  'camera',
  'speaker-selection',
  'notifications',
  'clipboard-read',
  'clipboard-write',
  'geolocation',
  'local-fonts',
]

/** Tells the browser beforehand what each origin may do, since it cannot ask us when the page does. */
export function createPermissions() {
  let handler: Parameters<Session['onPermissionCheck']>[0] = () => false

  return {
    onCheck: (next: typeof handler) => void (handler = next),
    settle(browser: DevtoolsSession, origin: string): void {
      for (const name of permissions) {
        // `Shell.notify` speaks through local pages.
        const isGranted = (name === 'notifications' && origin === localOrigin) || handler(name, origin)
        const setting = isGranted ? 'granted' : 'denied'
        // A browser that does not know a permission does not give it either.
        browser.send('Browser.setPermission', { permission: { name }, setting, origin }).catch(() => {})
      }
    },
  }
}
