import { replaceEqualDeep } from '@tanstack/react-query'
import { startTransition, useCallback, useEffect, useEffectEvent, useState } from 'react'
import { taskFilterStateKey } from '#common/task-query/parse-query.ts'
import { useLatest } from '#ui/session/composer/use-latest.ts'
import type { TaskSearch } from '../model/search/task-filters.ts'

/** Somebody who types a word makes shorter pauses between its letters. */
const pauseMs = 250

interface Typed {
  search: TaskSearch
  /** What was asked for last. */
  seen: string
  /** What it was to become. */
  sent: string | null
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

/**
 * The search that a list shows. Each letter counts there at once, and `onSettled` takes it over when the person pauses: the
 * address, the tab and all that follows them would be drawn anew for a word that isn't whole yet.
 */
export function useTypedSearch(asked: TaskSearch, onSettled: (search: TaskSearch) => void): TypedSearch {
  const [stored, setTyped] = useState<Typed | null>(null)
  const key = keyOf(asked)
  let typed = stored
  if (typed && typed.seen !== key) {
    // Another tab, or a choice in a menu, takes the place of what was typed.
    const goesOn = typed.sent === key && keyOf(typed.search) !== key
    typed = goesOn ? { ...typed, seen: key, sent: null } : null
    setTyped(typed)
  }
  const [keep] = useState(createSearchKeeper)
  const shown = keep(typed?.search ?? asked)
  const settle = useEffectEvent(() => {
    if (!typed || typed.sent === keyOf(typed.search)) return
    setTyped({ ...typed, sent: keyOf(typed.search) })
    onSettled(typed.search)
  })
  useEffect(() => {
    if (!stored) return
    const timer = setTimeout(settle, pauseMs)
    return () => clearTimeout(timer)
  }, [stored])
  const latest = useLatest({ shown, key, sent: typed?.sent ?? null })
  const change = useCallback(
    (next: TaskSearch) => {
      const { shown: before, key: seen, sent } = latest.current
      // The field has its letter before the list is drawn. What is equal stays the same, and nothing is counted anew for it.
      startTransition(() => setTyped({ search: replaceEqualDeep(before, next), seen, sent }))
    },
    [latest],
  )
  return {
    search: shown,
    isTyping: typed !== null && typed.sent !== keyOf(typed.search),
    change,
    settle: () => settle(),
  }
}
