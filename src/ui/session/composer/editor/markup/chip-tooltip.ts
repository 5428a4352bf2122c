/*
 * Shows a tooltip above a chip while the pointer is over it. The tooltip hangs in the body, so it
 * doesn't go away with the chip: call the answered function then.
 */
import styles from './markup.module.css'

const gap = 4

/** Adds a tooltip to a chip. The answered function removes it. */
export function showChipTooltip(chip: HTMLElement, lines: readonly [main: string, muted?: string]): () => void {
  let tip: HTMLElement | undefined
  const hide = () => {
    tip?.remove()
    tip = undefined
  }
  chip.addEventListener('mouseenter', () => {
    hide()
    tip = document.createElement('div')
    tip.className = styles.tooltip!
    for (const line of lines) {
      if (line !== undefined) tip.append(Object.assign(document.createElement('div'), { textContent: line }))
    }
    const { left, top } = chip.getBoundingClientRect()
    tip.style.left = `${left}px`
    // Set from the window's bottom edge: with a height of 800 and a chip at 600, that is 204px.
    tip.style.bottom = `${innerHeight - top + gap}px`
    document.body.append(tip)
  })
  chip.addEventListener('mouseleave', hide)
  return hide
}
