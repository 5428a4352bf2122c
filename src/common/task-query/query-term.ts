/*
 * Finds the term at the caret in a query that may be half typed. The walk goes from left to right
 * over whitespace and terms, splitting each term into opening parentheses, a qualifier head and
 * the value parts behind it, until a term's end reaches the caret. Everything is kept as offsets
 * into the raw text, so unclosed quotes and empty values still give a term.
 */
import type { TaskQueryContext } from './context.ts'
import { readQualifierHead, readSearchInHead, type QualifierHead, type Span } from './tokenize.ts'

export interface ValuePart extends Span {
  quoted: boolean
  /** The term's quote never closes. */
  open: boolean
}

/** One word or qualifier of a query that is being typed. */
export interface QueryTerm {
  /** Behind any opening parentheses. */
  start: number
  end: number
  /** `in`: what follows names where to search. */
  head?: QualifierHead | { length: number; in: true }
  unclosed: boolean
  boundary: boolean
  parened: boolean
  parts: ValuePart[]
}

const isSeparator = (text: string, at: number) => /\s/.test(text[at] ?? '')

function endOfWord(text: string, from: number, stops: RegExp): number {
  const length = text.slice(from).search(stops)
  return length < 0 ? text.length : from + length
}

function readParts(text: string, from: number, isList: boolean): ValuePart[] {
  const parts: ValuePart[] = []
  // The loop's own `at++` steps over the comma: `repo:a,b` gives the parts 5–6 and 7–8. A comma at
  // the end adds an empty part, in `repo:a,` the one at 7–7.
  for (let at = from; ; at++) {
    const quoted = text[at] === '"'
    const typed = quoted ? /^"(?:[^"\\]|\\.)*("?)/s.exec(text.slice(at)) : null
    const to = typed ? at + typed[0].length : endOfWord(text, at, isList ? /[\s,]/ : /\s/)
    parts.push({ from: at, to, quoted, open: typed !== null && !typed[1] })
    if (!isList || text[to] !== ',') return parts
    at = to
  }
}

/** The term in which the caret stands, or right behind which. `readsSources`: `in:` counts as a qualifier. */
export function queryTermAt(
  text: string,
  caret: number,
  context: TaskQueryContext,
  readsSources: boolean,
): QueryTerm | undefined {
  for (let at = 0; at < text.length;) {
    if (isSeparator(text, at)) {
      if (at === caret) return undefined
      at++
      continue
    }
    // False right behind a term that ended without a space, as for the `b` in `repo:"a"b`; no head
    // or parenthesis is read there.
    const boundary = at === 0 || isSeparator(text, at - 1)
    let start = at
    while (boundary && text[start] === '(') start++
    const sources = boundary && readsSources ? readSearchInHead(text, start) : undefined
    const head = sources
      ? { ...sources, in: true as const }
      : boundary
        ? readQualifierHead(text, start, context)
        : undefined
    const behindHead = start + (head?.length ?? 0)
    const isList = !head || 'in' in head || !head.entry.noList
    const parts = head ? readParts(text, behindHead, isList) : []
    const last = parts.at(-1)
    let end = last ? last.to : endOfWord(text, start, /\s/)
    // Closing parentheses belong to a bare value only when the caret stands behind one of them. In
    // `(repo:a)` the caret at 7 gives the part 6–7, the caret at 8 gives 6–8.
    if (last && !last.quoted) {
      const closers = /\)+$/.exec(text.slice(last.from, last.to))?.[0].length ?? 0
      if (closers > 0 && caret <= last.to - closers) {
        end = last.to - closers
        parts[parts.length - 1] = { ...last, to: end }
      }
    }
    if (caret <= end) {
      const unclosed = last?.open ?? false
      return { start, end, ...(head && { head }), unclosed, boundary, parened: start > at, parts }
    }
    at = Math.max(end, at + 1)
  }
  return undefined
}
