/*
 * Defines three orbit shapes and the loop that passes through them, then turns the loop into
 * keyframes for the back and front layers. The result depends on nothing but these constants, so
 * it is computed once and shared by later callers.
 */
import { layerKeyframes, sampleOrbit, timelineLength, type OrbitPreset } from './orbit.ts'

const wide: OrbitPreset = {
  speed: 2.6,
  rx: 13,
  ry: 5,
  ecc: 0,
  turn: 0,
  backScale: 0.6,
  backDim: 0.45,
  bodies: [
    { reach: 1, off: 0, size: 6, op: 1 },
    { reach: 1, off: (2 * Math.PI) / 3, size: 5, op: 0.85 },
    { reach: 1, off: (4 * Math.PI) / 3, size: 4, op: 0.7 },
  ],
}

/**
 * Negative `off` values make the second and third bodies trail the first by 0.45 and 0.85 radians.
 */
const comet: OrbitPreset = {
  speed: 3.4,
  rx: 14,
  ry: 8,
  ecc: 0.45,
  turn: 0.12,
  backScale: 0.5,
  backDim: 0.35,
  bodies: [
    { reach: 1, off: 0, size: 6, op: 1 },
    { reach: 1, off: -0.45, size: 4.5, op: 0.7 },
    { reach: 1, off: -0.85, size: 3.5, op: 0.45 },
  ],
}

/**
 * With reach 0 the first body stays at the focus, and its depth neither shrinks nor dims it.
 */
const planet: OrbitPreset = {
  speed: 2.2,
  rx: 13,
  ry: 9,
  ecc: 0.1,
  turn: 0.2,
  backScale: 0.55,
  backDim: 0.4,
  bodies: [
    { reach: 0, off: 0, size: 8, op: 1 },
    { reach: 1, off: 1, size: 4, op: 0.9 },
    { reach: 0.7, off: 3.6, size: 3.5, op: 0.7 },
  ],
}

const timeline = {
  segments: [
    { preset: wide, holdMs: 4_200 },
    { preset: comet, holdMs: 3_000 },
    { preset: planet, holdMs: 3_000 },
  ],
  transitionMs: 900,
}
const samplesPerSecond = 24

let motion: { durationMs: number; back: Keyframe[][]; front: Keyframe[][] } | undefined

/** The keyframes, computed when the first indicator is shown. */
export function getThinkingMotion(): NonNullable<typeof motion> {
  if (!motion) {
    const rows = sampleOrbit(timeline, samplesPerSecond)
    // Turns rows by step into one track per body: 12.9 seconds at 24 samples give 310 steps, so
    // 311 points each.
    const bodies = timeline.segments[0]!.preset.bodies.map((_, body) => rows.map((row) => row[body]!))
    motion = {
      durationMs: timelineLength(timeline),
      back: bodies.map((points) => layerKeyframes(points, 'back')),
      front: bodies.map((points) => layerKeyframes(points, 'front')),
    }
  }
  return motion
}
