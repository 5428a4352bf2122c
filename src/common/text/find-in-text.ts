export interface FindOptions {
  /** The query is a regular expression; otherwise it is found as it stands. */
  regex?: boolean
  matchCase?: boolean
  wholeWord?: boolean
}

export type TextFinder =
  | {
      ok: true
      /** Reports the matches of one line from left to right, until `onMatch` answers false. */
      matchLine(line: string, onMatch: (start: number, end: number) => boolean | void): void
    }
  | { ok: false; error: string }

/** Null when there is nothing to look for. */
export function findInText(query: string, { regex, matchCase, wholeWord }: FindOptions = {}): TextFinder | null {
  if (query === '') return null
  const flags = matchCase ? 'gu' : 'giu'
  let pattern: RegExp
  try {
    pattern = new RegExp(regex ? query : RegExp.escape(query), flags)
  } catch (err) {
    // Engines differ in what they put before the reason.
    const reason = (err as Error).message.split(': ').at(-1)
    return { ok: false, error: `Invalid regular expression /${query}/${flags}: ${reason}` }
  }
  return {
    ok: true,
    matchLine(line, onMatch) {
      for (const { index: start, 0: text } of line.matchAll(pattern)) {
        const end = start + text.length
        if (text === '' || (wholeWord && !isWholeWord(line, start, end))) continue
        if (onMatch(start, end) === false) return
      }
    },
  }
}

const noWordBefore = /(?<![\p{L}\p{M}\p{N}_])/uy
const noWordAfter = /(?![\p{L}\p{M}\p{N}_])/uy

function isWholeWord(line: string, start: number, end: number): boolean {
  noWordBefore.lastIndex = start
  noWordAfter.lastIndex = end
  return noWordBefore.test(line) && noWordAfter.test(line)
}
