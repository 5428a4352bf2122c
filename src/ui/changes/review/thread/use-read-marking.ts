import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useWindowAttended } from '#ui/foundation/page-attention.ts'

const readingMs = 1000
/** The part of a reply that has to be seen for it to count as read: it may be taller than the view. */
const visibleShare = 0.25

interface ReadMarkingOptions {
  /** The newest answer of an agent; nothing where there is none, or while it isn't shown. */
  replyKey: string | undefined
  unread: boolean
  onRead: () => void
}

/**
 * An answer counts as read once the person has had it before them for a moment. Answers the ref of its row. One that was
 * marked as unread again stays so until the person comes back to it.
 */
export function useReadMarking({ replyKey, unread, onRead }: ReadMarkingOptions) {
  const [row, setRow] = useState<HTMLElement | null>(null)
  const attended = useWindowAttended()
  const read = useRef<string>(undefined)
  const markRead = useEffectEvent(() => {
    read.current = replyKey
    if (unread) onRead()
  })
  useEffect(() => {
    if (!row || !attended || replyKey === undefined) return
    let timer: ReturnType<typeof setTimeout> | undefined
    const observer = new IntersectionObserver(
      ([entry]) => {
        clearTimeout(timer)
        if (!entry?.isIntersecting) read.current = undefined
        else if (read.current !== replyKey) timer = setTimeout(() => markRead(), readingMs)
      },
      { threshold: visibleShare },
    )
    observer.observe(row)
    return () => {
      clearTimeout(timer)
      observer.disconnect()
    }
  }, [row, attended, replyKey])
  return setRow
}
