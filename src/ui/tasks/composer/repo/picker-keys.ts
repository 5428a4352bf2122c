import type { KeyboardEvent } from 'react'

/** Marks what the arrow keys of a picker pass over. */
export const skippedByPickerKeys = { 'data-picker-skip': '' }

interface PickerRows {
  count: number
  /** Negative when none of them is picked. */
  picked: number
  focusRow: (index: number) => boolean | undefined
}

const steps: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 }

/**
 * Moves the focus through a picker as if its parts stood in one column: the first control, the rows, and the other controls.
 * Most rows may not be drawn, so they are known by their number.
 */
export function handlePickerKey(event: KeyboardEvent<HTMLElement>, { count, picked, focusRow }: PickerRows): void {
  const step = steps[event.key]
  if (!step || event.defaultPrevented) return
  const controls = [
    ...event.currentTarget.querySelectorAll<HTMLElement>('input:not([type=checkbox], :disabled), button:enabled'),
  ].filter((control) => !control.matches('[data-branch-row]') && !control.closest('[data-picker-skip]'))
  const active = document.activeElement as HTMLElement | null
  const row = active?.closest<HTMLElement>('[data-branch-row]')?.dataset.branchRow
  const control = controls.findIndex((each) => each === active)
  if (row === undefined && control < 0) return

  // Place 0 is the first control, the rows follow, and then come the other controls.
  const place = row !== undefined ? Number(row) + 1 : control === 0 ? 0 : count + control
  const next = place === 0 && step > 0 && count > 0 ? Math.max(picked, 0) + 1 : place + step
  if (next >= 1 && next <= count) {
    if (focusRow(next - 1)) event.preventDefault()
    return
  }
  const target = next <= 0 ? controls[next] : controls[next - count]
  if (!target) return
  target.focus()
  event.preventDefault()
}
