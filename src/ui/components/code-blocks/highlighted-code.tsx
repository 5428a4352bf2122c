import { Fragment, memo, useContext } from 'react'
import type { CodeLine } from './highlight-code.ts'
import { SlotFontsContext } from './slot-fonts.ts'
import { styleCodeToken, useHighlightedCode } from './use-highlighted-code.ts'

/** Code in the theme's colours, as text for a `code` element. */
export function HighlightedCode({ code, language }: { code: string; language?: string | undefined }) {
  const lines = useHighlightedCode(code, language)
  return lines.map((line, index) => (
    <Fragment key={index}>
      {index > 0 && '\n'}
      <HighlightedLine line={line} />
    </Fragment>
  ))
}

/** Lines that were drawn stay as they are while more code arrives behind them. */
export const HighlightedLine = memo(({ line }: { line: CodeLine }) => {
  const fonts = useContext(SlotFontsContext)
  return line.map(({ text, slot }, index) =>
    slot === 'foreground' ? (
      text
    ) : (
      <span key={index} style={styleCodeToken(fonts, slot)}>
        {text}
      </span>
    ),
  )
})
