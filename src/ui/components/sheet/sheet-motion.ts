/* What the drag does to the sheet's element. The inline `height`, `max-height` and `transform` are this file's. */
import { readStyleDurationMs } from '../primitives/style-duration.ts'
import {
  dismissalShare,
  settledHeight,
  type SheetGeometry,
  type SheetRestState,
  type SheetVisual,
} from './sheet-physics.ts'

export interface SheetMotionState {
  el: HTMLElement | null
  state: SheetRestState
  animation: Animation | null
  /** From the start of a dismissal until the sheet closes or comes back. */
  closing: boolean
  suppressClick: boolean
}

/** Tells the style sheet that the sheet is off the screen already, and needs no closing animation. */
const dismissedAttribute = 'data-sheet-dismissed'
/** Less than this is not worth a second height. */
const leastExpansionPx = 24

const isMotionReduced = () => matchMedia('(prefers-reduced-motion: reduce)').matches

const standardTiming = (share = 1): KeyframeAnimationOptions => ({
  duration: readStyleDurationMs('--duration-slow', 260) * share,
  easing: getComputedStyle(document.documentElement).getPropertyValue('--ease-out') || 'ease-out',
})

const offset = (pixels: number) => `translateY(${pixels}px)`

function setExpanded({ style }: HTMLElement, isExpanded: boolean) {
  style.height = isExpanded ? 'var(--sheet-full-height)' : ''
  style.maxHeight = isExpanded ? 'none' : ''
}

export function measureSheet(el: HTMLElement): SheetGeometry {
  const { height, maxHeight } = el.style
  // At its natural height nothing in the sheet has to scroll, and the browser would forget how far it was.
  const scrolled = [...el.querySelectorAll('*')].flatMap((inner) =>
    inner.scrollTop > 0 ? [{ inner, top: inner.scrollTop }] : [],
  )
  setExpanded(el, false)
  const rest = el.offsetHeight
  Object.assign(el.style, { height: 'auto', maxHeight: 'none' })
  const natural = el.offsetHeight
  setExpanded(el, true)
  const full = el.offsetHeight
  Object.assign(el.style, { height, maxHeight })
  for (const { inner, top } of scrolled) inner.scrollTop = top
  return { rest, full, canExpand: Math.min(natural, full) - rest >= leastExpansionPx }
}

export function applySheetVisual({ style }: HTMLElement, { translate, height }: SheetVisual): void {
  Object.assign(style, { transform: offset(translate), height: `${height}px`, maxHeight: 'none' })
}

export function cancelSheetAnimation(sheet: SheetMotionState): void {
  sheet.animation?.cancel()
  sheet.animation = null
}

function placeAtRest(sheet: SheetMotionState, el: HTMLElement) {
  el.toggleAttribute('data-expanded', sheet.state === 'expanded')
  el.style.transform = ''
  setExpanded(el, sheet.state === 'expanded')
}

export function settleSheet(
  sheet: SheetMotionState,
  state: SheetRestState,
  from: SheetVisual,
  geometry: SheetGeometry,
): void {
  const { el } = sheet
  if (!el) return
  sheet.state = state
  placeAtRest(sheet, el)
  const height = settledHeight(state, geometry)
  if (isMotionReduced() || (from.translate === 0 && from.height === height)) return
  const heights = from.height !== height && { height: [`${from.height}px`, `${height}px`], maxHeight: ['none', 'none'] }
  sheet.animation = el.animate({ transform: [offset(from.translate), offset(0)], ...heights }, standardTiming())
}

export function dismissSheet(sheet: SheetMotionState, from: SheetVisual, { rest }: SheetGeometry): void {
  const { el } = sheet
  if (!el) return
  sheet.closing = true
  if (isMotionReduced()) return finishDismissal(sheet, el)
  sheet.animation = el.animate(
    { transform: [offset(from.translate), offset(el.offsetHeight)] },
    { ...standardTiming(dismissalShare(from.translate, rest)), fill: 'forwards' },
  )
  sheet.animation.addEventListener('finish', () => finishDismissal(sheet, el))
}

/** Only the sheet's owner can close it. One that keeps it open gets it back on the screen. */
function finishDismissal(sheet: SheetMotionState, el: HTMLElement) {
  sheet.suppressClick = false
  el.setAttribute(dismissedAttribute, '')
  el.querySelector<HTMLElement>('[data-sheet-close]')?.click()
  requestAnimationFrame(() => {
    if (!el.isConnected || el.dataset.state !== 'open') return
    sheet.closing = false
    el.removeAttribute(dismissedAttribute)
    cancelSheetAnimation(sheet)
    placeAtRest(sheet, el)
    if (isMotionReduced()) return
    sheet.animation = el.animate({ transform: [offset(el.offsetHeight), offset(0)] }, standardTiming())
  })
}
