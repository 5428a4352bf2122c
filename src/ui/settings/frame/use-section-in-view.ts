import { useEffect, useState } from 'react'

/** How far below the top a section may begin and still be the one that is read. */
const readingLine = 96

/** The section of a page that is read now: the last one that begins above the reading line. */
export function useSectionInView(container: HTMLElement | null, sectionIds: readonly string[]): string | undefined {
  const [inView, setInView] = useState<string>()
  const ids = sectionIds.join(' ')
  useEffect(() => {
    if (!container) return undefined
    let frame = 0
    const look = () => {
      frame = 0
      const top = container.getBoundingClientRect().top + readingLine
      const isAtEnd =
        container.scrollTop > 0 && container.scrollTop + container.clientHeight >= container.scrollHeight - 1
      const shown = ids.split(' ').filter((id) => document.getElementById(id))
      const begun = shown.filter((id) => document.getElementById(id)!.getBoundingClientRect().top <= top)
      setInView((isAtEnd ? shown : begun).at(-1) ?? shown[0])
    }
    const schedule = () => void (frame ||= requestAnimationFrame(look))
    schedule()
    const observer = new ResizeObserver(schedule)
    for (const child of container.children) observer.observe(child)
    container.addEventListener('scroll', schedule, { passive: true })
    return () => {
      cancelAnimationFrame(frame)
      observer.disconnect()
      container.removeEventListener('scroll', schedule)
    }
  }, [container, ids])
  return inView
}
