import type { Translator } from '#contract/messages/translator.ts'
import type { Shell, Tray } from '#platform/shell.ts'
import { buildTrayMenu, type TrayActions, type TrayContent } from './tray-menu.ts'
import { drawTrayIcon } from './tray-pictures.ts'
import type { TrayLevel } from './tray-status.ts'

export interface TrayOptions {
  createIcon: NonNullable<Shell['tray']>
  platform: NodeJS.Platform
  translate: () => Translator
  systemDark: { isDark(): boolean; subscribe(listener: () => void): () => void }
  content: () => TrayContent
  actions: () => TrayActions
}

export interface AppTray extends Pick<Tray, 'isShown' | 'onShownChanged'> {
  setLevel(level: TrayLevel): void
  /** Reads anew what the menu shows. */
  refresh(): void
}

/** The icon beside the clock, which tells what waits and leads there. */
export async function createTray(options: TrayOptions): Promise<AppTray> {
  const { createIcon, platform, translate, systemDark, content, actions } = options
  let level: TrayLevel = 'none'
  let shownMenu = ''
  const draw = () => drawTrayIcon(level, systemDark.isDark())
  const icon = await createIcon(draw())
  // There, the menu opens instead.
  if (platform !== 'darwin') icon.onClick(() => actions().open())
  systemDark.subscribe(() => icon.setImage(draw()))

  const tray: AppTray = {
    isShown: icon.isShown,
    onShownChanged: icon.onShownChanged,
    setLevel(next) {
      if (next === level) return
      level = next
      icon.setImage(draw())
    },
    refresh() {
      const shown = content()
      const menu = buildTrayMenu(shown, actions(), translate())
      // The ids in the content tell apart what reads the same; pictures follow from it, and are long.
      const text = JSON.stringify([shown, menu], (key, value: unknown) => (key === 'icon' ? undefined : value))
      if (text === shownMenu) return
      shownMenu = text
      icon.setToolTip(shown.toolTip)
      icon.setMenu(menu)
    },
  }
  tray.refresh()
  return tray
}
