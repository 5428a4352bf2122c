/*
 * Ties menu items and key presses to one table of handlers, so that both run the same code. Pages
 * report which commands they can run now and what they show; from this come the state of the menu
 * items and the window titles. A chosen command with a handler here runs here, an edit command
 * goes to the page's own editing, and any other is sent to the page. Changes to the stored key
 * overrides and to the language take effect while the program runs.
 */
import { windowEvents } from '#contract/desktop-channels/host-bridge.ts'
import {
  isValidWindowContext,
  windowContextLabel,
  type WindowContext,
} from '#contract/desktop-channels/window-context.ts'
import { hotkeyOverridesKey, isHotkeyOverrides } from '#contract/hotkeys/overrides.ts'
import type { EditCommand } from '#platform/page.ts'
import type { ShellWindow } from '#platform/window.ts'
import { findHotkeyDefinition } from '#ui/components/primitives/hotkeys/bindings.ts'
import type { DesktopContext } from '../desktop-context.ts'
import { showLocalLog } from '../native/logs.ts'
import { showsRemotePage } from '../windows/outside-addresses.ts'
import { runAppAction, runWindowAction } from './actions.ts'
import { createApplicationMenu } from './application-menu.ts'
import { createMainHotkeys } from './main-hotkeys.ts'

/** Commands of the hotkey catalogue, by the action behind each. */
const windowActions = {
  'zoom-in': 'zoom-in',
  'zoom-out': 'zoom-out',
  'zoom-reset': 'zoom-reset',
  'toggle-full-screen': 'toggle-full-screen',
  'minimize-window': 'minimize',
  'zoom-window': 'zoom',
}
/**
 * Kept apart from the actions above, because a reload first has to ask whether the page may be
 * replaced.
 */
const reloads = { 'reload-window': 'reload', 'force-reload-window': 'force-reload' }
const appActions = {
  quit: 'quit',
  'quit-mac': 'quit',
  'hide-app': 'hide',
  'hide-other-apps': 'hide-others',
  'show-all-apps': 'show-all',
  'bring-all-to-front': 'bring-all-to-front',
}
const editCommands: readonly string[] = ['undo', 'redo', 'cut', 'copy', 'paste', 'selectAll'] satisfies EditCommand[]
/** The page of another machine may choose an item by itself, so it is offered neither our clipboard nor our agents. */
const localOnly: readonly string[] = ['paste', 'quit-and-end-sessions']

type Handler = (window: ShellWindow) => void

/** The application menu, the keys of the windows, and their titles. */
export function installApplicationMenu(desktop: DesktopContext): void {
  const { shell, root, state, windows, zoom, quitting, updates, tracker, offer, translate, onLanguageChanged, logger } =
    desktop
  const isMac = process.platform === 'darwin'
  // Turns command names into handlers: `{ 'quit-mac': 'quit' }` becomes `{ 'quit-mac':
  // handlerOf('quit') }`. Two commands can thus share one action.
  const byCommand = (actions: Record<string, string>, handlerOf: (action: string) => Handler) =>
    Object.fromEntries(Object.entries(actions).map(([command, action]) => [command, handlerOf(action)]))
  const reload = async (window: ShellWindow, action: string) => {
    // The window may be closed while the question about unsaved work is open, so it is checked
    // again after the wait.
    if ((await desktop.unsavedPages.mayReplace(window)) && !window.destroyed) runWindowAction(zoom, window, action)
  }
  const handlers: Record<string, Handler> = {
    ...byCommand(windowActions, (action) => (window) => runWindowAction(zoom, window, action)),
    ...byCommand(reloads, (action) => (window) => {
      reload(window, action).catch((err: unknown) => logger.warn('the window was not reloaded', { err }))
    }),
    ...byCommand(appActions, (action) => () => runAppAction(desktop, action)),
    'new-window'() {
      // A focused main window may have the new one opened on its caller's remote machine. If none
      // is focused, or that call returns nothing truthy, a local window opens.
      const focused = windows.list('main').find((window) => window.focused)
      if (!focused || !state.openWindowOnCallersRemote?.(focused)) windows.open()
    },
    'new-local-window': () => windows.open(),
    // A key is pressed in any window, while the menu of a remote one lacks the item.
    'quit-and-end-sessions'(window) {
      if (!showsRemotePage(window) && quitting.offersEndSessions()) runAppAction(desktop, 'quit-and-end-sessions')
    },
    'close-window': (window) => window.close(),
    'show-logs': () =>
      void showLocalLog(desktop).catch((err: unknown) => logger.warn('the log could not be shown', { err })),
    ...(updates && {
      'check-for-updates': () => void updates.checkForUpdates(),
      'restart-to-update': () =>
        void updates.installUpdate().catch((err: unknown) => logger.warn('the update was not installed', { err })),
    }),
  }

  const readOverrides = () => {
    const stored = root.db.getSettingParsed(hotkeyOverridesKey)
    // A stored value of the wrong shape counts as no overrides, which leaves the default keys.
    return isHotkeyOverrides(stored) ? stored : {}
  }
  let known = JSON.stringify(readOverrides())
  const hotkeys = createMainHotkeys({ handlers, overrides: readOverrides(), isMac })
  state.mainHotkeys = hotkeys
  windows.onOpened(({ window }) => hotkeys.attach(window.page))
  root.events.on('settings-changed', () => {
    const overrides = readOverrides()
    // The event also comes when the overrides are unchanged. Comparing their JSON avoids applying
    // the same keys again.
    if (JSON.stringify(overrides) === known) return
    known = JSON.stringify(overrides)
    hotkeys.applyOverrides(overrides)
  })
  shell.ipc.on(windowEvents.hotkeyCapturing, (page, on) => hotkeys.setCapturing(page, on === true))

  /** What each window's page can run now. */
  const available = tracker.byWindowId<ReadonlySet<unknown>>()
  /** A command that no page has ever offered is not part of this build. */
  const everAvailable = new Set<unknown>()
  shell.ipc.on(windowEvents.availableCommands, ({ window }, given) => {
    if (!Array.isArray(given)) return
    // The list comes from a page, so anything that is not the name of a known command is dropped.
    const commands = given.filter((command) => typeof command === 'string' && findHotkeyDefinition(command))
    available.set(window.id, new Set(commands))
    commands.forEach((command) => everAvailable.add(command))
  })
  // A new document must report its commands afresh, and until then its items are disabled. A
  // change of route within the same document keeps them.
  windows.onOpened(({ window }) =>
    window.page.on('committed', (_url, isSameDocument) => !isSameDocument && available.delete(window.id)),
  )

  const menu = createApplicationMenu<ShellWindow>({
    translate,
    isMac,
    updateState: () => updates?.updateState(),
    // Keys from the hotkey catalogue come first; the edit commands fall back to the usual ones.
    comboOf: (command) => hotkeys.comboOf(command) ?? editCombo(command, isMac),
    stateOf(command, window) {
      if (localOnly.includes(command) && showsRemotePage(window)) return 'absent'
      // Elsewhere the other item opens just that.
      if (command === 'new-local-window' && !showsRemotePage(window)) return 'absent'
      if (command === 'quit-and-end-sessions' && !quitting.offersEndSessions()) return 'absent'
      // A command with a handler here is enabled without asking a page: `close-window` is.
      // `check-for-updates` has one too, but counts as the page's, so it is absent until some page
      // has offered it, and disabled in a window whose page doesn't offer it now.
      const isPages = !(command in handlers) || command === 'check-for-updates'
      if (!isPages || editCommands.includes(command)) return 'enabled'
      if (!everAvailable.has(command)) return 'absent'
      return available.get(window.id)?.has(command) ? 'enabled' : 'disabled'
    },
    run(command, window) {
      if (editCommands.includes(command)) return window.page.edit(command as EditCommand)
      const handler = handlers[command]
      // The page hears first, since a handler such as `close-window` may take it away. `hotkeyRan`
      // tells it of a command that is handled here, while `hotkeyExecute` leaves the work to the
      // page.
      window.page.send(handler ? windowEvents.hotkeyRan : windowEvents.hotkeyExecute, command, 'menu')
      handler?.(window)
    },
  })
  offer({
    'native:window:popup-app-menu': ({ window }) => menu.popup(window),
    'native:window:choose-app-menu-item': ({ window }, command) => menu.choose(window, command),
  })

  // Null is a valid context and gives the plain title `Orvane`. A window without an entry has not
  // reported yet, and a change of language leaves its title alone.
  const contexts = tracker.byWindowId<WindowContext | null>()
  const nameWindow = (window: ShellWindow) => {
    const label = windowContextLabel(contexts.get(window.id) ?? null, translate())
    window.setTitle(label ? `${label} - Orvane` : 'Orvane')
  }
  shell.ipc.on(windowEvents.context, ({ window }, context) => {
    if (!isValidWindowContext(context)) return logger.debug('a page reported an invalid window context')
    contexts.set(window.id, context)
    nameWindow(window)
  })
  onLanguageChanged(() => windows.list().forEach((window) => contexts.has(window.id) && nameWindow(window)))
}

/** The keys that every text field knows. */
function editCombo(command: string, isMac: boolean): string | undefined {
  const combos: Record<string, string> = {
    undo: 'Mod+Z',
    redo: isMac ? 'Mod+Shift+Z' : 'Mod+Y',
    cut: 'Mod+X',
    copy: 'Mod+C',
    paste: 'Mod+V',
    selectAll: 'Mod+A',
  }
  // Undefined for any other command, whose item is then drawn without keys.
  return combos[command]
}
