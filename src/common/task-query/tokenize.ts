/*
 * Cuts a query into tokens from left to right, each with the span it takes in the text. At a word
 * start the generator tries a parenthesis, then `in:`, then a qualifier that the context's segment
 * knows, and falls back to free text, so no input is refused. Values go through one reader that
 * handles quotes, comma lists and closing parentheses. Later steps can slice the original text by
 * the spans, because tokens don't overlap and just whitespace is skipped between them.
 */
import type { TaskQueryContext } from './context.ts'
import { findHead, providerOfScope, type HeadEntry } from './vocabulary.ts'

/**
 * `from` is included and `to` is not, as with `slice`.
 */
export interface Span {
  from: number
  to: number
}

export interface QualifierHead {
  /** How long the sign, word, scope and colon are together. */
  length: number
  exclude: boolean
  entry: HeadEntry
  scope: string | undefined
}

/**
 * `quoted` has to be kept because `""` is a written value, while nothing between two commas is
 * not.
 */
interface ValuePart {
  value: string
  quoted: boolean
}

interface ReadValue extends ValuePart {
  to: number
  /** The parts of a comma list. */
  parts?: ValuePart[]
  /** The list ends in a comma. */
  pending: boolean
}

export type QualifierToken = Span & ReadValue & { kind: 'qualifier'; head: QualifierHead }
export type SearchInToken = Span & {
  kind: 'in'
  headLength: number
  negated: boolean
  parts: ValuePart[]
  pending: boolean
}

/**
 * An `unclosed` token reaches to the end of the text, since its quote has no end.
 */
export type TaskQueryToken =
  | (Span & { kind: 'open' | 'close' | 'or' | 'and' | 'free' })
  | (Span & { kind: 'unclosed'; head: QualifierHead })
  | QualifierToken
  | SearchInToken

/**
 * These patterns are sticky: they match exactly at `lastIndex` or not at all. `in:` also accepts
 * `!` as its sign, which a qualifier does not.
 */
const searchInHead = /([-!]?)in:/iy
const qualifierHead = /(-?)([a-z][a-z-]*)(?:@([^\s:^=]+))?:/iy
/** A backslash takes the character behind it as it is. */
const quotedText = /"((?:[^"\\]|\\.)*)"/sy
const word = /\S*/y
const listedWord = /[^\s,]*/y

function matchAt(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  // The patterns are shared and keep their position between calls, so it is set anew each time.
  pattern.lastIndex = at
  return pattern.exec(text)
}

/**
 * The inverse of what `readOne` undoes: `a"b` is written as `"a\"b"`.
 */
export const quote = (value: string): string => `"${value.replace(/["\\]/g, '\\$&')}"`

/** Takes the closing parentheses off a word's end: with grouping they are not the word's. */
function withoutClosers(typed: string, grouping: boolean): string {
  let length = typed.length
  while (grouping && typed[length - 1] === ')') length--
  return typed.slice(0, length)
}

/** Undefined for a quote that never closes. */
function readOne(text: string, at: number, bare: RegExp, grouping: boolean): ReadValue | undefined {
  if (text[at] === '"') {
    const found = matchAt(quotedText, text, at)
    return found
      ? { value: found[1]!.replace(/\\(.)/gs, '$1'), quoted: true, to: at + found[0].length, pending: false }
      : undefined
  }
  const typed = matchAt(bare, text, at)![0]
  // In `(branch:a)` the parenthesis is left for a close token, but in `branch:a),b` it stays in
  // the value, as a comma follows and the word goes on.
  const value = withoutClosers(typed, grouping && text[at + typed.length] !== ',')
  return { value, quoted: false, to: at + value.length, pending: false }
}

function readValue(text: string, from: number, grouping: boolean): ReadValue | undefined {
  const values: ReadValue[] = []
  for (let at = from; ;) {
    const one = readOne(text, at, listedWord, grouping)
    if (!one) return undefined
    values.push(one)
    if (text[one.to] !== ',') break
    at = one.to + 1
  }
  const last = values.at(-1)!
  // A single value has no `parts`, and that is how callers tell it from a comma list.
  if (values.length === 1) return last
  const isWritten = ({ value, quoted }: ValuePart) => quoted || value !== ''
  const parts = values.filter(isWritten).map(({ value, quoted }) => ({ value, quoted }))
  // Empty entries are left out of `parts`: `a,,b` gives a and b. `a,` gives just a and is pending,
  // while `value` keeps the raw text of the list.
  return { value: text.slice(from, last.to), quoted: false, to: last.to, parts, pending: !isWritten(last) }
}

function readSearchIn(text: string, from: number, grouping: boolean): SearchInToken | undefined {
  const head = matchAt(searchInHead, text, from)
  if (!head) return undefined
  const piece = { kind: 'in', from, headLength: head[0].length, negated: head[1] !== '' } as const
  const read = readValue(text, from + piece.headLength, grouping)
  // A quote that is still open swallows the rest of the text and yields no places yet.
  if (!read) return { ...piece, to: text.length, parts: [], pending: true }
  const { value, quoted, to, pending, parts = value.trim() ? [{ value, quoted }] : [] } = read
  return { ...piece, to, parts, pending }
}

/** The word before a colon at this place, with its sign, where it is one of the language. */
export function readQualifierHead(
  text: string,
  from: number,
  { segment }: TaskQueryContext,
): QualifierHead | undefined {
  const [typed, sign, name, scope] = matchAt(qualifierHead, text, from) ?? []
  const entry = name === undefined ? undefined : findHead(segment, name)
  // A scoped word needs a known provider and any other word must have no scope; otherwise the
  // piece stays plain text.
  if (!entry || (entry.scoped ? !providerOfScope(scope) : scope !== undefined)) return undefined
  return { length: typed!.length, exclude: sign === '-', entry, scope }
}

/** `in:` at this place. */
export function readSearchInHead(text: string, from: number): { length: number } | undefined {
  const found = matchAt(searchInHead, text, from)
  return found ? { length: found[0].length } : undefined
}

function readQualifier(
  text: string,
  from: number,
  context: TaskQueryContext,
  grouping: boolean,
  strict: boolean,
): TaskQueryToken | undefined {
  const head = readQualifierHead(text, from, context)
  if (!head) return undefined
  const { entry } = head
  const at = from + head.length
  const read = readValue(text, at, grouping)
  if (!read) return { kind: 'unclosed', from, to: text.length, head }
  // Where commas belong to the value, a list is read again as one word: `milestone@github:1,2` has
  // the value `1,2`. While typing, a list ending in a comma stays a pending list.
  const isOneValue = read.parts && entry.noList && (strict || !read.pending)
  return { kind: 'qualifier', from, head, ...(isOneValue ? readOne(text, at, word, grouping)! : read) }
}

function readWord(text: string, from: number, grouping: boolean, isWordStart: boolean): TaskQueryToken {
  const phrase = text[from] === '"' && matchAt(quotedText, text, from)?.[0]
  // An open quote keeps its closing parentheses. The result is never empty, because with grouping
  // a leading `)` has already become a close token; the main loop relies on this to move on.
  const typed = phrase || withoutClosers(matchAt(word, text, from)![0], grouping && text[from] !== '"')
  // Operators count in capitals and at a word start; `or` is an ordinary word.
  const operator = grouping && isWordStart && ((typed === 'OR' && 'or') || (typed === 'AND' && 'and'))
  return { kind: operator || 'free', from, to: from + typed.length }
}

/** Cuts a query into its pieces. Without `grouping`, parentheses and operator words are plain text. */
export function* tokenizeTaskQuery(
  text: string,
  context: TaskQueryContext,
  grouping: boolean,
  strict: boolean,
): Generator<TaskQueryToken> {
  const isSpace = (at: number) => /\s/.test(text[at]!)
  let afterOpen = -1
  for (let at = 0; at < text.length;) {
    if (isSpace(at)) {
      at++
      continue
    }
    // A word also starts right behind an opening parenthesis, but not behind a quoted phrase: in
    // `"two words"repo:a` the second piece is free text.
    const isWordStart = at === 0 || at === afterOpen || isSpace(at - 1)
    let token: TaskQueryToken | undefined
    if (grouping && text[at] === ')') token = { kind: 'close', from: at, to: at + 1 }
    else if (grouping && isWordStart && text[at] === '(') token = { kind: 'open', from: at, to: (afterOpen = at + 1) }
    else if (isWordStart) token = readSearchIn(text, at, grouping) ?? readQualifier(text, at, context, grouping, strict)
    token ??= readWord(text, at, grouping, isWordStart)
    yield token
    at = token.to
  }
}
