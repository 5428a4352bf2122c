/*
 * Holds one selection as positions in a document rather than as browser ranges, so it can span
 * rows that aren't drawn. Presses, drags and keys on the attached surface end in `set`, which
 * repaints the highlight and then tells the listeners. A copy takes its text from the document's
 * model and loads the rest first when the model lacks some of it. The handlers rely on `attached`,
 * so they listen just between `attach` and the function it answers, while the selection itself
 * outlives both.
 */
import { copyWithHiddenTextarea, hasClipboard } from '#ui/components/primitives/clipboard/clipboard.ts'
import { matchesCombo } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { listen } from '#ui/foundation/helpers/dom-elements.ts'
import {
  comparePositions,
  documentOf,
  isSameDocument,
  orderSelection,
  type CodePosition,
  type CodeSelection,
  type DocumentReference,
} from '../code-documents.ts'
import {
  drawnLinesOf,
  drawnText,
  isInCodeText,
  lineOn,
  lineRange,
  positionAtPoint,
  positionAtPointInDoc,
} from '../rows/drawn-lines.ts'
import type { SelectionSurface } from '../selection-surface.ts'
import { codeHighlights, paintCode } from './code-highlights.ts'
import { copyTextOf, wordRangeAt } from './copy-text.ts'

/** `load`: the rest of the text couldn't be read. */
export type CopyFailure = 'load' | 'clipboard'

/** What is selected in a view of code, where the browser's own selection ends at each file and at what isn't drawn. */
export interface CodeSelectionController {
  /** Answers the function that ends it. */
  attach: (surface: SelectionSurface, onCopyFailed: (reason: CopyFailure) => void) => () => void
  current: () => CodeSelection | undefined
  set: (selection: CodeSelection | undefined) => void
  /** Copies what is selected, as the keys for it do. */
  copy: () => void
  /** What a copy writes while nothing is selected. */
  setCopyFallback: (fallback: (() => string) | undefined) => void
  onChange: (listener: () => void) => () => void
}

/**
 * Exists from a press on code until one of the endings in `attach`; without it `onDrag` and
 * `extendTo` do nothing.
 */
interface Press {
  pointerId: number
  doc: DocumentReference
  /** What stays selected while the person drags on: a word, a line, or one place. */
  base: { start: CodePosition; end: CodePosition }
  unit: 'character' | 'word' | 'line'
}

/**
 * `scrollTop` can be a fraction while the heights are rounded, so the end counts as reached
 * slightly early.
 */
const edgeTolerancePx = 2

export function createCodeSelection(): CodeSelectionController {
  let attached: { surface: SelectionSurface; onCopyFailed: (reason: CopyFailure) => void } | undefined
  let selection: CodeSelection | undefined
  let fallback: (() => string) | undefined
  let press: Press | undefined
  // Numbers the copies as they begin, so that one that fails late stays silent once a newer one
  // has begun.
  let copies = 0
  // The key for this controller's ranges in `paintCode`, which keeps them apart from those of
  // other views.
  const owner = {}
  const changes = new ListenerSet<void>()

  const modelOf = (doc: DocumentReference) => documentOf(attached?.surface.documents(doc.itemId), doc.side)

  // Covers drawn rows alone, so it has to run again whenever the rows change. With nothing to show
  // it still passes an empty list, which clears what was painted before.
  function paint() {
    const ranges: StaticRange[] = []
    const host = selection && attached?.surface.hosts().find(({ itemId }) => itemId === selection?.doc.itemId)
    // Whoever edits the text has the editor's own selection there.
    if (
      selection &&
      host &&
      !attached?.surface.armedEditor(host.itemId) &&
      comparePositions(selection.anchor, selection.active) !== 0
    ) {
      const { doc } = selection
      const { start, end } = orderSelection(selection)
      const model = modelOf(doc)
      for (const drawn of drawnLinesOf(host)) {
        const line = lineOn(drawn, doc)
        if (line === undefined || line < start.line || line > end.line) continue
        // A line the model doesn't hold is measured by its drawn text. Columns are cut to that
        // length because a selection may end at Infinity, which no range accepts.
        const { length } = model?.lineText(line) ?? drawnText(drawn.element)
        const from = line === start.line ? Math.min(start.column, length) : 0
        const to = line === end.line ? Math.min(end.column, length) : length
        if (from < to) ranges.push(lineRange(drawn.element, from, to))
      }
    }
    paintCode(codeHighlights.selection, owner, ranges)
  }

  function set(next: CodeSelection | undefined) {
    selection = next
    paint()
    changes.call()
  }

  /** Grows a place to the word or the line around it. */
  function unitAt(doc: DocumentReference, position: CodePosition, unit: Press['unit']) {
    if (unit === 'character') return { start: position, end: position }
    const text = modelOf(doc)?.lineText(position.line) ?? ''
    const { start, end } = unit === 'word' ? wordRangeAt(text, position.column) : { start: 0, end: text.length }
    return { start: { ...position, column: start }, end: { ...position, column: end } }
  }

  // Keeps the base selected whichever way the drag goes, by anchoring at its far edge. With a word
  // at columns 4 to 10 as the base, reaching a word at 0 to 3 gives anchor 10 and active 0, and
  // reaching one at 12 to 15 gives anchor 4 and active 15.
  function extendTo(position: CodePosition) {
    if (!press) return
    const { doc, base, unit } = press
    const reached = unitAt(doc, position, unit)
    const isBefore = comparePositions(reached.start, base.start) < 0
    set(
      isBefore
        ? { doc, anchor: base.end, active: reached.start }
        : { doc, anchor: base.start, active: comparePositions(reached.end, base.end) > 0 ? reached.end : base.end },
    )
  }

  function onPress(event: PointerEvent) {
    const { surface } = attached!
    // With Control, a Mac opens the menu for what is selected.
    if (event.button !== 0 || event.ctrlKey || !event.isPrimary || event.pointerType === 'touch') return
    const hosts = surface.hosts()
    const path = event.composedPath()
    const inCode = isInCodeText(path)
    const host = hosts.find(({ element }) => path.includes(element))
    // An item that is being edited keeps its presses for the editor.
    if (!host || !inCode || surface.armedEditor(host.itemId)) return
    const hit = positionAtPoint([host], event.clientX, event.clientY)
    if (!hit) return

    // `onCopy` steps aside while the browser has a selection of its own, so none may start here
    // and an older one has to go.
    event.preventDefault()
    getSelection()?.removeAllRanges()
    // The capture keeps the moves coming to the root when the pointer has left it, which is what
    // lets `onDrag` scroll past an edge.
    surface.root.setPointerCapture(event.pointerId)
    surface.root.focus({ preventScroll: true })
    const { doc, position } = hit
    // With Shift the old anchor stays and the press sets the other end, but only within one
    // document. Such a press goes by characters and isn't counted as a click.
    const extended = event.shiftKey && selection && isSameDocument(selection.doc, doc) ? selection.anchor : undefined
    // The count is capped at 3, so a fourth quick click still selects the line.
    const unit = extended ? 'character' : (clickUnits[Math.min(clicksOf(event), 3) - 1] ?? 'character')
    press = { pointerId: event.pointerId, doc, unit, base: unitAt(doc, extended ?? position, unit) }
    extendTo(position)
  }

  // An infinite time ago, so the first press is never taken for a repeated one.
  let lastClick = { time: -Infinity, x: 0, y: 0, count: 0 }
  /** A press says nothing of the presses before it. */
  function clicksOf({ timeStamp, clientX: x, clientY: y }: PointerEvent): number {
    // Each press is measured against the one just before it: clicks at 0, 300 and 600 ms in one
    // place count 1, 2, 3, though the third is 600 ms after the first.
    const isRepeated = timeStamp - lastClick.time < 400 && Math.hypot(x - lastClick.x, y - lastClick.y) < 5
    lastClick = { time: timeStamp, x, y, count: isRepeated ? lastClick.count + 1 : 1 }
    return lastClick.count
  }

  function onDrag({ pointerId, clientX, clientY }: Pick<PointerEvent, 'pointerId' | 'clientX' | 'clientY'>) {
    if (press?.pointerId !== pointerId) return
    const { surface } = attached!
    const { scroller } = surface
    let y = clientY
    if (scroller) {
      const { top, bottom } = scroller.getBoundingClientRect()
      const isAtEnd = scroller.scrollTop + scroller.clientHeight >= scroller.scrollHeight - edgeTolerancePx
      // With nothing left to scroll, a drag past the edge takes in the pressed document up to its
      // start, or below up to its end.
      if (y < top && scroller.scrollTop <= 0) return extendTo({ line: 1, column: 0 })
      if (y > bottom && isAtEnd) return extendTo(endOf(press.doc))
      // Each move scrolls by half the distance past the edge, so 40 pixels below it scroll by 20.
      if (y < top || y > bottom) scroller.scrollBy(0, (y < top ? y - top : y - bottom) / 2)
      // One pixel inside the edge, so that the place is looked up within what the view shows.
      y = Math.min(Math.max(y, top + 1), bottom - 1)
    }
    const position = positionAtPointInDoc(surface.hosts(), press.doc, clientX, y)
    if (position) extendTo(position)
  }

  /** All of the file that the person works in, or reads. */
  function onKey(event: KeyboardEvent) {
    if (!matchesCombo(event, 'Mod+A') || event.defaultPrevented || isTyping(event)) return
    const { surface } = attached!
    const doc = selection?.doc ?? topmostDocument(surface)
    // Without a range, or while the item is edited, the event isn't cancelled and the key keeps
    // its usual effect.
    const range = doc && !surface.armedEditor(doc.itemId) && surface.wholeRange(doc)
    if (!range) return
    event.preventDefault()
    set({ doc, anchor: range.start, active: range.end })
  }

  // Infinity stands for an end that isn't known yet: `paint` cuts it to the drawn lines, and
  // `copyTextOf` asks for the full text.
  function endOf(doc: DocumentReference): CodePosition {
    const model = modelOf(doc)
    const line = model?.lineCount ?? Infinity
    return { line, column: model?.lineText(line)?.length ?? Infinity }
  }

  // Data can be put on the event only while it is being handled, so a text that is held is written
  // here at once, and one that must be loaded goes through `copyLater`.
  function onCopy(event: ClipboardEvent) {
    const { surface, onCopyFailed } = attached!
    if (!surface.root.contains(document.activeElement) || isTyping(event) || !getSelection()?.isCollapsed) return
    const write = (text: string) => {
      event.clipboardData?.setData('text/plain', text)
      event.preventDefault()
    }
    const copied = selection
    if (!copied) {
      if (fallback) write(fallback())
      return
    }
    const model = modelOf(copied.doc)
    if (!model) return
    const copy = ++copies
    const result = copyTextOf(orderSelection(copied), model)
    if ('text' in result) return write(result.text)
    // Cancelled before there is a text, because the browser decides on its own copy as soon as the
    // handlers are done.
    event.preventDefault()
    void copyLater(copied).then((failure) => failure && copy === copies && onCopyFailed(failure))
  }

  // There is no copy event to fill here, so even a text that is held goes through `copyLater`.
  async function copySelected() {
    const copy = ++copies
    const failure = selection && (await copyLater(selection))
    if (failure && copy === copies) attached?.onCopyFailed(failure)
  }

  // Answers what failed, or nothing on success. `failure` turns from 'load' to 'clipboard' once
  // the text is whole, so the `catch` below can tell the two apart.
  async function copyLater(copied: CodeSelection): Promise<CopyFailure | undefined> {
    let failure: CopyFailure = 'load'
    const read = () => {
      const model = modelOf(copied.doc)
      const result = model && copyTextOf(orderSelection(copied), model)
      return result && 'text' in result ? result.text : undefined
    }
    // Loads only if the first read falls short. Both reads use the selection passed in, so a later
    // change of it doesn't alter the copy.
    const text = (async () => {
      if (read() === undefined) await attached?.surface.loadFullText(copied.doc)
      const whole = read()
      // The rejection reaches the clipboard item, so a text with holes isn't written.
      if (whole === undefined) throw new Error('The text is still not whole')
      failure = 'clipboard'
      return new Blob([whole], { type: 'text/plain' })
    })()
    try {
      // Without that API the text is awaited first; `failure` reads 'clipboard' by the time the
      // textarea is tried.
      if (!hasClipboard()) return copyWithHiddenTextarea(await (await text).text()) ? undefined : failure
      // Given at once, the browser still counts it to the person's key press when the text comes.
      await navigator.clipboard.write([new ClipboardItem({ 'text/plain': text })])
      return undefined
    } catch {
      // The write can fail before the text has settled. Waiting lets `failure` take its last value
      // and handles a rejection of the text itself.
      await text.catch(() => {})
      return failure
    }
  }

  return {
    current: () => selection,
    set,
    copy: () => void copySelected(),
    setCopyFallback: (next) => void (fallback = next),
    onChange: (listener) => changes.add(listener),
    attach(surface, onCopyFailed) {
      attached = { surface, onCopyFailed }
      const { root } = surface
      const endPress = () => void (press = undefined)
      // Heard on the document in the capture phase, so a press also ends when it is released
      // elsewhere or an inner handler stops the event.
      const endings = ['pointerup', 'pointercancel', 'contextmenu', 'keydown'] as const
      const stops = [
        listen(root, 'pointerdown', onPress, true),
        listen(root, 'pointermove', onDrag),
        listen(root, 'lostpointercapture', endPress),
        ...endings.map((type) => listen(document, type, endPress, true)),
        listen(root, 'keydown', onKey),
        listen(document, 'copy', onCopy),
        surface.onRowsChanged(paint),
      ]
      // A selection kept from an earlier surface shows at once on this one.
      paint()
      return () => {
        for (const stop of stops) stop()
        endPress()
        paintCode(codeHighlights.selection, owner, [])
        attached = undefined
      }
    },
  }
}

/** What is selected in the file that the person types into. */
export function selectionInEditor(surface: SelectionSurface): CodeSelection | undefined {
  // While the focus is inside a shadow root, the document names the element that hosts it.
  const focused = document.activeElement
  const host = focused && surface.hosts().find(({ element }) => element === focused)
  const range = host && surface.armedEditor(host.itemId)?.selection()
  if (!range) return undefined
  const side = surface.documents(host.itemId)?.kind === 'file' ? 'file' : 'new'
  return { doc: { itemId: host.itemId, side }, anchor: range.start, active: range.end }
}

/** Leads from the editor to the code around it, where the keys go on from the line that was edited. */
export function leaveEditor(surface: SelectionSurface, selection: CodeSelectionController): void {
  // Read before the focus moves, since it is found by the focused element. The selection then
  // shrinks to its active end.
  const typed = selectionInEditor(surface)
  if (typed) selection.set({ ...typed, anchor: typed.active })
  surface.root.focus({ preventScroll: true })
}

/**
 * Picks the first host whose bottom edge is below the top of the view, so a file counts even when
 * its head has scrolled away. Without a scroller or such a host it is the first one drawn. Items
 * that are being edited or aren't in the order are passed over.
 */
export function topmostDocument(surface: SelectionSurface): DocumentReference | undefined {
  const order = new Set(surface.itemOrder())
  const top = surface.scroller?.getBoundingClientRect().top
  const shown = surface.hosts().flatMap(({ itemId, element }) => {
    const documents = order.has(itemId) && !surface.armedEditor(itemId) ? surface.documents(itemId) : undefined
    if (!documents) return []
    const doc: DocumentReference = { itemId, side: documents.kind === 'diff' ? 'new' : 'file' }
    return [{ doc, bottom: element.getBoundingClientRect().bottom }]
  })
  return (shown.find(({ bottom }) => top !== undefined && bottom > top) ?? shown[0])?.doc
}

const clickUnits = ['character', 'word', 'line'] as const

/** A field copies its own text. */
function isTyping(event: Event): boolean {
  // The path begins at the innermost element, where `event.target` would name just the host of an
  // open shadow root.
  const [target] = event.composedPath()
  return target instanceof HTMLElement && (target.isContentEditable || /^(?:INPUT|TEXTAREA)$/.test(target.tagName))
}
