import { useLayoutEffect, useState, type RefObject } from 'react'

/** The most urgent first. */
const tabStatuses = ['answer', 'failed', 'unread', 'working'] as const
export type TabStatus = (typeof tabStatuses)[number]
export type StripOrientation = 'horizontal' | 'vertical'

export interface StripOverflow {
  /** The strip is scrolled away from that end. */
  overflow: { start: boolean; end: boolean }
  /** The most urgent status among the tabs that are out of sight there. */
  hidden: { start?: TabStatus | undefined; end?: TabStatus | undefined }
}

/** A tab of which less than this shows lies under the strip's fading edge. */
const marginsPx = { horizontal: 24, vertical: 8 }

function measureStrip(
  strip: HTMLElement,
  orientation: StripOrientation,
  statuses: ReadonlyMap<string, TabStatus>,
): StripOverflow {
  const isRow = orientation === 'horizontal'
  const [position, visible, full] = isRow
    ? [strip.scrollLeft, strip.clientWidth, strip.scrollWidth]
    : [strip.scrollTop, strip.clientHeight, strip.scrollHeight]
  const box = strip.getBoundingClientRect()
  const margin = marginsPx[orientation]
  const [first, last] = isRow ? [box.left + margin, box.right - margin] : [box.top + margin, box.bottom - margin]

  const hidden = { start: new Set<TabStatus>(), end: new Set<TabStatus>() }
  for (const tab of strip.querySelectorAll<HTMLElement>('[data-tab-id]')) {
    const status = statuses.get(tab.dataset.tabId!)
    if (!status) continue
    const { left, right, top, height } = (
      (!isRow && tab.querySelector('[data-tab-status]')) ||
      tab
    ).getBoundingClientRect()
    const [from, to] = isRow ? [left, right] : [top + height / 2, top + height / 2]
    if (to < first) hidden.start.add(status)
    else if (from > last) hidden.end.add(status)
  }
  const fold = (found: Set<TabStatus>) => tabStatuses.find((status) => found.has(status))
  return {
    overflow: { start: position > 1, end: position + visible < full - 1 },
    hidden: { start: fold(hidden.start), end: fold(hidden.end) },
  }
}

/** What a strip tells of the tabs that are scrolled out of sight. Give it a new `statuses` whenever the tabs change. */
export function useStripOverflow(
  strip: RefObject<HTMLElement | null>,
  orientation: StripOrientation,
  statuses: ReadonlyMap<string, TabStatus>,
): StripOverflow {
  const [state, setState] = useState<StripOverflow>({ overflow: { start: false, end: false }, hidden: {} })
  useLayoutEffect(() => {
    const element = strip.current
    if (!element) return
    let frame: number | undefined
    const measure = () => {
      frame = undefined
      const next = measureStrip(element, orientation, statuses)
      setState((last) => (JSON.stringify(last) === JSON.stringify(next) ? last : next))
    }
    const schedule = () => (frame ??= requestAnimationFrame(measure))
    const sizes = new ResizeObserver(schedule)
    for (const each of [element, ...element.querySelectorAll('[role="tab"]')]) sizes.observe(each)
    element.addEventListener('scroll', schedule, { passive: true })
    measure()
    return () => {
      if (frame !== undefined) cancelAnimationFrame(frame)
      element.removeEventListener('scroll', schedule)
      sizes.disconnect()
    }
  }, [strip, orientation, statuses])
  return state
}
