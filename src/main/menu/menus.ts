import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { findHotkeyDefinition } from '#ui/components/primitives/hotkeys/bindings.ts'
import type { Updates } from '../updates/updates.ts'

/** An item stands for a command of the hotkey catalogue, or for one of editing. */
export type MenuEntry =
  | 'separator'
  | { menu: string; label: string; items: readonly MenuEntry[] }
  | { command: string; label: string; enabled?: boolean }

/** What the menus depend on, for the window that shows them. */
export interface MenuShell {
  translate: () => Translator
  isMac: boolean
  /** How the update stands; undefined where this program isn't updated by itself. */
  updateState: () => ReturnType<Updates['updateState']> | undefined
}

const appName = 'Orvane'

/** An item with the label of the catalogue, unless the menu has its own. */
const item = ({ translate }: MenuShell, command: string, label?: PlainMessageKey): MenuEntry => ({
  command,
  label: translate()(label ?? findHotkeyDefinition(command)!.label),
})

export function updateMenuItem({ updateState, translate }: Pick<MenuShell, 'updateState' | 'translate'>): MenuEntry[] {
  const t = translate()
  const command = 'check-for-updates'
  switch (updateState()) {
    case 'checking':
      return [{ command, label: t('appMenu.help.checkingForUpdates'), enabled: false }]
    case 'downloading':
      return [{ command, label: t('appMenu.help.downloadingUpdate'), enabled: false }]
    case 'ready':
      return [{ command: 'restart-to-update', label: t('appMenu.help.restartToUpdate') }]
    case 'idle':
      return [{ command, label: t('appMenu.help.checkForUpdates') }]
    case undefined:
      return []
  }
}

export const viewMenuItems = (shell: MenuShell): MenuEntry[] => [
  item(shell, 'go-to-task', 'appMenu.view.commandPalette'),
  'separator',
  item(shell, 'reload-window', 'appMenu.view.reload'),
  item(shell, 'force-reload-window', 'appMenu.view.forceReload'),
  'separator',
  item(shell, 'zoom-reset', 'appMenu.view.actualSize'),
  item(shell, 'zoom-in', 'appMenu.view.zoomIn'),
  item(shell, 'zoom-out', 'appMenu.view.zoomOut'),
  item(shell, 'toggle-full-screen', 'appMenu.view.toggleFullScreen'),
]

/** The menus in their order. On a Mac, the first one is that of the program. */
export function listMenus(shell: MenuShell): MenuEntry[] {
  const { isMac, translate } = shell
  const t = translate()
  const quit: MenuEntry[] = [
    { command: isMac ? 'quit-mac' : 'quit', label: t('appMenu.macApp.quit', { appName }) },
    item(shell, 'quit-and-end-sessions', 'appMenu.file.quitAndEndSessions'),
  ]
  const about: MenuEntry = { command: 'show-about', label: t('appMenu.macApp.about', { appName }) }
  const settings = item(shell, 'open-settings', 'appMenu.file.settings')

  const app: MenuEntry = {
    menu: 'app',
    label: appName,
    items: [
      about,
      ...updateMenuItem(shell),
      'separator',
      settings,
      'separator',
      { command: 'hide-app', label: t('appMenu.macApp.hide', { appName }) },
      item(shell, 'hide-other-apps', 'appMenu.macApp.hideOthers'),
      item(shell, 'show-all-apps', 'appMenu.macApp.showAll'),
      'separator',
      ...quit,
    ],
  }
  const file: MenuEntry[] = [
    item(shell, 'new-task'),
    item(shell, 'new-window', 'appMenu.file.newWindow'),
    item(shell, 'new-local-window'),
    'separator',
    item(shell, 'open-file'),
    item(shell, 'open-folder'),
    item(shell, 'go-to-file'),
    'separator',
    ...(isMac ? [] : [settings]),
    item(shell, 'close-window'),
    'separator',
    ...(isMac ? [] : quit),
  ]
  const edit: MenuEntry[] = [
    { command: 'undo', label: t('contextMenu.undo') },
    { command: 'redo', label: t('contextMenu.redo') },
    'separator',
    { command: 'cut', label: t('contextMenu.cut') },
    { command: 'copy', label: t('contextMenu.copy') },
    { command: 'paste', label: t('contextMenu.paste') },
    { command: 'selectAll', label: t('contextMenu.selectAll') },
  ]
  const window: MenuEntry[] = [
    item(shell, 'minimize-window'),
    ...(isMac ? [item(shell, 'zoom-window'), 'separator' as const, item(shell, 'bring-all-to-front')] : []),
  ]
  const help: MenuEntry[] = [
    ...(isMac ? [] : updateMenuItem(shell)),
    item(shell, 'show-release-notes'),
    item(shell, 'open-documentation'),
    item(shell, 'send-feedback'),
    item(shell, 'show-logs'),
    'separator',
    ...(isMac ? [] : [about]),
  ]
  return [
    ...(isMac ? [app] : []),
    { menu: 'file', label: t('appMenu.file'), items: file },
    { menu: 'edit', label: t('appMenu.edit'), items: edit },
    { menu: 'view', label: t('appMenu.view'), items: viewMenuItems(shell) },
    { menu: 'window', label: t('appMenu.window'), items: window },
    { menu: 'help', label: t('appMenu.help'), items: help },
  ]
}
