import { replaceEqualDeep } from '@tanstack/react-query'
import { startTransition, useCallback, useEffect, useEffectEvent, useState } from 'react'
import { taskFilterStateKey } from '#common/task-query/parse-query.ts'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import type { TaskSearch } from '../model/search/task-filters.ts'

/** Somebody who types a word makes shorter pauses between its letters. */
const pauseMs = 250

interface Typed {
  tabId: string | undefined
  search: TaskSearch
  /** What was asked for last. */
  seen: TaskSearch
  /** What it was to become. */
  sent: TaskSearch | null
}

export interface TypedSearch {
  search: TaskSearch
  /** The person hasn't paused yet. */
  isTyping: boolean
  change: (search: TaskSearch) => void
  /** The person goes on elsewhere. */
  settle: () => void
}

/** Rows are filtered and drawn anew for another object, also where it asks for the same. */
function createSearchKeeper() {
  let last: { key: string; search: TaskSearch } | undefined
  return (search: TaskSearch): TaskSearch => {
    const key = keyOf(search)
    if (last?.key !== key) last = { key, search }
    return last.search
  }
}

const keyOf = ({ filters = [], q = '', ...rest }: TaskSearch): string => taskFilterStateKey({ ...rest, filters, q })

const searchFields = ['filters', 'anyOf', 'q', 'searchIn'] as const

/** What was typed, with what a menu or another window has changed since. */
function followAsked({ search, seen, sent }: Typed, asked: TaskSearch): TaskSearch {
  const isKnown = (field: (typeof searchFields)[number]) =>
    [seen, sent].some((known) => known && keyOf({ [field]: known[field] }) === keyOf({ [field]: asked[field] }))
  const fields = searchFields.map((field) => [field, (isKnown(field) ? search : asked)[field]])
  return Object.fromEntries(fields.filter(([, value]) => value !== undefined))
}

/**
 * The search that a list shows. Each letter counts there at once, and `onSettled` takes it over when the person pauses: the
 * address, the tab and all that follows them would be drawn anew for a word that isn't whole yet.
 */
export function useTypedSearch(
  tabId: string | undefined,
  asked: TaskSearch,
  onSettled: (search: TaskSearch) => void,
): TypedSearch {
  const [stored, setTyped] = useState<Typed | null>(null)
  let typed = stored
  if (typed && (typed.tabId !== tabId || (typed.seen !== asked && keyOf(typed.seen) !== keyOf(asked)))) {
    const search = typed.tabId === tabId ? followAsked(typed, asked) : asked
    typed = keyOf(search) === keyOf(asked) ? null : { tabId, search, seen: asked, sent: null }
    setTyped(typed)
  }
  const [keep] = useState(createSearchKeeper)
  const shown = keep(typed?.search ?? asked)
  const settle = useEffectEvent(() => {
    if (!typed || typed.sent === typed.search) return
    const { tabId: of, search } = typed
    // The list may still be drawing words that were typed since. They stay.
    setTyped((latest) => (latest && latest.tabId === of ? { ...latest, sent: search } : latest))
    onSettled(search)
  })
  useEffect(() => {
    if (!stored) return
    const timer = setTimeout(settle, pauseMs)
    return () => clearTimeout(timer)
  }, [stored])
  const drawn = useLatest<Typed>({ tabId, search: shown, seen: asked, sent: null })
  const change = useCallback(
    (next: TaskSearch) => {
      const { current } = drawn
      // The field has its letter before the list is drawn. What is equal stays the same, and nothing is counted anew for it.
      startTransition(() =>
        setTyped((latest) => {
          const known = latest && latest.tabId === current.tabId ? latest : current
          return { ...known, search: replaceEqualDeep(known.search, next) }
        }),
      )
    },
    [drawn],
  )
  return {
    search: shown,
    isTyping: typed !== null && typed.sent !== typed.search,
    change,
    settle: () => settle(),
  }
}
