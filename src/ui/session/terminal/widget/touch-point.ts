import type { Terminal } from '@xterm/xterm'

type Point = Record<'clientX' | 'clientY' | 'pageX' | 'pageY', number>

/**
 * Remembers where a long press happened, until the answered function is called. Some browsers open the context menu
 * without a position, and the widget would then select the word in its corner.
 */
export function captureTouchPoint({ element }: Pick<Terminal, 'element'>): () => void {
  if (!element) return () => {}
  const listening = new AbortController()
  const { signal } = listening
  let point: Point | undefined
  const record = ({ touches: [touch] }: TouchEvent) => {
    if (touch) point = { clientX: touch.clientX, clientY: touch.clientY, pageX: touch.pageX, pageY: touch.pageY }
  }
  const restorePoint = (event: MouseEvent) => {
    if (!point || event.clientX !== 0 || event.clientY !== 0) return
    for (const [name, value] of Object.entries(point)) Object.defineProperty(event, name, { value })
  }
  element.addEventListener('touchstart', record, { passive: true, signal })
  element.addEventListener('touchmove', record, { passive: true, signal })
  element.addEventListener('contextmenu', restorePoint, { capture: true, signal })
  return () => listening.abort()
}
