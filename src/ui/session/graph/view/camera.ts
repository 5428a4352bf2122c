import type { GraphBounds } from '../model/layout.ts'

/** The visible part of the graph, in the layout's units. */
export interface GraphCamera {
  x: number
  y: number
  scale: number
  width: number
  height: number
}

const margin = 32
/** Free space beyond the first and last card, so that none lies under the controls in the canvas's corners. */
const overlaidPx = 120
/** The smallest scale at which cards can be read. */
export const readableScale = 0.85
export const smallestScale = 0.1

export const hasArea = ({ minX, minY, maxX, maxY }: GraphBounds): boolean => maxX > minX && maxY > minY

export const viewOf = ({ x, y, scale, width, height }: GraphCamera): GraphBounds => ({
  minX: -x / scale,
  minY: -y / scale,
  maxX: (width - x) / scale,
  maxY: (height - y) / scale,
})

export const isInside = (inner: GraphBounds, outer: GraphBounds): boolean =>
  inner.minX >= outer.minX && inner.minY >= outer.minY && inner.maxX <= outer.maxX && inner.maxY <= outer.maxY

type CanvasSize = Pick<GraphCamera, 'width' | 'height'>

const fittingScale = ({ minX, minY, maxX, maxY }: GraphBounds, { width, height }: CanvasSize): number =>
  Math.min((width - 2 * margin) / (maxX - minX), (height - 2 * margin) / (maxY - minY), 1)

/**
 * Centres the bounds and scales them down to fit, but never up. What doesn't fit at `leastScale` is shown around
 * `focus`.
 */
export function fitBounds(bounds: GraphBounds, focus: GraphBounds, size: CanvasSize, leastScale: number) {
  const scale = Math.max(fittingScale(bounds, size), leastScale)
  const place = (room: number, beyond: number, [min, max]: Range, [from, to]: Range) => {
    if ((max - min) * scale <= room) return (room - (min + max) * scale) / 2
    const centred = (room - (from + to) * scale) / 2
    return Math.min(Math.max(centred, room - beyond - max * scale), beyond - min * scale)
  }
  return {
    x: place(size.width, margin, [bounds.minX, bounds.maxX], [focus.minX, focus.maxX]),
    y: place(size.height, overlaidPx, [bounds.minY, bounds.maxY], [focus.minY, focus.maxY]),
    scale,
  }
}

type Range = [from: number, to: number]

/** Whether the camera shows the bounds as well as `fitBounds` with this least scale could. */
export function isFramed(bounds: GraphBounds, camera: GraphCamera, leastScale: number): boolean {
  const view = viewOf(camera)
  if (isInside(bounds, view)) return true
  if (fittingScale(bounds, camera) >= leastScale || Math.abs(camera.scale - leastScale) > 0.001) return false
  const fills = (from: number, to: number, min: number, max: number, beyond: number) =>
    (from <= min && to >= max) || (from >= min - beyond / leastScale - 1 && to <= max + beyond / leastScale + 1)
  return (
    fills(view.minX, view.maxX, bounds.minX, bounds.maxX, margin) &&
    fills(view.minY, view.maxY, bounds.minY, bounds.maxY, overlaidPx)
  )
}

/** The smallest move that shows the bounds; null when they are visible already. */
export function panInto(bounds: GraphBounds, camera: GraphCamera): { x: number; y: number } | null {
  const view = viewOf(camera)
  if (isInside(bounds, view)) return null
  const shift = (from: number, to: number, min: number, max: number) =>
    min < from ? from - min + margin : max > to ? to - max - margin : 0
  return {
    x: camera.x + shift(view.minX, view.maxX, bounds.minX, bounds.maxX) * camera.scale,
    y: camera.y + shift(view.minY, view.maxY, bounds.minY, bounds.maxY) * camera.scale,
  }
}

interface AutoFitFacts {
  /** The view shows something else now, such as another session or orientation. */
  keyChanged: boolean
  userMoved: boolean
  defersToSelection: boolean
  alreadyFramed: boolean
  undersized: boolean
}

export type AutoFitStep = 'record-key' | 'leave' | 'fit-explicit' | 'fit-follow'

export function decideAutoFit(facts: AutoFitFacts): AutoFitStep {
  if (facts.keyChanged) return facts.defersToSelection ? 'record-key' : 'fit-explicit'
  if (facts.userMoved || facts.defersToSelection) return 'leave'
  return facts.alreadyFramed && !facts.undersized ? 'leave' : 'fit-follow'
}

/** Whether the graph could be shown larger than it is. */
export function isUndersized(bounds: GraphBounds, camera: GraphCamera): boolean {
  return camera.scale < 1 && fittingScale(bounds, camera) > camera.scale * 1.5
}

interface FollowFacts {
  enabled: boolean
  anchor: string | null
  lastAnchor: string | null
  /** The view shows something else than when the camera last moved. */
  frameKeyChanged: boolean
  /** The anchor's bounds now, and those to which the camera last moved. */
  bounds: GraphBounds | null
  framed: GraphBounds | null
}

export type FollowStep = 'reset' | 'wait' | 'hold-new-anchor' | 'hold' | 'focus'

export function decideFollow(facts: FollowFacts): FollowStep {
  const { enabled, anchor, lastAnchor, frameKeyChanged, bounds, framed } = facts
  if (!enabled || anchor === null) return 'reset'
  if (!bounds) return 'wait'
  // Following was only just switched on: the camera stays where the person looks until something moves.
  if (lastAnchor === null && !frameKeyChanged) return 'hold-new-anchor'
  const hasMoved = !framed || framed.minX !== bounds.minX || framed.minY !== bounds.minY
  return anchor === lastAnchor && !hasMoved ? 'hold' : 'focus'
}
