/** Shapes that are worked out anew for each frame of a toss. Its y grows downwards. */
export interface Point {
  x: number
  y: number
}

/** 0 lies behind the planet, 2 before it. */
export interface DeepPoint extends Point {
  d: number
}

export const clamp = (value: number, from: number, to: number) => Math.min(Math.max(value, from), to)
const between = (a: Point, b: Point, part: number): Point => ({
  x: a.x + (b.x - a.x) * part,
  y: a.y + (b.y - a.y) * part,
})
const distance = (a: Point, b: Point) => Math.hypot(b.x - a.x, b.y - a.y)
const mirrored = (point: Point, through: Point): Point => between(point, through, 2)

function unit(from: Point, to: Point): Point {
  const length = distance(from, to) || 1
  return { x: (to.x - from.x) / length, y: (to.y - from.y) / length }
}

interface SampledSpline {
  pts: Point[]
  /** Where the segment of each given point begins. */
  idx: number[]
}

/** A smooth line through all the points, which neither overshoots nor loops where they lie close. */
export function sampleSpline(points: readonly Point[], spacing = 2.4): SampledSpline {
  const last = points.length - 1
  const known = [mirrored(points[1]!, points[0]!), ...points, mirrored(points[last - 1]!, points[last]!)]
  const pts: Point[] = []
  const idx = [0]
  for (let segment = 1; segment <= last; segment++) {
    const [before, from, to, after] = known.slice(segment - 1, segment + 3) as [Point, Point, Point, Point]
    const spans = [distance(before, from), distance(from, to), distance(to, after)].map(
      (chord) => Math.sqrt(chord) || 0.001,
    )
    const [c, u, d] = spans as [number, number, number]
    const slopes = (axis: 'x' | 'y') => {
      const [p0, p1, p2, p3] = [before[axis], from[axis], to[axis], after[axis]]
      const step = p2 - p1
      return [
        step + u * ((p1 - p0) / c - (p2 - p0) / (c + u)),
        step + u * ((p3 - p2) / d - (p3 - p1) / (u + d)),
      ] as const
    }
    const [alongX, alongY] = [slopes('x'), slopes('y')]
    const count = Math.max(2, Math.ceil(distance(from, to) / spacing))
    for (let at = 0; at < count; at++) {
      const t = at / count
      const blend = (p1: number, p2: number, [m0, m1]: readonly [number, number]) =>
        (2 * t ** 3 - 3 * t ** 2 + 1) * p1 +
        (t ** 3 - 2 * t ** 2 + t) * m0 +
        (3 * t ** 2 - 2 * t ** 3) * p2 +
        (t ** 3 - t ** 2) * m1
      pts.push({ x: blend(from.x, to.x, alongX), y: blend(from.y, to.y, alongY) })
    }
    idx.push(pts.length)
  }
  pts.push(points[last]!)
  return { pts, idx }
}

/** Goes on from the end of a line in a curl. `profile` tells how much it bends along the way, `dir` to which side. */
export function curlTail(
  pts: Point[],
  length: number,
  profile: (part: number) => number,
  dir: 1 | -1,
  back = 3,
): Point[] {
  const end = pts.at(-1)
  if (length < 0.5 || !end) return pts
  const from = pts.findLast((point) => distance(point, end) >= back) ?? pts[0]!
  let heading = Math.atan2(end.y - from.y, end.x - from.x)
  const count = Math.max(3, Math.ceil(length / 1.5))
  const step = length / count
  let { x, y } = end
  for (let at = 0; at < count; at++) {
    heading += dir * profile((at + 0.5) / count) * step
    x += Math.cos(heading) * step
    y += Math.sin(heading) * step
    pts.push({ x, y })
  }
  return pts
}

export interface ArcLengthPath {
  tot: number
  /** The point after so much of the way; before its start and after its end, straight on. */
  at: (s: number) => Point
}

export function arcLengthPath(pts: readonly Point[]): ArcLengthPath {
  const cumulative = [0]
  for (const [at, point] of pts.entries()) {
    if (at > 0) cumulative.push(cumulative[at - 1]! + distance(pts[at - 1]!, point))
  }
  const [start, end, tot] = [pts[0]!, pts.at(-1)!, cumulative.at(-1)!]
  const first = pts[cumulative.findIndex((length) => length >= 2)] ?? end
  const final = pts[cumulative.findLastIndex((length) => length <= tot - 2)] ?? start
  const [d0, d1] = [unit(start, first), unit(final, end)]
  return {
    tot,
    at(s) {
      if (s <= 0) return { x: start.x + d0.x * s, y: start.y + d0.y * s }
      if (s >= tot) return { x: end.x + d1.x * (s - tot), y: end.y + d1.y * (s - tot) }
      const next = cumulative.findIndex((length) => length >= s)
      const [from, to] = [cumulative[next - 1]!, cumulative[next]!]
      return between(pts[next - 1]!, pts[next]!, (s - from) / (to - from || 1))
    },
  }
}

const baseWidth = 5
const format = (value: number) => String(Math.round(value * 100) / 100)

interface StrokeOptions {
  /** The width at each point. */
  ws?: readonly number[]
  wsc?: number
}

/** The outline of a line with a width of its own at each point: one path for each depth. Nothing for less than a line. */
export function outlineStrokes(
  points: readonly DeepPoint[],
  { ws, wsc = 1 }: StrokeOptions = {},
): string[] | undefined {
  if (points.length < 2) return undefined
  const paths = ['', '', '']
  const sides = points.map((point, at) => {
    const along = unit(points[Math.max(0, at - 1)]!, points[Math.min(points.length - 1, at + 1)]!)
    const half = (baseWidth * (ws?.[at] ?? wsc)) / 2
    return {
      half,
      left: { x: point.x - along.y * half, y: point.y + along.x * half },
      right: { x: point.x + along.y * half, y: point.y - along.x * half },
    }
  })
  const write = ({ x, y }: Point) => `${format(x)} ${format(y)}`
  const cap = (at: number, to: Point) => `A${format(sides[at]!.half)} ${format(sides[at]!.half)} 0 0 0 ${write(to)}`

  let start = 0
  for (let at = 1; at <= points.length; at++) {
    const isLast = at === points.length
    if (!isLast && points[at]!.d === points[at - 1]!.d) continue
    // Runs of different depth share two points, so that no gap shows between them.
    const end = isLast ? at - 1 : at
    const run = sides.slice(start, end + 1)
    const forth = run.map(({ left }) => write(left)).join('L')
    const back = run.toReversed().map(({ right }) => write(right))
    const turn = end === points.length - 1 ? cap(end, run.at(-1)!.right) : `L${back[0]}`
    const close = start === 0 ? cap(0, run[0]!.left) : ''
    const { d } = points[at - 1]!
    const depth = d === 1 || d === 2 ? d : 0
    paths[depth] += `M${forth}${turn}${back.length > 1 ? `L${back.slice(1).join('L')}` : ''}${close}Z`
    start = at - 1
  }
  return paths
}
