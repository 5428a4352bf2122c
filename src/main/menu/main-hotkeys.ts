import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import type { HotkeyOverrides } from '#contract/hotkeys/overrides.ts'
import { Events } from '#platform/events.ts'
import type { KeyPress, Page } from '#platform/page.ts'
import type { ShellWindow } from '#platform/window.ts'
import {
  appliesOnPlatform,
  effectiveCombo,
  findHotkeyDefinition,
  mergeOverrides,
} from '#ui/components/primitives/hotkeys/bindings.ts'
import { isPressOf, toCaughtKeys } from './caught-keys.ts'

export interface MainHotkeysOptions {
  /** What the main process does itself, by hotkey. Every other command runs in the page. */
  handlers: Readonly<Record<string, (window: ShellWindow) => void>>
  overrides: HotkeyOverrides
  isMac: boolean
}

/** The keys of the windows that are not their pages' to handle. */
export interface MainHotkeys {
  attach(page: Page): void
  /** Takes a key that was kept from the page. */
  beforeInputHandler(input: KeyPress, page: Page): void
  applyOverrides(overrides: HotkeyOverrides): void
  /** While on, the page is told every key press, and none does anything. */
  setCapturing(page: Page, on: boolean): void
  /** Hears whether any page captures keys. */
  onCapturingChange: (listener: (isCapturing: boolean) => void) => () => void
  /** The combination that is shown for a command. */
  comboOf(command: string): string | undefined
}

export function createMainHotkeys({ handlers, overrides, isMac }: MainHotkeysOptions): MainHotkeys {
  const events = new Events<{ capturing: [isCapturing: boolean] }>()
  const pages = new Set<Page>()
  /** How to end each page's capture. */
  const captures = new Map<Page, () => void>()
  let definitions = mergeOverrides(overrides)
  const ofPlatform = () => definitions.filter((binding) => binding.combo && appliesOnPlatform(binding, isMac))
  const readRows = () => ({
    /** The global key opens the launcher, also from our own windows. */
    main: ofPlatform().filter(({ id }) => findHotkeyDefinition(id)?.layer === 'main' && id !== 'open-launcher'),
    /** Keys that run a command of ours once the page has made nothing of them. */
    menu: ofPlatform().filter(({ id }) => {
      const definition = findHotkeyDefinition(id)
      return definition && definition.layer !== 'main' && (definition.aliasOf ?? id) in handlers
    }),
  })
  let rows = readRows()
  const keysOf = (bindings: (typeof rows)['main']) => bindings.flatMap(({ combo }) => toCaughtKeys(combo, isMac))

  const offerKeys = (page: Page) => {
    page.catchKeys(captures.has(page) ? 'all' : keysOf(rows.main))
    page.catchLeftKeys(keysOf(rows.menu))
  }
  const run = (bindings: (typeof rows)['main'], press: KeyPress, page: Page) => {
    const found = bindings.find(({ combo }) => isPressOf(combo, press, isMac))
    if (!found) return
    const definition = findHotkeyDefinition(found.id)
    const command = definition?.aliasOf ?? found.id
    // A held key would open window after window.
    if (press.isAutoRepeat && !definition?.repeatable) return
    const handler = handlers[command]
    page.send(handler ? windowEvents.hotkeyRan : windowEvents.hotkeyExecute, command, 'key')
    handler?.(page.window)
  }

  const hotkeys: MainHotkeys = {
    attach(page) {
      pages.add(page)
      page.on('destroyed', () => pages.delete(page))
      page.on('key', (press) => hotkeys.beforeInputHandler(press, page))
      page.on('keyLeft', (press) => run(rows.menu, press, page))
      offerKeys(page)
    },

    beforeInputHandler(input, page) {
      if (captures.has(page)) page.send(windowEvents.hotkeyCaptured, input)
      else run(rows.main, input, page)
    },

    applyOverrides(next) {
      definitions = mergeOverrides(next)
      rows = readRows()
      pages.forEach(offerKeys)
    },

    setCapturing(page, on) {
      if (!on) return captures.get(page)?.()
      if (captures.has(page) || page.destroyed || !page.window.focused) return
      const end = () => {
        stops.forEach((stop) => stop())
        captures.delete(page)
        if (!page.destroyed) offerKeys(page)
        if (captures.size === 0) events.emit('capturing', false)
      }
      const stops = [
        page.on('destroyed', end),
        page.on('gone', end),
        page.on('blur', end),
        page.on('startNavigation', (_url, isSameDocument) => !isSameDocument && end()),
      ]
      captures.set(page, end)
      offerKeys(page)
      if (captures.size === 1) events.emit('capturing', true)
    },
    onCapturingChange: (listener) => events.on('capturing', listener),

    comboOf: (command) => effectiveCombo(command, { isMac, isDesktop: true, definitions }) ?? undefined,
  }
  return hotkeys
}
