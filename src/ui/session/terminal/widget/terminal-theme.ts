import type { ITheme } from '@xterm/xterm'
import type { Polarity } from '#common/themes/files/listed-theme.ts'
import { defaultTerminalColors, probeThemePalette, themeTerminalColors } from '#ui/shell/theme/apply/terminal-colors.ts'
import type { ThemeOnScreen } from '#ui/shell/theme/apply/theme-provider.tsx'

/** The 16 colours in the order of the escape codes: the normal ones, then the bright ones. */
const ansi: Record<Polarity, string> = {
  dark:
    '#3b4048 #e5737b #8cc27a #e0c074 #7aa9e9 #c58ae0 #68bfc9 #c9ced6 ' +
    '#7b8290 #f28b92 #a5d994 #f0d58c #98c0f5 #d7a4ee #86d4dd #f4f6f9',
  light:
    '#24292f #b4232c #2b7a2b #8a6100 #1f5fbf #8a3fb0 #0b7285 #b9c0c9 ' +
    '#57606a #cf333d #3a8f3a #a17400 #2f74d8 #a050c8 #1786a0 #ffffff',
}

/**
 * The terminal's theme for the page's theme. Colours are read from the page, so its theme has to be applied already.
 */
export const terminalTheme = ({ polarity, own }: ThemeOnScreen): ITheme => ({
  ...themeTerminalColors({ ansi: ansi[polarity].split(' ') }),
  ...defaultTerminalColors(probeThemePalette(document), own?.vars ?? {}),
  ...themeTerminalColors(own?.terminal),
})
