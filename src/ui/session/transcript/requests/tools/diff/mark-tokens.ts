/*
 * Cuts highlighted tokens at the borders of marks and gathers neighbouring pieces of the same
 * state into one part, so that a mark across several tokens stays one run. Marks are offsets from
 * the start of the line.
 */
import type { CodeLine, CodeToken } from '#ui/components/code-blocks/highlight-code.ts'
import type { TextRange } from './file-change.ts'

export interface MarkedPart {
  isMarked: boolean
  tokens: CodeLine
}

/** Splits a highlighted line where marks begin and end, also inside of a token. */
export function markTokens(line: CodeLine, marks: readonly TextRange[] = []): MarkedPart[] {
  const parts: { isMarked: boolean; tokens: CodeToken[] }[] = []
  const add = (token: CodeToken, isMarked: boolean) => {
    if (token.text === '') return
    const last = parts.at(-1)
    if (last?.isMarked === isMarked) last.tokens.push(token)
    else parts.push({ isMarked, tokens: [token] })
  }
  let place = 0
  for (const { text, slot } of line) {
    let done = 0
    // Marks must be in ascending order without overlap, since the position in the token only moves
    // forward.
    for (const [start, end] of marks) {
      // Clamping leaves nothing of a mark outside this token. For "const" at 0 and a mark from 3
      // to 8, the marked piece is 3 to 5.
      const from = clamp(start - place, done, text.length)
      const to = clamp(end - place, from, text.length)
      add({ text: text.slice(done, from), slot }, false)
      add({ text: text.slice(from, to), slot }, true)
      done = to
    }
    add({ text: text.slice(done), slot }, false)
    place += text.length
  }
  return parts
}

const clamp = (value: number, min: number, max: number) => Math.min(Math.max(value, min), max)
