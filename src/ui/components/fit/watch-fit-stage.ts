import { flushSync } from 'react-dom'
import { measureFitRows } from './measure-row.ts'
import { chooseFitStage } from './width-model.ts'

interface WatchedRow {
  element: Element
  maxStage: number
  publish: (stage: number) => void
  observe: (elements: readonly Element[]) => void
}

/** The rows of the whole page are measured together: a list of them costs no more layouts than one. */
const staleRows = new Set<WatchedRow>()
let frame: number | undefined

function measureStaleRows() {
  const rows = [...staleRows]
  staleRows.clear()
  if (rows.length === 0) return
  const measurements = measureFitRows(rows.map(({ element }) => element))
  flushSync(() => {
    for (const [index, row] of rows.entries()) {
      const measured = measurements[index]
      if (!measured) continue
      row.observe(measured.observe)
      row.publish(chooseFitStage(measured.tree, measured.available, row.maxStage))
    }
  })
}

/** Not at once: a stage changes sizes, which the browser reports as a fault while it is telling of sizes. */
function measureNextFrame(row: WatchedRow) {
  staleRows.add(row)
  frame ??= requestAnimationFrame(() => {
    frame = undefined
    measureStaleRows()
  })
}

/** Reports the row's stage before its first paint and after every change of its room or content. */
export function watchFitStage(element: Element, maxStage: number, onStage: (stage: number) => void): () => void {
  const sizes = new ResizeObserver(() => measureNextFrame(row))
  // Text that is cut off, and a part that is new, change no size that is observed.
  const content = new MutationObserver(() => measureNextFrame(row))
  let observed = new Set([element])

  const row: WatchedRow = {
    element,
    maxStage,
    publish(stage) {
      if (element.getAttribute('data-fit-stage') !== String(stage))
        element.setAttribute('data-fit-stage', String(stage))
      onStage(stage)
    },
    observe(elements) {
      // Only what differs: observing an element anew reports its size, and would measure for ever.
      const next = new Set(elements)
      for (const gone of observed) if (!next.has(gone)) sizes.unobserve(gone)
      for (const added of next) if (!observed.has(added)) sizes.observe(added)
      observed = next
    },
  }

  sizes.observe(element)
  content.observe(element, { childList: true, characterData: true, subtree: true })
  staleRows.add(row)
  queueMicrotask(measureStaleRows)
  return () => {
    staleRows.delete(row)
    sizes.disconnect()
    content.disconnect()
    element.removeAttribute('data-fit-stage')
  }
}
