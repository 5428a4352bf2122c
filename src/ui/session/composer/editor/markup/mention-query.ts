export interface MentionQuery {
  /** The position of the `@`. */
  start: number
  query: string
  /** The mention is written in double quotes, so that it may hold spaces. */
  quoted: boolean
}

/** Reads the mention that is being typed at the caret, such as `@src/ma` or `@"my notes`. */
export function mentionQueryAt(text: string, caret: number): MentionQuery | null {
  const before = text.slice(0, caret)
  const quote = before.lastIndexOf('"')
  if (quote > 0 && before[quote - 1] === '@' && startsWord(before, quote - 1)) {
    return { start: quote - 1, query: before.slice(quote + 1), quoted: true }
  }
  const start = before.lastIndexOf('@')
  if (start === -1 || !startsWord(before, start)) return null
  const query = before.slice(start + 1)
  return query.startsWith('"') || /\s/.test(query) ? null : { start, query, quoted: false }
}

const startsWord = (text: string, place: number) => place === 0 || /\s/.test(text[place - 1]!)
