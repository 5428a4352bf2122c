/*
 * Turns pointer and touch input on a bottom sheet into a single drag session that ends by settling
 * or dismissing the sheet. Pointers start a session in the drag regions and touches in scrollable
 * content outside them; both then run through `moveSheetDrag` and `endSheetDrag`. A session starts
 * unclaimed, so that a tap or a scroll can still win. The claim measures the sheet, and from then
 * on moves are drawn on it. The state object is shared with the motion code, which sets `closing`
 * and runs the animations.
 */
import {
  applySheetVisual,
  cancelSheetAnimation,
  dismissSheet,
  measureSheet,
  settleSheet,
  type SheetMotionState,
} from './sheet-motion.ts'
import {
  classifyMovement,
  decideRelease,
  releaseVelocity,
  sheetVisual,
  type DragSample,
  type SheetGeometry,
} from './sheet-physics.ts'

interface SheetDragSession {
  source: 'pointer' | 'touch'
  id: number
  startX: number
  startY: number
  /** The sheet follows from here: it doesn't jump by the way that it took to know a drag from a tap. */
  originY: number
  lastY: number
  claimed: boolean
  /**
   * Null until the claim, which is how `endSheetDrag` knows a tap that never became a drag.
   */
  geometry: SheetGeometry | null
  samples: DragSample[]
  scrollers: readonly Element[]
}

export interface SheetDragState extends SheetMotionState {
  session: SheetDragSession | null
  clickGuardTimer: ReturnType<typeof setTimeout> | undefined
}

export interface SheetDragRef {
  current: SheetDragState | null
}

const maxSamples = 12
const clickGuardMs = 300
const dragRegion = '[data-sheet-drag-region]'
/** A drag in these selects text or sets a value. */
const excluded = 'input, textarea, select, [contenteditable], [role=slider], [data-sheet-no-drag]'

function startSession(
  { source, id, scrollers }: Pick<SheetDragSession, 'source' | 'id' | 'scrollers'>,
  { clientX: startX, clientY: y }: Pick<Touch, 'clientX' | 'clientY'>,
  time: number,
): SheetDragSession {
  const samples = [{ time, y }]
  return { source, id, startX, startY: y, originY: y, lastY: y, claimed: false, geometry: null, samples, scrollers }
}

export function onSheetPointerDown(sheet: SheetDragState, event: PointerEvent): void {
  const { el } = sheet
  const { target } = event
  // A new press lifts the guard that the last drag left, so a quick tap after it counts. A drag in
  // progress keeps its guard.
  if (!sheet.session?.claimed) sheet.suppressClick = false
  if (!el || sheet.closing || !event.isPrimary || el.dataset.state === 'closed') return
  if (event.pointerType === 'mouse' && event.button !== 0) return
  // Outside a drag region `closest` gives null, and `contains(null)` is false, so the press is
  // ignored. Buttons aren't among the excluded elements: a drag may begin on one in the header.
  if (!(target instanceof Element) || target.closest(excluded) || !el.contains(target.closest(dragRegion))) return
  cancelSheetAnimation(sheet)
  sheet.session = startSession({ source: 'pointer', id: event.pointerId, scrollers: [] }, event, event.timeStamp)
}

function onSheetTouchStart(sheet: SheetDragState, { touches, target, timeStamp }: TouchEvent) {
  const { el, session } = sheet
  if (!el || sheet.closing) return
  const touch = touches[0]
  if (!touch || touches.length !== 1) {
    // A second finger ends the drag as cancelled, at the last known height, and the sheet returns
    // to the state it had.
    if (session?.source === 'touch') endSheetDrag(sheet, session.lastY, timeStamp, true)
    return
  }
  // Touches in a drag region also raise pointer events, and those handle them; a second session
  // here would compete with that one.
  if (!(target instanceof Element) || target.closest(`${dragRegion}, ${excluded}`)) return
  const scrollers = listScrollers(target, el)
  // If any scroller around the finger is away from its top, the gesture stays a scroll. All of
  // them have to be at zero for a pull.
  if (scrollers.length === 0 || scrollers.some(({ scrollTop }) => scrollTop > 0)) return
  sheet.session = startSession({ source: 'touch', id: touch.identifier, scrollers }, touch, timeStamp)
}

function listScrollers(target: Element, el: Element): Element[] {
  const scrollers: Element[] = []
  for (let inner: Element | null = target; inner && inner !== el; inner = inner.parentElement) {
    if (['auto', 'scroll'].includes(getComputedStyle(inner).overflowY)) scrollers.push(inner)
  }
  return scrollers
}

/** Answers whether the sheet has taken the move. */
export function moveSheetDrag(sheet: SheetDragState, x: number, y: number, time: number): boolean {
  const { el, session } = sheet
  if (!el || !session) return false
  session.lastY = y
  session.samples = [...session.samples, { time, y }].slice(-maxSamples)
  if (!session.claimed) {
    const movement = classifyMovement(x - session.startX, y - session.startY)
    if (movement === 'pending') return false
    // In content, an upward move belongs to the browser's scrolling. Dropping the session means
    // that this touch can't pull the sheet later, even if it turns downward again.
    if (movement === 'aborted' || (session.source === 'touch' && y < session.startY)) {
      sheet.session = null
      return false
    }
    claim(sheet, el, session)
  }
  if (!session.geometry) return false
  applySheetVisual(el, sheetVisual(sheet.state, y - session.originY, session.geometry))
  return true
}

function claim(sheet: SheetDragState, el: HTMLElement, session: SheetDragSession) {
  cancelSheetAnimation(sheet)
  // Running CSS animations override inline styles, so one left alive would hide what
  // `applySheetVisual` writes.
  for (const animation of el.getAnimations()) animation.cancel()
  session.claimed = true
  // The distance counts from here. Pressed at 500 and claimed at 520, the sheet hasn't moved yet;
  // at 660 it is 140 down, not 160.
  session.originY = session.lastY
  session.geometry = measureSheet(el)
  sheet.suppressClick = true
  // The timer of an earlier drag could otherwise lift the guard in the middle of this one.
  clearTimeout(sheet.clickGuardTimer)
  // Touch events keep going to the element they started on, so only a pointer needs capturing.
  if (session.source !== 'pointer') return
  try {
    el.setPointerCapture(session.id)
  } catch {
    // The pointer is up already, and its release is on the way.
  }
}

export function endSheetDrag(sheet: SheetDragState, y: number, time: number, isCancelled: boolean): void {
  const { session, state } = sheet
  sheet.session = null
  if (!session?.geometry || !sheet.el) return
  const { geometry } = session
  // The click comes after the release, so the guard outlasts it for a moment. The timer also
  // clears it when no click follows.
  sheet.clickGuardTimer = setTimeout(() => (sheet.suppressClick = false), clickGuardMs)
  const distance = y - session.originY
  const visual = sheetVisual(state, distance, geometry)
  // With a resting height of 300, a slow release 140 down leaves 160 showing, under two thirds
  // (200), and dismisses; 60 down leaves 240 and settles. A cancelled drag ignores both distance
  // and speed.
  const next = isCancelled ? state : decideRelease(state, distance, releaseVelocity(session.samples, time), geometry)
  if (next === 'dismiss') dismissSheet(sheet, visual, geometry)
  else settleSheet(sheet, next, visual, geometry)
}

/** Makes the sheet's state, and lets a finger pull the sheet down by content that is scrolled to its top. */
export function attachSheetTouchGestures(el: HTMLElement, ref: SheetDragRef): () => void {
  const sheet: SheetDragState = {
    el,
    session: null,
    state: 'resting',
    animation: null,
    closing: false,
    suppressClick: false,
    clickGuardTimer: undefined,
  }
  ref.current = sheet
  const findTouch = ({ changedTouches }: TouchEvent) =>
    [...changedTouches].find(({ identifier }) => sheet.session?.source === 'touch' && sheet.session.id === identifier)
  const move = (event: TouchEvent) => {
    const touch = findTouch(event)
    // Once the sheet has taken the move, the content must not scroll as well, hence the
    // non-passive listener below. A move that the browser is already scrolling with can't be
    // cancelled.
    if (touch && moveSheetDrag(sheet, touch.clientX, touch.clientY, event.timeStamp) && event.cancelable) {
      event.preventDefault()
    }
  }
  const end = (event: TouchEvent) => {
    const touch = findTouch(event)
    if (touch) endSheetDrag(sheet, touch.clientY, event.timeStamp, event.type === 'touchcancel')
  }

  const listeners = new AbortController()
  const passive = { passive: true, signal: listeners.signal }
  el.addEventListener('touchstart', (event) => onSheetTouchStart(sheet, event), passive)
  el.addEventListener('touchmove', move, { passive: false, signal: listeners.signal })
  el.addEventListener('touchend', end, passive)
  el.addEventListener('touchcancel', end, passive)
  return () => {
    listeners.abort()
    clearTimeout(sheet.clickGuardTimer)
    cancelSheetAnimation(sheet)
    sheet.el = null
    // A later attachment may have put its own state in the ref, and that one has to stay.
    if (ref.current === sheet) ref.current = null
  }
}

/** Every gesture of a bottom sheet; for the `ref` of its panel. */
export function attachSheetGestures(el: HTMLElement | null): (() => void) | undefined {
  if (!el) return undefined
  const ref: SheetDragRef = { current: null }
  const detachTouches = attachSheetTouchGestures(el, ref)
  const follow = (event: PointerEvent) => {
    const sheet = ref.current
    // A finger in the content raises pointer events too; the check of the source keeps them from
    // driving a touch session twice.
    if (sheet?.session?.source !== 'pointer' || sheet.session.id !== event.pointerId) return
    if (event.type === 'pointermove') moveSheetDrag(sheet, event.clientX, event.clientY, event.timeStamp)
    else if (event.type === 'pointerup') endSheetDrag(sheet, event.clientY, event.timeStamp, false)
    else endSheetDrag(sheet, sheet.session.lastY, event.timeStamp, true)
  }
  const guardClick = (event: MouseEvent) => {
    // `finishDismissal` clears this flag before it presses the close button; otherwise that press
    // would be swallowed here.
    if (!ref.current?.suppressClick) return
    event.preventDefault()
    event.stopPropagation()
  }

  const listeners = new AbortController()
  const { signal } = listeners
  el.addEventListener('pointerdown', (event) => ref.current && onSheetPointerDown(ref.current, event), { signal })
  // In the capture phase the guard runs before the click reaches the button on which the drag
  // began.
  el.addEventListener('click', guardClick, { capture: true, signal })
  // On the document: a quick mouse has left the sheet before the sheet captures it.
  for (const type of ['pointermove', 'pointerup', 'pointercancel'] as const) {
    document.addEventListener(type, follow, { signal })
  }
  return () => {
    listeners.abort()
    detachTouches()
  }
}
