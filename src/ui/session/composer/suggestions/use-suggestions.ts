/*
 * Turns the caret's position into a list of suggestions and the keys that steer it. `onCaret`
 * derives the query, an effect asks the source with its trigger, and the answer is kept with the
 * words it was found for. Until a newer answer arrives, the old items stay, ranked against the
 * current words. The sources must keep their identity between renders: new ones restart the
 * search, and since each answer renders again, it would never end.
 */
import { useEffect, useId, useMemo, useState, type RefObject } from 'react'
import { fuzzyRank } from '#common/text/fuzzy-rank.ts'
import { pageLog } from '#ui/foundation/diagnostics/page-log.ts'
import type { ComposerEditorHandle } from '../editor/prompt-composer-editor.tsx'
import { pathOfToken } from '../editor/markup/tokens.ts'
import { rememberToken } from './known-tokens.ts'
import {
  findSuggestionQuery,
  type Suggestion,
  type SuggestionQuery,
  type SuggestionSource,
} from './suggestion-source.ts'

export interface OpenSuggestions {
  id: string
  items: readonly Suggestion[]
  active: number
  accept: (item: Suggestion) => void
}

interface FoundSuggestions {
  trigger: SuggestionSource['trigger']
  words: string
  items: readonly Suggestion[]
}

/** The list that opens while somebody types a mention or a command. */
export function useSuggestions(sources: readonly SuggestionSource[], editor: RefObject<ComposerEditorHandle | null>) {
  const id = useId()
  const [query, setQuery] = useState<SuggestionQuery | null>(null)
  const [found, setFound] = useState<FoundSuggestions | null>(null)
  const [chosen, setChosen] = useState(0)
  /** The position of the mention whose list the person has closed. Another mention opens the list again. */
  const [dismissed, setDismissed] = useState<number | null>(null)

  const source = useMemo(() => sources.find(({ trigger }) => trigger === query?.trigger), [sources, query?.trigger])
  const words = query?.query
  // Depends on the words and not on their position, so a query that merely moves isn't searched
  // again.
  useEffect(() => {
    if (!source || words === undefined) return
    const abort = new AbortController()
    source.find(words, abort.signal).then(
      (items) => {
        // A source is free to ignore the signal, so a late answer is dropped here and can't
        // replace a newer one.
        if (abort.signal.aborted) return
        setFound({ trigger: source.trigger, words, items })
        setChosen(0)
      },
      (err: unknown) => {
        if (abort.signal.aborted) return
        pageLog('composer', 'reading suggestions failed', { err }, 'warn')
        setFound(null)
      },
    )
    return () => abort.abort()
  }, [source, words])

  const offered = query && query.from !== dismissed && found?.trigger === query.trigger ? found.items : []
  const isAnswered = found?.words === words
  // Of what was found for the beginning of a word, only what matches all of it may be taken. The rest stays until the
  // answer is there, or the list would shrink and grow with every key.
  const fitting = isAnswered
    ? offered
    : fuzzyRank(words ?? '', offered, ({ token }) => pathOfToken(token)).map(({ item }) => item)
  // Fitting items come first, and the set drops their second copies: with a, b and c offered and
  // only c fitting, the list is c, a, b.
  const items = [...new Set([...fitting, ...offered])]
  const active = isAnswered ? chosen : 0
  const accept = ({ token }: Suggestion) => {
    if (!query) return
    rememberToken(token)
    // The space ends a command: `/plan ` no longer matches the pattern in `findSuggestionQuery`,
    // so its list closes.
    editor.current?.insert(`${token} `, query)
  }
  const open: OpenSuggestions | null = items.length > 0 ? { id, items, active, accept } : null

  return {
    open,
    onCaret: (text: () => string, caret: number): void => {
      const next = sources.length > 0 ? findSuggestionQuery(text(), caret) : null
      setQuery((before) => (isSameQuery(before, next) ? before : next))
      // Once the caret leaves the query, the closed position is forgotten, so coming back to that
      // mention opens its list again.
      if (!next) setDismissed(null)
    },
    close: () => setQuery(null),
    /** Null while the list is closed. */
    onKeyDown:
      open &&
      (({ key, shiftKey, ctrlKey, metaKey, altKey }: KeyboardEvent): boolean => {
        if (shiftKey || ctrlKey || metaKey || altKey) return false
        const step = { ArrowDown: 1, ArrowUp: -1 }[key]
        // Adding the length keeps the sum from being negative: ArrowUp on the first of 5 items
        // gives (0 - 1 + 5) % 5 = 4, the last one.
        if (step) setChosen((active + step + items.length) % items.length)
        else if (key === 'Enter' || key === 'Tab') {
          // An item that doesn't fit the words isn't taken, but the key still counts as handled.
          if (active < fitting.length) accept(items[active]!)
        } else if (key === 'Escape') setDismissed(query!.from)
        else return false
        return true
      }),
  }
}

export const suggestionId = ({ id }: Pick<OpenSuggestions, 'id'>, place: number) => `${id}-${place}`

const isSameQuery = (one: SuggestionQuery | null, other: SuggestionQuery | null) =>
  one?.trigger === other?.trigger && one?.query === other?.query && one?.from === other?.from && one?.to === other?.to
