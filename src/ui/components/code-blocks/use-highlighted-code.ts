import { useEffect, useMemo, useState, type CSSProperties } from 'react'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { createCodeHighlighter, loadLanguage, toPlainLines, type CodeLine } from './highlight-code.ts'
import type { SlotFonts } from './slot-fonts.ts'
import { syntaxVariablePrefix, toVariableName } from '#common/themes/syntax/slots.ts'

/**
 * The lines of some code, for any view that draws it: plain until the highlighter knows the language, and for good
 * when it does not. `language` is a name or a file ending.
 */
export function useHighlightedCode(code: string, language: string | undefined): readonly CodeLine[] {
  const [loadedLanguage, setLoadedLanguage] = useState<string>()
  // A row that comes back into view has its colours at once.
  const highlighter = useMemo(
    () => (language === undefined ? undefined : createCodeHighlighter(language)),
    // oxlint-disable-next-line react/exhaustive-deps -- once it is loaded, there is one to create
    [language, loadedLanguage],
  )
  const isMissing = language !== undefined && !highlighter
  useEffect(() => {
    if (!isMissing) return
    let isCurrent = true
    const load = async () => {
      const isKnown = await loadLanguage(language)
      if (isCurrent && isKnown) setLoadedLanguage(language)
    }
    logFailure(`highlighting ${language}`, load())
    return () => void (isCurrent = false)
  }, [language, isMissing])
  return useMemo(() => highlighter?.highlight(code) ?? toPlainLines(code), [highlighter, code])
}

/** How a theme draws a piece of code. The colour is a variable, so it follows the page's theme. */
export function styleCodeToken(fonts: SlotFonts, slot: string): CSSProperties {
  const { font_style: fontStyle, font_weight: fontWeight } = fonts[slot] ?? {}
  return {
    color: `var(${syntaxVariablePrefix}${toVariableName(slot)})`,
    ...(fontStyle && { fontStyle }),
    ...(fontWeight && { fontWeight }),
  }
}
