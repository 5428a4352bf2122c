import { useLayoutEffect, useRef, type RefObject } from 'react'

/**
 * Keeps the keyboard in a list whose rows (`data-row`) may go together with the button that was pressed: the focus goes to the
 * same button of the next row, or else of the one before.
 */
export function useRowFocus(list: RefObject<HTMLElement | null>, rows: readonly string[]): void {
  const last = useRef<{ row: string; position: number; element: Element; rows: readonly string[] } | null>(null)
  useLayoutEffect(() => {
    const { current: element } = list
    if (!element) return
    const buttonsOf = (row: string) => [
      ...element.querySelectorAll<HTMLElement>(`[data-row="${CSS.escape(row)}"] :is(button, input):not(:disabled)`),
    ]
    const lost = last.current
    const active = document.activeElement
    const rests = active === null || active === document.body || active === element
    if (lost && rests && !lost.element.isConnected && !rows.includes(lost.row)) {
      const place = lost.rows.indexOf(lost.row)
      const next =
        lost.rows.slice(place + 1).find((row) => rows.includes(row)) ??
        lost.rows.slice(0, place).findLast((row) => rows.includes(row))
      const buttons = next === undefined ? [] : buttonsOf(next)
      ;(buttons[lost.position] ?? buttons[0] ?? element).focus()
      last.current = null
    }
    const remember = () => {
      const focused = document.activeElement
      const row = focused?.closest('[data-row]')?.getAttribute('data-row')
      if (focused && row && element.contains(focused)) {
        last.current = { row, position: buttonsOf(row).indexOf(focused as HTMLElement), element: focused, rows }
      }
    }
    remember()
    element.addEventListener('focusin', remember)
    return () => element.removeEventListener('focusin', remember)
  }, [list, rows])
}
