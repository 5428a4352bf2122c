import type { ITheme } from '@xterm/xterm'
import { useEffect, type CSSProperties } from 'react'
import { createPageValue, usePageValue } from '#ui/foundation/page-value.ts'
import { terminalTheme } from '#ui/session/terminal/widget/terminal-theme.ts'
import { useTheme } from '#ui/shell/theme/apply/theme-provider.tsx'

const shownPalette = createPageValue<ITheme | null>(null)

/** The terminal colours as CSS variables, for elements in or around a terminal. */
export function useTerminalPaletteStyle(enabled: boolean): CSSProperties | undefined {
  const theme = useTheme()
  const palette = usePageValue(shownPalette)
  // The colours are read off the page, which has the theme by then.
  useEffect(() => {
    if (enabled) shownPalette.set(terminalTheme(theme))
  }, [enabled, theme])
  return enabled && palette ? terminalPaletteStyle(palette) : undefined
}

export function terminalPaletteStyle({ background, foreground, cursor, ...colours }: ITheme): CSSProperties {
  const text = foreground ?? 'currentColor'
  return {
    '--terminal-bg': background,
    '--terminal-fg': text,
    '--terminal-accent': cursor ?? text,
    '--terminal-red': colours.red ?? text,
    '--terminal-green': colours.green ?? text,
    '--terminal-yellow': colours.yellow ?? text,
    '--terminal-blue': colours.blue ?? text,
  } as CSSProperties
}
