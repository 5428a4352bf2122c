import { findFocusedElement } from '../primitives/layers/focused-element.ts'
import './keyboard-viewport.css'

interface ViewportSnapshot {
  /** The layout viewport's height without a keyboard. */
  restHeight: number
  visualHeight: number
  pageTop: number
  scale: number
  editableFocused: boolean
  /** The keyboard's height the last time, while it is expected again. */
  anticipatedInset: number | undefined
}

const zoomTolerance = 0.01
/** A browser's own bars take less. */
const leastKeyboardPx = 120
const anticipationTolerancePx = 48
/** The keyboard comes for a focus that follows a touch, and this soon. */
const touchToKeyboardMs = 1000

const inputsWithoutKeyboard = new Set(['button', 'checkbox', 'radio', 'range', 'submit', 'reset', 'file'])

function isEditable(element: EventTarget | null | undefined): boolean {
  if (element instanceof HTMLInputElement) return !inputsWithoutKeyboard.has(element.type)
  if (element instanceof HTMLTextAreaElement || element instanceof HTMLSelectElement) return true
  return element instanceof HTMLElement && element.isContentEditable
}

const isTyping = ({ scale, editableFocused }: ViewportSnapshot) =>
  editableFocused && Math.abs(scale - 1) <= zoomTolerance

const isKeyboardOpen = (snapshot: ViewportSnapshot) =>
  isTyping(snapshot) && snapshot.restHeight - snapshot.visualHeight >= leastKeyboardPx

function findFrame(snapshot: ViewportSnapshot): { height: number; top: number } | undefined {
  const { restHeight, visualHeight, pageTop, anticipatedInset } = snapshot
  const top = Math.round(pageTop)
  // Making room before the keyboard is up keeps the browser from scrolling the whole page to the field.
  if (isTyping(snapshot) && anticipatedInset !== undefined) return { height: restHeight - anticipatedInset, top }
  return isKeyboardOpen(snapshot) ? { height: Math.round(visualHeight), top } : undefined
}

/** Keeps `--keyboard-viewport-height` and `--keyboard-viewport-top` on the root while the on-screen keyboard is up. */
export function installKeyboardViewportVariables(): () => void {
  const viewport = window.visualViewport
  if (!viewport) return () => {}
  const root = document.documentElement
  const insetByWidth = new Map<number, number>()
  let anticipation: { width: number; inset: number } | undefined
  let anticipationTimer: ReturnType<typeof setTimeout> | undefined
  let layoutHeight: number | undefined
  let lastTouchAt = -Infinity
  let written: ReturnType<typeof findFrame>

  const takeSnapshot = (): ViewportSnapshot => {
    const width = window.innerWidth
    const editableFocused = isEditable(findFocusedElement())
    // Some browsers shorten the layout too while the keyboard is up.
    layoutHeight = editableFocused ? Math.max(layoutHeight ?? 0, root.clientHeight) : root.clientHeight
    const { height: visualHeight, pageTop, scale } = viewport
    // A window that a mouse makes smaller is no keyboard.
    if (Math.abs(root.clientHeight - visualHeight) < 1 && lastTouchAt === -Infinity) layoutHeight = root.clientHeight
    const snapshot = { restHeight: layoutHeight, visualHeight, pageTop, scale, editableFocused }
    if (isKeyboardOpen({ ...snapshot, anticipatedInset: undefined })) {
      insetByWidth.set(width, Math.round(layoutHeight - visualHeight))
      if (anticipation && visualHeight <= layoutHeight - anticipation.inset + anticipationTolerancePx) {
        anticipation = undefined
      }
    }
    return { ...snapshot, anticipatedInset: anticipation?.width === width ? anticipation.inset : undefined }
  }

  function write(frame: typeof written) {
    if (frame?.height === written?.height && frame?.top === written?.top) return
    written = frame
    // An empty value removes a variable.
    root.style.setProperty('--keyboard-viewport-height', frame ? `${frame.height}px` : '')
    root.style.setProperty('--keyboard-viewport-top', frame ? `${frame.top}px` : '')
    // The keyboard covers the screen's rounded corners and home bar.
    root.style.setProperty('--keyboard-safe-bottom', frame ? '0px' : '')
  }

  const update = () => write(findFrame(takeSnapshot()))

  function stopAnticipating() {
    anticipation = undefined
    clearTimeout(anticipationTimer)
    update()
  }

  function anticipate(event: Event) {
    const width = window.innerWidth
    const inset = insetByWidth.get(width)
    const followsTouch = event.timeStamp - lastTouchAt <= touchToKeyboardMs
    if (inset !== undefined && followsTouch && isEditable(event.composedPath()[0])) {
      anticipation = { width, inset }
      clearTimeout(anticipationTimer)
      // With a real keyboard attached, none comes.
      anticipationTimer = setTimeout(stopAnticipating, touchToKeyboardMs)
    }
    update()
  }

  const listeners = new AbortController()
  const { signal } = listeners
  viewport.addEventListener('resize', update, { signal })
  viewport.addEventListener('scroll', update, { signal })
  window.addEventListener('scroll', update, { signal })
  window.addEventListener('pageshow', update, { signal })
  window.addEventListener(
    'orientationchange',
    () => {
      layoutHeight = undefined
      update()
    },
    { signal },
  )
  document.addEventListener(
    'pointerdown',
    ({ pointerType, timeStamp }) => {
      lastTouchAt = pointerType === 'mouse' ? -Infinity : timeStamp
      update()
    },
    { capture: true, passive: true, signal },
  )
  document.addEventListener('focusin', anticipate, { signal })
  document.addEventListener('mousedown', anticipate, { capture: true, signal })
  document.addEventListener('focusout', stopAnticipating, { signal })
  document.addEventListener('visibilitychange', () => document.hidden && stopAnticipating(), { signal })
  update()

  return () => {
    listeners.abort()
    anticipation = undefined
    clearTimeout(anticipationTimer)
    write(undefined)
  }
}
