interface ScrolledList {
  top: number
  /** The height of the visible part. */
  height: number
  maxTop: number
}

/** How much stays in sight when a page is turned. */
const keptPx = 40
const linePx = 40

/** Where a key leads in a list that is scrolled with the keys; nothing for another key. */
export function scrollTargetOf(
  { key, shiftKey }: Pick<KeyboardEvent, 'key' | 'shiftKey'>,
  { top, height, maxTop }: ScrolledList,
): number | undefined {
  const page = Math.max(linePx, height - keptPx)
  const targets: Readonly<Record<string, number>> = {
    ArrowDown: top + linePx,
    ArrowUp: top - linePx,
    PageDown: top + page,
    PageUp: top - page,
    ' ': shiftKey ? top - page : top + page,
    Home: 0,
    End: maxTop,
  }
  const target = targets[key]
  return target === undefined ? undefined : Math.max(0, Math.min(target, maxTop))
}
