import { sequentialize } from '#common/async/sequentialize.ts'
import type { Hotkeys } from '#platform/shell.ts'

export interface GlobalKeyOptions {
  /** The keys that open the launcher, as the hotkey catalogue writes them. */
  accelerators: readonly string[]
}

export interface GlobalLauncherShortcut {
  /** Takes the key that is set. Like the methods below, it settles when the desktop has answered for every key. */
  update(options: GlobalKeyOptions): Promise<void>
  /** Frees the keys for others, since a page may be recording one. */
  suspend(): Promise<void>
  resume(): Promise<void>
  /** Frees the keys for good. */
  release(): Promise<void>
}

/** Keeps the keys registered that open the launcher while another program has the keyboard. */
export function registerGlobalLauncherShortcut(
  hotkeys: Hotkeys,
  openLauncher: () => void,
  options: GlobalKeyOptions,
): GlobalLauncherShortcut {
  let { accelerators } = options
  let isSuspended = false
  let isReleased = false
  let registered: readonly string[] = []

  /** The desktop answers late, and a key must be free before it is taken again. */
  const follow = sequentialize(async () => {
    const wanted = isSuspended || isReleased ? [] : accelerators
    if (wanted.length === registered.length && wanted.every((each, index) => each === registered[index])) return
    for (const accelerator of registered) await hotkeys.unregister(accelerator).catch(() => {})
    registered = wanted
    for (const accelerator of wanted) {
      const isRegistered = await hotkeys.register(accelerator, openLauncher).catch(() => false)
      if (isRegistered) continue
      console.warn(`registerGlobalLauncherShortcut: failed to register ${accelerator} — shortcut may be in use`)
    }
  })
  void follow()

  return {
    update(next) {
      accelerators = next.accelerators
      return follow()
    },
    suspend() {
      isSuspended = true
      return follow()
    },
    resume() {
      isSuspended = false
      return follow()
    },
    release() {
      isReleased = true
      return follow()
    },
  }
}
