/*
 * Finds the quoted lines of a prompt, drops those inside code, joins neighbours into passages and
 * strips their markers.
 */
import { scanCodeRanges } from './code-ranges.ts'
import { isInside, type TextRange } from './text-range.ts'
import { scanTokenRanges } from './tokens.ts'

export function joinQuoteLines(lines: readonly TextRange[]): TextRange[] {
  const runs: TextRange[] = []
  for (const { from, to } of lines) {
    const last = runs.at(-1)
    // `to` excludes the line break, so lines at 0–5 and 6–9 become 0–9, while a blank line between
    // them starts a new run.
    if (last && last.to + 1 === from) last.to = to
    else runs.push({ from, to })
  }
  return runs
}

/**
 * Removes at most one space after each `>`, so further indentation stays.
 */
export const quotedText = (text: string, { from, to }: TextRange): string => text.slice(from, to).replace(/^> ?/gm, '')

/** The quoted passages of a prompt, in the order in which the composer numbers their blocks. */
export function quotesOfPrompt(text: string): string[] {
  if (!text.includes('>')) return []
  const lines = scanTokenRanges(text, [])
  const code = scanCodeRanges(text, lines)
  const shown = lines.filter(({ from }) => !isInside(from, code))
  return joinQuoteLines(shown)
    .map((run) => quotedText(text, run))
    .filter((quoted) => quoted.trim() !== '')
}
