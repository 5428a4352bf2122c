export type SheetRestState = 'resting' | 'expanded'

/** Heights in pixels. */
export interface SheetGeometry {
  rest: number
  full: number
  canExpand: boolean
}

export interface SheetVisual {
  /** Downward, in pixels. */
  translate: number
  height: number
}

export interface DragSample {
  time: number
  y: number
}

const claimDistancePx = 6
const flickPxPerMs = 0.5
/** A finger that has rested this long before it lifts has no speed. */
const velocityWindowMs = 100
/** The part of its resting height by which a sheet has to be dragged down to close. */
const dismissFraction = 1 / 3
const maxOverstretchPx = 24

export function classifyMovement(dx: number, dy: number): 'pending' | 'aborted' | 'claimed' {
  if (Math.max(Math.abs(dx), Math.abs(dy)) < claimDistancePx) return 'pending'
  return Math.abs(dy) >= Math.abs(dx) ? 'claimed' : 'aborted'
}

/** Pixels per millisecond, downward. */
export function releaseVelocity(samples: readonly DragSample[], releaseTime: number): number {
  const recent = samples.filter(({ time }) => releaseTime - time <= velocityWindowMs)
  const first = recent[0]
  const last = recent.at(-1)
  return first && last && last.time > first.time ? (last.y - first.y) / (last.time - first.time) : 0
}

export const settledHeight = (state: SheetRestState, { rest, full }: SheetGeometry): number =>
  state === 'expanded' ? full : rest

/** Above its resting height a sheet grows, below it slides away, and beyond its limit it resists. */
export function sheetVisual(state: SheetRestState, distance: number, geometry: SheetGeometry): SheetVisual {
  const wanted = settledHeight(state, geometry) - distance
  if (wanted <= geometry.rest) return { translate: geometry.rest - wanted, height: geometry.rest }
  const limit = geometry.canExpand || state === 'expanded' ? geometry.full : geometry.rest
  const beyond = Math.max(0, wanted - limit)
  const overstretch = (maxOverstretchPx * beyond) / (beyond + maxOverstretchPx * 4)
  return { translate: 0, height: Math.min(wanted, limit) + overstretch }
}

export function decideRelease(
  state: SheetRestState,
  distance: number,
  velocity: number,
  geometry: SheetGeometry,
): SheetRestState | 'dismiss' {
  const { rest, full, canExpand } = geometry
  const shown = settledHeight(state, geometry) - distance
  if (velocity >= flickPxPerMs) return shown < rest ? 'dismiss' : 'resting'
  if (velocity <= -flickPxPerMs) return canExpand && shown > rest ? 'expanded' : 'resting'
  if (shown < rest * (1 - dismissFraction)) return 'dismiss'
  return canExpand && shown > (rest + full) / 2 ? 'expanded' : 'resting'
}

/** The share of the standard duration that the rest of the way down takes. */
export const dismissalShare = (translate: number, rest: number): number =>
  Math.min(1, Math.max(0.4, (rest - translate) / Math.max(rest, 1)))
