/** Pixels. */
const [minRoomRight, minDrop, tailGap, outGap, tipGap] = [44, 48, 8, 26, 6]

/** From the end of a label, out, and up to what it speaks of. Whole pixels, from the container's corner. */
export interface ArrowRoute {
  tailX: number
  tailY: number
  outX: number
  tipX: number
  tipY: number
}

type Box = Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>
const middleOf = ({ top, bottom }: Box) => (top + bottom) / 2

interface PlacedElements {
  container: Box
  label: Box
  /** What the arrow points at, from its right, and the card around it. */
  pillsBox: Box | undefined
  card: Box | undefined
}

/** Null where an arrow would have no room, or nowhere to go. */
export function placeGuidanceArrow({ container, label, pillsBox, card }: PlacedElements): ArrowRoute | null {
  if (!pillsBox || !card || container.right - card.right < minRoomRight) return null
  const down = (y: number) => Math.round(y - container.top)
  const labelMidY = down(middleOf(label))
  const rowMidY = down(middleOf(pillsBox))
  if (labelMidY - rowMidY < minDrop) return null
  const across = (x: number) => Math.round(x - container.left)
  return {
    tailX: across(label.right + tailGap),
    tailY: labelMidY,
    outX: across(card.right + outGap),
    tipX: across(pillsBox.right + tipGap),
    tipY: rowMidY,
  }
}

/** As if drawn by hand. */
export function arrowPath({ tailX, tailY, outX, tipX, tipY }: ArrowRoute): string {
  const corner = tailY - 12
  const end = tipY + 10
  const rise = corner - end
  const bendX = Math.max(tipX, outX - 20)
  const reach = bendX - tipX
  return [
    `M${tailX} ${tailY}`,
    `C${tailX + 4} ${tailY + 3} ${tailX + 7} ${tailY - 1.5} ${tailX + 10} ${tailY}`,
    `C${outX - 8} ${tailY + 1} ${outX} ${tailY - 3} ${outX} ${corner}`,
    `C${outX} ${corner - 0.4 * rise} ${outX + 1.5} ${end + 0.3 * rise} ${outX} ${end}`,
    `C${outX} ${tipY + 3} ${bendX + 5} ${tipY} ${bendX} ${tipY}`,
    `C${bendX - 0.3 * reach} ${tipY - 3} ${tipX + 0.3 * reach} ${tipY + 2} ${tipX} ${tipY}`,
    `M${tipX + 6} ${tipY - 4}L${tipX} ${tipY}L${tipX + 6} ${tipY + 4}`,
  ].join('')
}
