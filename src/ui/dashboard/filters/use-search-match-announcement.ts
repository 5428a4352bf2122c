import { useEffect } from 'react'
import { announceText } from '#ui/components/primitives/announce-text.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'

interface SearchMatches {
  /** What is searched for; nothing while nobody searches. */
  request: string | null
  pending: boolean
  count: number
  total: number
  filtersActive: boolean
}

/** Whoever types on hears only what the whole search found. */
const settleMs = 700

/** Tells people who use a screen reader how many tasks a search has left. */
export function useSearchMatchAnnouncement({ request, pending, count, total, filtersActive }: SearchMatches): void {
  const t = useTranslation()
  const text =
    request === null || pending
      ? null
      : t(filtersActive ? 'dashboard.search.matchesWithFilters' : 'dashboard.search.matches', { count, total })
  useEffect(() => {
    if (text === null) return
    const timer = setTimeout(() => announceText(text), settleMs)
    return () => clearTimeout(timer)
  }, [text, request])
}
