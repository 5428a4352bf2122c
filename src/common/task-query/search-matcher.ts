import { foldLetters } from '#common/text/fold-letters.ts'
import { readIdQuery } from './id-query.ts'
import { noHits, type SearchHits } from './search-request.ts'
import { searchTerms } from './search-terms.ts'
import type { TaskFilterState } from './tokens.ts'

export interface SearchOptions {
  searchIn?: TaskFilterState['searchIn']
  /** What the back end found in notes, files, links and conversations. */
  asyncSearchHits?: SearchHits
  /** The task of the session whose id is searched for; also of one that the rows don't have. */
  sessionTaskId?: string | undefined
}

/** A task as the words of a search see it. */
export interface SearchedRow {
  id: string
  title: string
  /** The names of its repositories. */
  repoText: string
  sessions: readonly { id: string }[]
}

export function dashboardSearchMatcher(
  text: string,
  { searchIn = [], asyncSearchHits = noHits, sessionTaskId }: SearchOptions = {},
): (row: SearchedRow) => boolean {
  const wanted = readIdQuery(text)
  if (wanted?.kind === 'task') return ({ id }) => id.toLowerCase().startsWith(wanted.id)
  if (wanted) {
    return ({ id, sessions }) =>
      id === sessionTaskId || sessions.some((session) => session.id.toLowerCase().startsWith(wanted.id))
  }
  const terms = searchTerms(text)
  if (terms.length === 0) return () => true
  const isEverywhere = searchIn.length === 0
  const inName = isEverywhere || searchIn.includes('name')
  // Each letter that somebody types asks thousands of rows.
  return ({ id, title, repoText }) => {
    if (asyncSearchHits.has(id)) return true
    if (!inName) return false
    const name = foldLetters(title)
    for (const term of terms) {
      if (!name.includes(term) && !(isEverywhere && foldLetters(repoText).includes(term))) return false
    }
    return true
  }
}
