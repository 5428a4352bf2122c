/*
 * Turns a press on a group's heading into a drag that reorders the groups. Each press sets up a
 * gesture of its own, whose listeners, ghost and line all end with one abort signal. The first
 * move that is long enough lifts the heading, and each move from then on works out the new index
 * and places the line. The release reports that index only if it differs from the group's present
 * one.
 */
import { suppressNextClick } from '#ui/shell/hooks/suppress-next-click.ts'
import { createDragGhost, type DragGhost } from './drag-ghost.ts'
import styles from '../drag.module.css'

const leastMovePx = 5
const columnGapPx = 8

/** On a group's heading, wherever it stands: the key of the group. */
export const headingAttribute = 'data-group-heading'

interface GroupDragOptions {
  /** The groups of tasks, in their order. */
  groupIds: () => readonly string[]
  /** `index`: its place among the groups, counted from 0. */
  onMove: (groupId: string, index: number) => void
}

/**
 * Lets the headings of task groups be dragged by mouse among each other: up and down, or sideways where they are columns.
 * Answers what ends it.
 */
export function createGroupDragController(root: HTMLElement, { groupIds, onMove }: GroupDragOptions): () => void {
  const listeners = new AbortController()
  /** The heading of each group that is drawn now. */
  const headings = () =>
    groupIds().flatMap((id) => {
      const heading = root.querySelector<HTMLElement>(`[${headingAttribute}="${CSS.escape(id)}"]`)
      return heading ? [{ id, heading }] : []
    })

  function press(event: PointerEvent): void {
    const { button, clientX, clientY, pointerId, pointerType, target } = event
    // Touch and the other mouse buttons are left alone, so they start no gesture.
    if (pointerType === 'touch' || button !== 0 || !(target instanceof Element)) return
    const own = headings().find(({ heading }) => heading.contains(target))
    // What else stands in a heading has presses of its own.
    if (!own || (target.closest('button') && !target.closest('[aria-expanded]'))) return
    const gesture = new AbortController()
    // Ends with this gesture or with the whole controller, so disposing in the middle of a drag
    // also clears the ghost, the line and the dimming.
    const signal = AbortSignal.any([gesture.signal, listeners.signal])
    const { left, top } = own.heading.getBoundingClientRect()
    // Null where the groups are stacked. This picks the axis for the whole gesture.
    const column = own.heading.closest('section[data-drop-key]')
    let ghost: DragGhost | undefined
    let line: HTMLElement | undefined
    let index = groupIds().indexOf(own.id)
    signal.addEventListener('abort', () => {
      ghost?.remove()
      line?.remove()
      own.heading.style.opacity = ''
    })

    function lift(): void {
      getSelection()?.removeAllRanges()
      ghost = createDragGhost({
        card: own!.heading,
        pointerId,
        others: 0,
        grab: { x: clientX - left, y: clientY - top },
        beside: false,
        reducedMotion: true,
      })
      own!.heading.style.opacity = '0.35'
      line = document.createElement('div')
      line.className = styles.line!
      if (column) line.dataset.upright = ''
      document.body.append(line)
    }
    function follow({ clientX: x, clientY: y }: PointerEvent): void {
      // Below the threshold the press stays a plain click. A move of 3 across and 4 down is
      // exactly 5 and lifts; once lifted, coming back to the start doesn't undo it.
      if (!ghost && Math.hypot(x - clientX, y - clientY) < leastMovePx) return
      if (!ghost) lift()
      ghost!.moveTo({ x, y })
      const others = headings().filter(({ id }) => id !== own!.id)
      const boxes = new Map(others.map((each) => [each, each.heading.getBoundingClientRect()]))
      const isPassed = (box: DOMRect) => (column ? box.left + box.width / 2 < x : box.top + box.height / 2 < y)
      // Relies on `headings()` keeping the order of the groups: the last one whose middle is
      // passed is the neighbour before the gap.
      const before = others.findLast((each) => isPassed(boxes.get(each)!))
      const next = before ? others[others.indexOf(before) + 1] : others[0]
      const order = groupIds().filter((id) => id !== own!.id)
      // The index counts without the dragged group. With A, B, C, D and A dragged past C, the
      // order is B, C, D and the index 2. With no other heading drawn it is -1, which the release
      // ignores.
      index = before ? order.indexOf(before.id) + 1 : order.indexOf(next?.id ?? '')
      const [boxBefore, boxNext] = [before && boxes.get(before), next && boxes.get(next)]
      if (column) {
        // The middle of the gap: a next column at 400 puts the line at 396, and past a last column
        // ending at 640 it stands at 644.
        const edge = boxNext ? boxNext.left - columnGapPx / 2 : (boxBefore?.right ?? x) + columnGapPx / 2
        Object.assign(line!.style, { left: `${edge}px`, top: `${top}px`, height: `${column.clientHeight}px` })
      } else {
        const edge = boxNext?.top ?? root.lastElementChild?.getBoundingClientRect().bottom ?? y
        Object.assign(line!.style, { left: `${left}px`, width: '16rem', top: `${edge}px` })
      }
    }
    document.addEventListener('selectstart', (selecting) => selecting.preventDefault(), { signal })
    window.addEventListener('pointermove', follow, { capture: true, signal })
    window.addEventListener(
      'pointerup',
      () => {
        if (ghost) suppressNextClick()
        const isMoved = ghost !== undefined && index >= 0 && index !== groupIds().indexOf(own.id)
        // Ghost and line go before `onMove` can change the list.
        gesture.abort()
        if (isMoved) onMove(own.id, index)
      },
      { capture: true, signal },
    )
    window.addEventListener('pointercancel', () => gesture.abort(), { capture: true, signal })
    window.addEventListener(
      'keydown',
      (pressed) => {
        if (pressed.key !== 'Escape' || !ghost) return
        pressed.preventDefault()
        pressed.stopPropagation()
        // The release would fold the group.
        window.addEventListener('pointerup', suppressNextClick, { capture: true, once: true })
        gesture.abort()
      },
      { capture: true, signal },
    )
  }
  root.addEventListener('pointerdown', press, { signal: listeners.signal })
  return () => listeners.abort()
}
