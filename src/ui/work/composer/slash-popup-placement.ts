import { useLayoutEffect, useState, type CSSProperties } from 'react'

const gap = 4
const edge = 8
/** With less room than this above the composer, the list goes below it, if there is more room. */
const leastHeight = 120

interface Anchor {
  top: number
  bottom: number
  left: number
  width: number
}

/** Places the list above the anchor if it fits, because the person writes on below. */
export function placeSlashPopup(anchor: Anchor, viewportHeight: number, maxHeight: number): CSSProperties {
  const above = anchor.top - gap - edge
  const below = viewportHeight - anchor.bottom - gap - edge
  const isAbove = above >= Math.min(maxHeight, leastHeight) || above >= below
  return {
    position: 'fixed',
    left: anchor.left,
    width: anchor.width,
    maxHeight: Math.max(0, Math.min(maxHeight, isAbove ? above : below)),
    top: isAbove ? anchor.top - gap : anchor.bottom + gap,
    ...(isAbove && { transform: 'translateY(-100%)' }),
    opacity: 1,
  }
}

/** Where the list of slash commands stands beside its composer, wherever that moves. */
export function useSlashPopupPlacement(anchor: HTMLElement | null, maxHeight: number): CSSProperties {
  const [style, setStyle] = useState<CSSProperties>({ position: 'fixed', maxHeight, opacity: 0 })
  useLayoutEffect(() => {
    if (!anchor) return
    const place = () => setStyle(placeSlashPopup(anchor.getBoundingClientRect(), innerHeight, maxHeight))
    place()
    const frame = requestAnimationFrame(place)
    const listening = new AbortController()
    const { signal } = listening
    addEventListener('resize', place, { signal })
    const onScroll = ({ target }: Event) => target instanceof Node && target.contains(anchor) && place()
    addEventListener('scroll', onScroll, { signal, capture: true })
    return () => {
      cancelAnimationFrame(frame)
      listening.abort()
    }
  }, [anchor, maxHeight])
  return style
}
