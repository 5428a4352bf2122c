import type { AppMenuItem } from '#contract/desktop-channels/app-menu.ts'
import { listMenus, type MenuEntry, type MenuShell } from './menus.ts'

export interface ApplicationMenuOptions<Window> extends MenuShell {
  comboOf: (command: string) => string | undefined
  /** `absent`: nothing in this build, or on that window's machine, could ever run it. */
  stateOf: (command: string, window: Window) => 'absent' | 'disabled' | 'enabled'
  run: (command: string, window: Window) => void
}

/** The menus as a page draws them. What their items do stays here. */
export interface ApplicationMenu<Window> {
  popup(window: Window): AppMenuItem[]
  /** Runs a command of the menu. Only an enabled item that the window has just shown counts. */
  choose(window: Window, command: unknown): void
}

export function createApplicationMenu<Window extends object>(
  options: ApplicationMenuOptions<Window>,
): ApplicationMenu<Window> {
  const { comboOf, stateOf, run } = options
  const shown = new WeakMap<Window, Set<string>>()

  return {
    popup(window) {
      const choices = new Set<string>()
      shown.set(window, choices)
      const draw = (entry: MenuEntry): AppMenuItem[] => {
        if (entry === 'separator') return [{ type: 'separator' }]
        if ('menu' in entry) {
          const items = dropLooseSeparators(entry.items.flatMap(draw))
          return items.length > 0 ? [{ type: 'submenu', id: entry.menu, label: entry.label, enabled: true, items }] : []
        }
        const { command, label } = entry
        const state = stateOf(command, window)
        if (state === 'absent') return []
        const enabled = state === 'enabled' && entry.enabled !== false
        if (enabled) choices.add(command)
        const combo = comboOf(command)
        return [{ type: 'item', id: command, label, enabled, ...(combo && { combo }) }]
      }
      return listMenus(options).flatMap(draw)
    },

    choose(window, command) {
      const choices = shown.get(window)
      shown.delete(window)
      if (typeof command === 'string' && choices?.has(command)) run(command, window)
    },
  }
}

/** Drops separators at the ends, and beside others, once the items between them are absent. */
const dropLooseSeparators = (items: readonly AppMenuItem[]) =>
  items.filter(
    ({ type }, index) =>
      type !== 'separator' ||
      (items.slice(0, index).some((before) => before.type !== 'separator') &&
        (items[index + 1]?.type ?? 'separator') !== 'separator'),
  )
