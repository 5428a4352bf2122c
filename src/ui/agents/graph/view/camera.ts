import type { GraphBounds } from '../model/layout.ts'

/** Where the camera looks, in the units of the layout. */
export interface GraphCamera {
  x: number
  y: number
  scale: number
  width: number
  height: number
}

const margin = 32
const smallestScale = 0.25

export const hasArea = ({ minX, minY, maxX, maxY }: GraphBounds): boolean => maxX > minX && maxY > minY

export const viewOf = ({ x, y, scale, width, height }: GraphCamera): GraphBounds => ({
  minX: -x / scale,
  minY: -y / scale,
  maxX: (width - x) / scale,
  maxY: (height - y) / scale,
})

export const isInside = (inner: GraphBounds, outer: GraphBounds): boolean =>
  inner.minX >= outer.minX && inner.minY >= outer.minY && inner.maxX <= outer.maxX && inner.maxY <= outer.maxY

/** All of the bounds in the middle, as large as they fit and never enlarged. A wide graph begins at its root. */
export function fitBounds(bounds: GraphBounds, { width, height }: Pick<GraphCamera, 'width' | 'height'>) {
  const [w, h] = [bounds.maxX - bounds.minX, bounds.maxY - bounds.minY]
  const fitting = Math.min((width - 2 * margin) / w, (height - 2 * margin) / h, 1)
  const scale = Math.max(fitting, smallestScale)
  const place = (size: number, length: number, start: number) =>
    (length * scale > size ? margin : (size - length * scale) / 2) - start * scale
  return { x: place(width, w, bounds.minX), y: place(height, h, bounds.minY), scale }
}

/** The least way to move that shows the bounds; null when they are seen already. */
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
  /** The view shows something else, such as another session or orientation. */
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

/** The graph takes up so little of the view that it could be shown larger. */
export function isUndersized(bounds: GraphBounds, camera: GraphCamera): boolean {
  return camera.scale < 1 && fitBounds(bounds, camera).scale > camera.scale * 1.5
}

interface FollowFacts {
  enabled: boolean
  anchor: string | null
  lastAnchor: string | null
  /** Another key means that the view itself has changed. */
  frameKeyChanged: boolean
  /** Where the anchor stands, and where it stood when the camera last went there. */
  bounds: GraphBounds | null
  framed: GraphBounds | null
}

export type FollowStep = 'reset' | 'wait' | 'hold-new-anchor' | 'hold' | 'focus'

export function decideFollow(facts: FollowFacts): FollowStep {
  const { enabled, anchor, lastAnchor, frameKeyChanged, bounds, framed } = facts
  if (!enabled || anchor === null) return 'reset'
  if (!bounds) return 'wait'
  // Switched on a moment ago: the person looks where they want to, until something moves.
  if (lastAnchor === null && !frameKeyChanged) return 'hold-new-anchor'
  const hasMoved = !framed || framed.minX !== bounds.minX || framed.minY !== bounds.minY
  return anchor === lastAnchor && !hasMoved ? 'hold' : 'focus'
}
