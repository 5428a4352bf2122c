const fullTurn = 2 * Math.PI

interface OrbitBody {
  /** How far the bodies are from the centre, from 0 at the focus to 1 on the ellipse. */
  reach: number
  /** How far a body is ahead on its way, in radians. */
  off: number
  size: number
  op: number
}

export interface OrbitPreset {
  /** Radians per second. */
  speed: number
  rx: number
  ry: number
  /** The eccentricity of the ellipse, from 0 to below 1. */
  ecc: number
  /** How fast the ellipse itself turns, relative to `speed`. */
  turn: number
  /** The share of its size and opacity that a body keeps at the far side. */
  backScale: number
  backDim: number
  bodies: readonly [OrbitBody, OrbitBody, OrbitBody]
}

export interface OrbitPoint {
  x: number
  y: number
  /** The depth, from -1 (far) to 1 (near). */
  z: number
  scale: number
  opacity: number
}

export interface OrbitSegment {
  preset: OrbitPreset
  holdMs: number
}

/** The diameter of a dot at scale 1, in pixels. */
export const dotSize = 6

const lerp = (from: number, to: number, fraction: number) => from + (to - from) * fraction

export function blendPresets(one: OrbitPreset, other: OrbitPreset, fraction: number): OrbitPreset {
  const blend = <Numbers extends object>(from: Numbers, to: Numbers): Numbers =>
    Object.fromEntries(
      Object.entries(from).map(([name, value]) => {
        const end: unknown = to[name as keyof Numbers]
        return [name, typeof value === 'number' ? lerp(value, end as number, fraction) : value]
      }),
    ) as Numbers
  return {
    ...blend(one, other),
    bodies: one.bodies.map((body, index) => blend(body, other.bodies[index]!)) as unknown as OrbitPreset['bodies'],
  }
}

/** An easing that is slow at both ends, so that nobody sees a shape begin to change. */
const smootherstep = (u: number) => u ** 3 * (u * (6 * u - 15) + 10)

interface Timeline {
  segments: readonly OrbitSegment[]
  transitionMs: number
}

export const timelineLength = ({ segments, transitionMs }: Timeline): number =>
  segments.reduce((length, { holdMs }) => length + holdMs + transitionMs, 0)

/** The shape at a time: each segment holds its own for a while, and then turns into the next one's. */
export function presetAt({ segments, transitionMs }: Timeline, time: number): OrbitPreset {
  let index = 0
  let start = 0
  for (const { holdMs } of segments.slice(0, -1)) {
    const next = start + holdMs + transitionMs
    if (next > time) break
    start = next
    index += 1
  }
  const { preset, holdMs } = segments[index]!
  const past = time - start - holdMs
  if (past <= 0) return preset
  return blendPresets(preset, segments[(index + 1) % segments.length]!.preset, smootherstep(past / transitionMs))
}

/** Solves Kepler's equation by Newton's method. */
function eccentricAnomaly(mean: number, ecc: number): number {
  let anomaly = ecc < 0.8 ? mean : Math.PI
  for (let step = 0; step < 6; step += 1) {
    anomaly -= (anomaly - ecc * Math.sin(anomaly) - mean) / (1 - ecc * Math.cos(anomaly))
  }
  return anomaly
}

/** The positions of the bodies when they have come to `angle` and the ellipse has turned by `rotation`. */
export function orbitPoints(preset: OrbitPreset, angle: number, rotation: number): OrbitPoint[] {
  const { rx, ry, ecc, backScale, backDim } = preset
  const [sin, cos] = [Math.sin(rotation), Math.cos(rotation)]
  return preset.bodies.map(({ reach, off, size, op }) => {
    const mean = (((angle + off) % fullTurn) + fullTurn) % fullTurn
    const anomaly = eccentricAnomaly(mean, ecc)
    const x = rx * ecc + reach * rx * (Math.cos(anomaly) - ecc)
    const y = reach * rx * Math.sqrt(1 - ecc ** 2) * Math.sin(anomaly)
    const turned = x * sin + y * cos
    const z = Math.min(1, Math.max(-1, turned / rx))
    const nearness = (z + 1) / 2
    return {
      x: x * cos - y * sin,
      y: turned * (ry / rx),
      z,
      scale: (size / dotSize) * lerp(1, lerp(backScale, 1, nearness), reach),
      opacity: op * lerp(1, lerp(backDim, 1, nearness), reach),
    }
  })
}

/** The factor that stretches a turn so that the loop ends where it began. */
export const wholeTurns = (total: number): number =>
  total > 1e-6 ? (Math.max(1, Math.round(total / fullTurn)) * fullTurn) / total : 1

/** The positions of the three bodies for each step of the loop. The last row equals the first one. */
export function sampleOrbit(timeline: Timeline, samplesPerSecond: number): OrbitPoint[][] {
  const length = timelineLength(timeline)
  const steps = Math.ceil((length / 1000) * samplesPerSecond)
  const stepMs = length / steps
  const presets = Array.from({ length: steps + 1 }, (_, step) =>
    presetAt(timeline, Math.min(step * stepMs, length - 1e-9)),
  )
  const advances = presets.slice(0, -1).map(({ speed, turn }) => {
    const angle = (speed * stepMs) / 1000
    return { angle, rotation: angle * turn }
  })
  const sum = (name: 'angle' | 'rotation') => advances.reduce((total, advance) => total + advance[name], 0)
  const stretch = { angle: wholeTurns(sum('angle')), rotation: wholeTurns(sum('rotation')) }

  let angle = 0
  let rotation = 0
  return presets.map((preset, step) => {
    const points = orbitPoints(preset, angle, rotation)
    angle += (advances[step]?.angle ?? 0) * stretch.angle
    rotation += (advances[step]?.rotation ?? 0) * stretch.rotation
    return points
  })
}

export type OrbitLayer = 'back' | 'front'

/** The keyframes of one body in the front or the back layer. It changes layers exactly where it passes the centre. */
export function layerKeyframes(points: readonly OrbitPoint[], layer: OrbitLayer): Keyframe[] {
  const steps = points.length - 1
  const isIn = ({ z }: OrbitPoint) => (layer === 'front' ? z >= 0 : z < 0)
  const toKeyframe = ({ x, y, scale, opacity }: OrbitPoint, offset: number, visible: boolean): Keyframe => ({
    offset,
    transform: `translate(${x.toFixed(2)}px, ${y.toFixed(2)}px) scale(${scale.toFixed(3)})`,
    opacity: visible ? opacity.toFixed(3) : 0,
  })
  return points.flatMap((point, step) => {
    const next = points[step + 1]
    const frames = [toKeyframe(point, step / steps, isIn(point))]
    if (!next || isIn(point) === isIn(next)) return frames
    const way = point.z / (point.z - next.z)
    const crossing: OrbitPoint = {
      x: lerp(point.x, next.x, way),
      y: lerp(point.y, next.y, way),
      z: 0,
      scale: lerp(point.scale, next.scale, way),
      opacity: lerp(point.opacity, next.opacity, way),
    }
    const offset = (step + Math.min(0.999, Math.max(0.001, way))) / steps
    return [...frames, toKeyframe(crossing, offset, isIn(point)), toKeyframe(crossing, offset, isIn(next))]
  })
}
