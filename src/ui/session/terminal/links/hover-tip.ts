import styles from './hover-tip.module.css'

let tip: HTMLElement | undefined

/** The tip's distance from the pointer, and the distance when it has to stand on the other side. */
const offset = { right: 12, below: 16, flipped: 4 }

export interface LinkTipTexts {
  /** Says how to open the link. */
  hint: string
  /** The link's address, when its text doesn't show it. */
  address?: string
}

export function showLinkHoverTip({ clientX, clientY, buttons }: MouseEvent, { hint, address }: LinkTipTexts): void {
  // A pressed button means that the person is selecting text.
  if (buttons !== 0) return
  if (!tip) {
    tip = document.createElement('div')
    tip.role = 'tooltip'
    tip.className = styles.tip!
  }
  const lines = [hint, address].flatMap((text) => {
    if (!text) return []
    const line = document.createElement('div')
    line.textContent = text
    return [line]
  })
  tip.replaceChildren(...lines)
  document.body.append(tip)
  const { width, height } = tip.getBoundingClientRect()
  const fitsRight = clientX + offset.right + width <= innerWidth
  const fitsBelow = clientY + offset.below + height <= innerHeight
  const left = fitsRight ? clientX + offset.right : clientX - offset.flipped - width
  const top = fitsBelow ? clientY + offset.below : clientY - offset.flipped - height
  Object.assign(tip.style, { left: `${Math.max(0, left)}px`, top: `${Math.max(0, top)}px` })
}

export const hideLinkHoverTip = (): void => tip?.remove()
