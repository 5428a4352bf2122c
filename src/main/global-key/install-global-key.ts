/*
 * Connects the launcher shortcut to the stored settings, for the default profile only. Once the
 * start is over and the desktop is joined, it registers the keys, then updates them on settings
 * changes and suspends them while a page records a key.
 */
import { HotkeyCatalog } from '#contract/hotkeys/catalog.ts'
import { hotkeyOverridesKey, isHotkeyOverrides } from '#contract/hotkeys/overrides.ts'
import type { DesktopContext } from '../desktop-context.ts'
import { registerGlobalLauncherShortcut } from './global-launcher-key.ts'

const command = 'open-launcher'

/** Lets one key open the launcher from any program, also while no window is open. */
export function installGlobalKey(desktop: DesktopContext): void {
  const { shell, root, state, profiles, showLauncher, afterStart } = desktop
  if (!profiles.isDefaultProfile) return

  const readOptions = () => {
    const stored = root.db.getSettingParsed(hotkeyOverridesKey)
    const own = isHotkeyOverrides(stored) ? stored[command] : undefined
    const usual = HotkeyCatalog.filter(({ id }) => id === command).map(({ combo }) => combo)
    // An own entry replaces the usual keys entirely, so an empty list leaves no key at all. Empty
    // combos are dropped.
    return { accelerators: (own ?? usual).filter(Boolean) }
  }
  const follow = () => {
    // Checked only after joining, and without hotkeys no listener is attached either.
    if (!shell.hotkeys) return
    const key = registerGlobalLauncherShortcut(shell.hotkeys, showLauncher, readOptions())
    const update = () => void key.update(readOptions())
    root.events.on('settings-changed', update)
    // A page records a key: it is to hear this one too.
    state.mainHotkeys?.onCapturingChange((isCapturing) => void (isCapturing ? key.suspend() : key.resume()))
    shell.app.onExit(async () => {
      root.events.off('settings-changed', update)
      void key.release()
    })
  }
  void afterStart.then(() => shell.joinDesktop()).then(follow)
}
