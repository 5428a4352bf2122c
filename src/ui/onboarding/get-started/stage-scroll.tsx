import { useLayoutEffect, useState, type ReactNode } from 'react'
import { useScrollEdges } from '#ui/components/primitives/scroll-edges.ts'
import styles from './get-started.module.css'

/** Each takes more away than the one before. */
const mostCompact = 2

/** Room for a step's content. What does not fit is made smaller first, and only then scrolls. */
export function StageScroll({ children }: { children: ReactNode }) {
  const [area, setArea] = useState<HTMLDivElement | null>(null)
  const [content, setContent] = useState<HTMLDivElement | null>(null)
  const [level, setLevel] = useState(0)
  const { end: hasMore } = useScrollEdges(area, 'y', content)
  useLayoutEffect(() => {
    const room = area?.parentElement
    if (!area || !content || !room) return
    let [size, current] = [0, 0]
    const observer = new ResizeObserver(() => {
      const next = room.clientHeight + room.clientWidth / 10_000
      // In another room, everything is tried at its full size again.
      if (next !== size && current !== 0) current = 0
      else if (area.scrollHeight > area.clientHeight + 1) current = Math.min(current + 1, mostCompact)
      size = next
      setLevel(current)
    })
    for (const element of [room, content]) observer.observe(element)
    return () => observer.disconnect()
  }, [area, content])
  return (
    <div ref={setArea} data-more={hasMore || undefined} className={styles.scroll}>
      <div ref={setContent} data-compact={level || undefined} className={styles.content}>
        {children}
      </div>
    </div>
  )
}
