/** In rem: below each, rows leave something out. */
const steps = [20, 16, 12] as const

/**
 * Keeps the steps that a list is narrower than in its `data-narrow`. A container query would say the same, and make the
 * browser style all new rows in the middle of each layout.
 */
export function markNarrowList(list: HTMLElement): () => void {
  const observer = new ResizeObserver(() => {
    const width = list.clientWidth / parseFloat(getComputedStyle(document.documentElement).fontSize)
    const narrow = steps.filter((step) => width < step).join(' ')
    if (list.dataset.narrow !== narrow) list.dataset.narrow = narrow
  })
  observer.observe(list)
  return () => observer.disconnect()
}
