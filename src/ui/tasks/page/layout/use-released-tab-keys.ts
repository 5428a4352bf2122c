import { useEffect, useRef, useState } from 'react'
import { useLatest } from '#ui/session/composer/use-latest.ts'

/** Releases what tabs have held once they are gone, and everything when the page goes. */
export function useReleasedTabKeys(keys: readonly string[], release: (key: string) => void): void {
  const joined = keys.join('\n')
  const held = useRef<readonly string[]>([])
  const latest = useLatest(release)
  useEffect(() => {
    const next = joined === '' ? [] : joined.split('\n')
    for (const key of held.current) if (!next.includes(key)) latest.current(key)
    held.current = next
  }, [joined, latest])
  useEffect(
    () => () => {
      for (const key of held.current) latest.current(key)
      held.current = []
    },
    [latest],
  )
}

const maxRecent = 30

/** With those that were shown before: whoever goes from one session to another and back finds their place again. */
export function useRecentKeys(keys: readonly string[]): readonly string[] {
  const [recent, setRecent] = useState(keys)
  const added = keys.filter((key) => !recent.includes(key))
  if (added.length > 0) setRecent([...recent, ...added].slice(-maxRecent))
  return recent
}
