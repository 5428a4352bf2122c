import { clamp, type Point } from './geometry.ts'

/** The moon while it is whirled around: its place, and its angle on the ring. */
export interface MoonState extends Point {
  orbit: Point
}

/** Seconds after the start of the toss. */
export const catchAt = 1
export const releaseAt = 2.82
export const backAt = 3.58

export interface Scene {
  /** The moon at a time, for how far it has slid outwards and where on its ring it is then. */
  moon: (time: number, slide: number, phi: number) => MoonState
  /** The highest that the moon may fly. */
  T: number
  catchPoint: Point
  releasePoint: Point
  /** A point through which the arm draws back. */
  waypoint: Point
  /** Where the moon comes back to. */
  home: Point
  room: { x: readonly [number, number]; y: readonly [number, number] }
}

/** How the moon leaves its ring. It slows down by `k` and falls by `g`. */
export interface Fling {
  tr: number
  slide: number
  phi: number
  R0: Point
  V0: Point
  k: number
  g: number
}

const releaseTimes = [0.2, 0.24, 0.28]
const slides = [0, 0.1, 0.2, 0.3, 0.4, 0.5, 0.6]
const angles = Array.from({ length: 48 }, (_, at) => (2 * Math.PI * at) / 48)

/** The way that looks best of all that end at the catch. */
export function solveFling(scene: Scene, target: Point): Fling {
  let best: (Fling & { score: number }) | undefined
  for (const tr of releaseTimes) {
    for (const slide of slides) {
      for (const phi of angles) {
        const fling = tryFling(scene, target, { tr, slide, phi })
        if (fling && (!best || fling.score < best.score)) best = fling
      }
    }
  }
  return best ?? fallbackFling(scene, target)
}

function tryFling({ moon, T }: Scene, target: Point, { tr, slide, phi }: Pick<Fling, 'tr' | 'slide' | 'phi'>) {
  const [state, before] = [moon(tr, slide, phi), moon(tr - 0.001, slide, phi)]
  // Behind the planet nobody would see it go.
  if (state.orbit.y < 0 && Math.abs(state.orbit.x) < 34) return undefined
  const R0 = { x: state.x, y: state.y }
  const V0 = { x: (state.x - before.x) / 0.001, y: (state.y - before.y) / 0.001 }
  const flight = catchAt - tr
  if (V0.x <= 0 || V0.y >= 0 || V0.x * flight < target.x - R0.x) return undefined

  let [low, high] = [0.0001, 12]
  for (let step = 0; step < 40; step++) {
    const k = (low + high) / 2
    if (R0.x + (V0.x * (1 - Math.exp(-k * flight))) / k > target.x) low = k
    else high = k
  }
  const k = (low + high) / 2
  const slowed = (s: number) => (1 - Math.exp(-k * s)) / k
  const g = (k * (target.y - R0.y - V0.y * slowed(flight))) / (flight - slowed(flight))
  if (!(g > 150 && g < 2600)) return undefined

  const heights = Array.from({ length: 21 }, (_, at) => {
    const s = (flight * at) / 20
    return R0.y + (g / k) * (s - slowed(s)) + V0.y * slowed(s)
  })
  const apex = Math.min(0, ...heights)
  const left = Math.exp(-k * flight)
  const arrival = { x: V0.x * left, y: g / k + (V0.y - g / k) * left }
  const score =
    0.6 * Math.abs(k - 2) +
    Math.abs(Math.hypot(V0.x, V0.y) - 800) / 500 +
    0.5 * Math.max(0, T + 22 - apex) +
    4 * Math.abs(tr - 0.24) +
    (apex > -60 ? 2 : 0) +
    5 * Math.max(0, arrival.x / Math.hypot(arrival.x, arrival.y) - 0.5) +
    Math.max(0, arrival.y - 330) / 120
  return { tr, slide, phi, R0, V0, k, g, score }
}

function fallbackFling({ moon }: Scene, target: Point): Fling {
  const start = { tr: 0.24, slide: 0, phi: 1.2 }
  const { x, y } = moon(start.tr, start.slide, start.phi)
  const [flight, g] = [0.76, 700]
  const V0 = { x: (target.x - x) / flight, y: (target.y - y - (g / 2) * flight ** 2) / flight }
  return { ...start, R0: { x, y }, V0, k: 0.0001, g }
}

/** How fast the moon falls on its way back, which nothing slows down. */
const returnGravity = 900
const [reach, leadTime] = [16, 0.24]

export interface TossPlan {
  fling: Fling
  fly: (time: number) => Point
  /** From the catch to the throw, by way of these. */
  carry: readonly Point[]
  flyBack: (time: number) => Point
}

export function planToss(scene: Scene): TossPlan {
  const { room, home } = scene
  const inside = ({ x, y }: Point): Point => ({ x: clamp(x, ...room.x), y: clamp(y, ...room.y) })
  const caught = inside(scene.catchPoint)
  const fling = solveFling(scene, caught)
  const { tr, R0, V0, k, g } = fling
  const drift = g / k
  const fly = (time: number): Point => {
    const s = Math.max(0, time - tr)
    const slowed = (1 - Math.exp(-k * s)) / k
    return { x: R0.x + V0.x * slowed, y: R0.y + drift * s + (V0.y - drift) * slowed }
  }
  const left = Math.exp(-k * (catchAt - tr))
  const arrival = { x: V0.x * left, y: drift + (V0.y - drift) * left }
  const speed = Math.hypot(arrival.x, arrival.y) || 1
  // The hand gives way a little before it stops what it caught.
  const stop = { x: caught.x + (arrival.x / speed) * reach, y: caught.y + (arrival.y / speed) * reach }

  const released = inside(scene.releasePoint)
  const flight = backAt - releaseAt
  const V = { x: (home.x - released.x) / flight, y: (home.y - released.y - (returnGravity / 2) * flight ** 2) / flight }
  const wound = { x: released.x - (V.x * leadTime) / 4, y: released.y - (V.y * leadTime) / 4 }
  return {
    fling,
    fly,
    carry: [caught, stop, caught, inside(scene.waypoint), wound, released],
    flyBack(time) {
      const s = clamp(time - releaseAt, 0, flight)
      return { x: released.x + V.x * s, y: released.y + V.y * s + (returnGravity / 2) * s ** 2 }
    },
  }
}
