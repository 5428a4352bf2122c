/*
 * Labels of an application menu: the app's own entries on macOS, then those for file, view and
 * help.
 */
import type { MessageCatalog } from '../catalog.ts'

/**
 * The name of the app is left to the caller as `{appName}`. The four labels under `help` are
 * states of one update, from the check through the download to the restart, so they have to read
 * as one series.
 */
export const appMenu = {
  'appMenu.macApp.about': 'About {appName}',
  'appMenu.macApp.hide': 'Hide {appName}',
  'appMenu.macApp.quit': 'Quit {appName}',
  'appMenu.macApp.hideOthers': 'Hide Others',
  'appMenu.macApp.showAll': 'Show All',
  'appMenu.file.newWindow': 'New Window',
  'appMenu.file.settings': 'Settings…',
  'appMenu.file.quitAndEndSessions': 'Quit and End Sessions',
  'appMenu.view.reload': 'Reload',
  'appMenu.view.forceReload': 'Force Reload',
  'appMenu.view.actualSize': 'Actual Size',
  'appMenu.view.zoomIn': 'Zoom In',
  'appMenu.view.zoomOut': 'Zoom Out',
  'appMenu.view.toggleFullScreen': 'Toggle Full Screen',
  'appMenu.view.commandPalette': 'Command Palette…',
  'appMenu.help.checkForUpdates': 'Check for Updates…',
  'appMenu.help.checkingForUpdates': 'Checking for Updates…',
  'appMenu.help.downloadingUpdate': 'Downloading Update…',
  'appMenu.help.restartToUpdate': 'Restart to Update',
} as const satisfies MessageCatalog
