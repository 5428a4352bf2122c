import { Fragment, memo } from 'react'
import type { CodeLine } from '../syntax/highlight-code.ts'
import { useTheme } from '../apply/theme-provider.tsx'
import type { HighlighterTheme } from '../syntax/highlighter-theme.ts'
import { styleCodeToken, useHighlightedCode } from './use-highlighted-code.ts'

/** Code in the theme's colours, as text for a `code` element. */
export function HighlightedCode({ code, language }: { code: string; language?: string | undefined }) {
  const lines = useHighlightedCode(code, language)
  const { highlighter } = useTheme()
  return lines.map((line, index) => (
    <Fragment key={index}>
      {index > 0 && '\n'}
      <HighlightedLine line={line} theme={highlighter} />
    </Fragment>
  ))
}

/** Lines that were drawn stay as they are while more code arrives behind them. */
export const HighlightedLine = memo(({ line, theme }: { line: CodeLine; theme: HighlighterTheme }) =>
  line.map(({ text, slot }, index) =>
    slot === 'foreground' ? (
      text
    ) : (
      <span key={index} style={styleCodeToken(theme, slot)}>
        {text}
      </span>
    ),
  ),
)
