/*
 * Two ways to ask for the next page of a list: a sentinel that does so on scrolling and a button
 * that waits for a press. Both take the same paging facts, draw nothing once there is no further
 * page and none is being fetched, and leave the fetching to `onLoadMore`.
 */
import { useEffect, useState } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './todo.module.css'

interface PagingProps {
  hasNextPage: boolean
  isFetchingNextPage: boolean
  onLoadMore: () => void
}

interface LoadMoreSentinelProps extends PagingProps {
  scrollParent: HTMLElement | null
  loadingLabel: string
}

/** At the end of a list: asks for the next page as soon as the person comes near it. */
export function LoadMoreSentinel(props: LoadMoreSentinelProps) {
  const { scrollParent, hasNextPage, isFetchingNextPage, onLoadMore, loadingLabel } = props
  // State and not a ref, so that the effect runs again once the element is there.
  const [element, setElement] = useState<HTMLElement | null>(null)
  useEffect(() => {
    // Nothing is observed during a fetch. Afterwards a new observer reports at once where the
    // sentinel stands, so a short page that leaves it in view leads to the next request.
    if (!hasNextPage || isFetchingNextPage || !element || !scrollParent) return
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some(({ isIntersecting }) => isIntersecting)) onLoadMore()
      },
      { root: scrollParent, rootMargin: '200px', threshold: 0 },
    )
    observer.observe(element)
    return () => observer.disconnect()
  }, [scrollParent, hasNextPage, isFetchingNextPage, onLoadMore, element])
  if (!hasNextPage && !isFetchingNextPage) return null
  return (
    <div ref={setElement} aria-live="polite" className={styles.sentinel}>
      {isFetchingNextPage ? (
        <>
          <Spinner />
          {loadingLabel}
        </>
      ) : (
        <span aria-hidden>···</span>
      )}
    </div>
  )
}

/** For whoever doesn't scroll. */
export function LoadMoreButton({ hasNextPage, isFetchingNextPage, onLoadMore }: PagingProps) {
  const t = useTranslation()
  if (!hasNextPage && !isFetchingNextPage) return null
  return (
    <div className={styles.more}>
      <Button variant="quiet" size="sm" disabled={isFetchingNextPage} onClick={onLoadMore}>
        {t(isFetchingNextPage ? 'dashboard.todo.loadingMore' : 'dashboard.todo.loadMore')}
      </Button>
    </div>
  )
}
