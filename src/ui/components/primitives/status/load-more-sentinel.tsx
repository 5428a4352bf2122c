/*
 * Turns the visibility of an empty element into calls of `onMore`: an observer sets `isInView`,
 * and a second effect asks while `hasMore` holds.
 */
import { useEffect, useRef, useState } from 'react'
import { LoadingStatus } from './spinner.tsx'
import styles from './status.module.css'

interface LoadMoreSentinelProps {
  hasMore: boolean
  loading?: boolean
  loadingLabel?: string
  onMore: () => void
}

/** Stands at the end of a list, and asks for more as soon as somebody gets there. */
export function LoadMoreSentinel({ hasMore, loading = false, loadingLabel, onMore }: LoadMoreSentinelProps) {
  const ref = useRef<HTMLDivElement>(null)
  const [isInView, setInView] = useState(false)
  // With a label, the loading status takes the sentinel's place; without one, the sentinel stays
  // while loading.
  const isShown = hasMore && !(loading && loadingLabel)
  useEffect(() => {
    const sentinel = ref.current
    if (!sentinel) return
    const observer = new IntersectionObserver((entries) => setInView(entries.at(-1)!.isIntersecting))
    observer.observe(sentinel)
    return () => {
      observer.disconnect()
      // Forgets the old sighting, so that a sentinel that comes back must be seen again before it
      // asks.
      setInView(false)
    }
  }, [isShown])
  useEffect(() => {
    // A new `onMore` function while in view asks again too.
    if (hasMore && isInView) onMore()
  }, [hasMore, isInView, onMore])
  if (loading && loadingLabel) return <LoadingStatus label={loadingLabel} />
  return isShown && <div ref={ref} aria-hidden className={styles.sentinel} />
}
