import { useEffect, useEffectEvent, useLayoutEffect, useState, type RefObject } from 'react'
import { sourceBlocksOf } from '#ui/work/notes/source-lines.ts'

/** Marks what stands between the blocks of a note and isn't the note's own. */
const slotAttribute = 'data-note-comment-slot'

const lineOf = (element: Element, name: 'start' | 'end') => Number(element.getAttribute(`data-source-${name}`) ?? NaN)

/** The smallest block that holds the line, or else the last one above it. */
function findBlock(body: Element, line: number): Element | undefined {
  const blocks = sourceBlocksOf(body)
  const holding = blocks.filter((block) => lineOf(block, 'start') <= line && lineOf(block, 'end') >= line)
  return holding.at(-1) ?? blocks.findLast((block) => lineOf(block, 'end') < line) ?? blocks[0]
}

/** Tables and lists take only parts of their own. */
function insertBelow(block: Element, slot: HTMLElement): void {
  const table = block.closest('table')
  if (table) table.after(slot)
  else if (block.matches('li')) block.append(slot)
  else block.after(slot)
}

/** Each line keeps its place, so that what is written there goes on while others come and go. */
function createSlots() {
  const slots = new Map<number, HTMLElement>()
  const blocks = new WeakMap<HTMLElement, Element>()
  return {
    slotOf: (line: number) =>
      slots.getOrInsertComputed(line, () => {
        const slot = document.createElement('div')
        slot.setAttribute(slotAttribute, '')
        return slot
      }),
    place(body: Element, lines: readonly number[]) {
      for (const [line, slot] of slots) if (!lines.includes(line)) slot.remove()
      // From the end: of two below the same block, the upper one stands first.
      for (const line of lines.toReversed()) {
        const slot = slots.get(line)
        const block = findBlock(body, line)
        if (!slot || !block || (slot.isConnected && blocks.get(slot) === block)) continue
        insertBelow(block, slot)
        blocks.set(slot, block)
      }
    },
    clear: () => slots.forEach((slot) => slot.remove()),
  }
}

/** Answers the places below the blocks of a drawn note that hold these lines. `content`: another one draws the note anew. */
export function useNoteSlots(
  body: RefObject<HTMLElement | null>,
  lines: readonly number[],
  content: string,
): (line: number) => HTMLElement {
  const [slots] = useState(createSlots)
  const key = lines.toSorted((one, other) => one - other).join()
  const place = useEffectEvent(() => {
    if (body.current) slots.place(body.current, key === '' ? [] : key.split(',').map(Number))
  })
  // Before what is written there takes the focus; and once more, when the note around this has only just been drawn.
  useLayoutEffect(() => place(), [key, content])
  useEffect(() => place(), [key, content])
  useEffect(() => () => slots.clear(), [slots])
  return slots.slotOf
}
