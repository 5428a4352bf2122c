import { findInText, type FindOptions } from '#common/text/find-in-text.ts'

/** A match in one of a list's texts. */
export interface TextMatch {
  unit: number
  start: number
  end: number
}

export interface SearchResult {
  matches: readonly TextMatch[]
  capped: boolean
  /** Why the expression can't be used. */
  error?: string
}

/** More matches than this are neither counted nor highlighted. */
export const matchLimit = 10_000

export const noMatches: SearchResult = { matches: [], capped: false }

export function findMatches(texts: readonly string[], query: string, options: FindOptions): SearchResult {
  const finder = findInText(query, options)
  if (!finder) return noMatches
  if (!finder.ok) return { ...noMatches, error: finder.error.replace(/^.*: /s, '') }
  const matches: TextMatch[] = []
  for (const [unit, text] of texts.entries()) {
    finder.matchLine(text, (start, end) => {
      matches.push({ unit, start, end })
      return matches.length <= matchLimit
    })
    if (matches.length > matchLimit) return { matches: matches.slice(0, matchLimit), capped: true }
  }
  return { matches, capped: false }
}
