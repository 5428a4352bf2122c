/*
 * Draws a few lines of made-up terminal output in the font it is given and the colours of the
 * current theme. The fixed `sample` is mapped to rows and spans, and a block in the cursor's
 * colour closes the last row. It is hidden from assistive technology, as it says nothing the
 * fields don't.
 */
import { useMemo } from 'react'
import { terminalTheme } from '#ui/session/terminal/widget/terminal-theme.ts'
import { useTheme } from '#ui/shell/theme/apply/theme-provider.tsx'
import styles from './chat-terminal.module.css'

interface TerminalFontPreviewProps {
  fontFamily: string
  fontSize: number
  lineHeight: number
}

/**
 * These names are looked up as keys of the terminal theme. A piece without one inherits the
 * theme's foreground.
 */
type Colour = 'green' | 'blue' | 'yellow' | 'red' | 'brightBlack'

/** What a terminal might say, each piece in one of the theme's colours. */
const sample: readonly (readonly (readonly [text: string, colour?: Colour])[])[] = [
  [['~/orbit', 'blue'], [' (main) ', 'brightBlack'], ['npm test']],
  [['✓', 'green'], [' 128 passed  '], ['✗', 'red'], [' 1 failed  '], ['4.2s', 'yellow']],
  [
    ['~/orbit', 'blue'],
    [' (main) ', 'brightBlack'],
  ],
]

/** The terminal's font in the colours of the theme. */
export function TerminalFontPreview({ fontFamily, fontSize, lineHeight }: TerminalFontPreviewProps) {
  const shown = useTheme()
  // Rebuilt when the theme changes, but not when a new font, size or line height is being tried
  // out.
  const colours = useMemo(() => terminalTheme(shown), [shown])
  return (
    <div
      aria-hidden
      data-testid="terminal-font-preview"
      className={styles.terminal}
      style={{ fontFamily, fontSize, lineHeight, background: colours.background, color: colours.foreground }}
    >
      {sample.map((line, row) => (
        <div key={row}>
          {line.map(([text, colour]) => (
            <span key={text} style={colour && { color: colours[colour] }}>
              {text}
            </span>
          ))}
          {row === sample.length - 1 && <span style={{ background: colours.cursor }}>{'\u00a0'}</span>}
        </div>
      ))}
    </div>
  )
}
