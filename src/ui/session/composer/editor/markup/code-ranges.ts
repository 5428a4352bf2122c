import { isInside, linesOf, type TextRange } from './text-range.ts'

/** A piece of markdown code: an `inline` span or a fenced block, with its markers. */
export interface CodeRange extends TextRange {
  kind: 'fence' | 'inline'
  /** The opening marker; for a fenced block, its whole line. */
  open: TextRange
  /** Null for a fence that is still open at the end of the text. */
  close: TextRange | null
}

const fenceMarker = /^ {0,3}(`{3,}|~{3,})(.*)$/

export function scanCodeRanges(text: string, excluded: readonly TextRange[] = []): CodeRange[] {
  const ranges: CodeRange[] = []
  let fence: { marker: string; open: TextRange } | null = null
  for (const { from, to, text: line } of linesOf(text)) {
    const [, marker = '', rest = ''] = fenceMarker.exec(line) ?? []
    if (fence) {
      if (marker.startsWith(fence.marker) && rest.trim() === '') {
        ranges.push({ kind: 'fence', from: fence.open.from, to, open: fence.open, close: { from, to } })
        fence = null
      }
    } else if (!isInside(from, excluded)) {
      const opens = marker !== '' && !(marker.startsWith('`') && rest.includes('`'))
      if (opens) fence = { marker, open: { from, to } }
      else ranges.push(...scanInlineCode(line, from))
    }
  }
  if (fence) ranges.push({ kind: 'fence', from: fence.open.from, to: text.length, open: fence.open, close: null })
  return ranges
}

/** Finds inline code: a run of backticks is closed by the next run of the same length. */
function scanInlineCode(line: string, offset: number): CodeRange[] {
  const runs = [...line.matchAll(/`+/g)].map(({ index, 0: { length } }) => ({
    from: offset + index,
    to: offset + index + length,
    length,
  }))
  const ranges: CodeRange[] = []
  for (let at = 0; at < runs.length; at++) {
    const open = runs[at]!
    const end = runs.findIndex((run, place) => place > at && run.length === open.length)
    if (end === -1) continue
    const close = runs[end]!
    ranges.push({
      kind: 'inline',
      from: open.from,
      to: close.to,
      open: { from: open.from, to: open.to },
      close: { from: close.from, to: close.to },
    })
    at = end
  }
  return ranges
}

export const findFenceAt = (ranges: readonly CodeRange[], position: number): CodeRange | undefined =>
  ranges.find(({ kind, from, to }) => kind === 'fence' && from <= position && position <= to)

export interface FenceCompletion {
  replaceFrom: number
  insert: string
  caret: number
}

/** Completes a code block when the third backtick is typed. Call it before that backtick is inserted. */
export function completeCodeFence(text: string, caret: number): FenceCompletion | null {
  const lineStart = text.lastIndexOf('\n', caret - 1) + 1
  const line = text.slice(lineStart, caret)
  const isAtLineEnd = caret === text.length || text[caret] === '\n'
  if (!isAtLineEnd || !line.endsWith('``')) return null
  const prefix = line.slice(0, -2).trimEnd()
  // With other backticks on the line, the typed ones may belong to inline code.
  if (prefix.includes('`') || prefix.startsWith('>') || findFenceAt(scanCodeRanges(text), caret)) return null
  const opening = `${prefix === '' ? '' : '\n'}\`\`\`\n`
  const replaceFrom = lineStart + prefix.length
  return { replaceFrom, insert: `${opening}\n\`\`\``, caret: replaceFrom + opening.length }
}
