import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import { isLocalPreference } from '#contract/settings/preferences.ts'
import type { DesktopContext } from '../../desktop-context.ts'
import { showsRemotePage } from '../../windows/outside-addresses.ts'

/** Lets windows of other machines follow what is changed for this device: their own back end knows nothing of it. */
export function followPreferences({ shell, root }: Pick<DesktopContext, 'shell' | 'root'>): void {
  const describe = (settings: readonly { key: string; value: string }[]) =>
    JSON.stringify(settings.filter(({ key }) => isLocalPreference(key)).map(({ key, value }) => [key, value]))
  let known = describe(root.db.getSettings())
  root.events.on('settings-changed', (settings) => {
    const now = describe(settings)
    if (now === known) return
    known = now
    for (const window of shell.windows())
      if (!window.destroyed && showsRemotePage(window)) window.page.send(windowEvents.preferencesChanged)
  })
}
