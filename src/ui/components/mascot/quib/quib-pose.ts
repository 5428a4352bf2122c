import { clamp } from './geometry.ts'

export interface QuibPose {
  /** Degrees. */
  tilt: number
  lean: number
  bob: number
  sx: number
  sy: number
  jx: number
}

const ramp = (t: number, from: number, to: number) => clamp((t - from) / (to - from), 0, 1)
const ease = (part: number) => part * part * (3 - 2 * part)
export const smooth = (t: number, from: number, to: number) => ease(ramp(t, from, to))
const pulse = (t: number, centre: number, width: number) => Math.exp(-(((t - centre) / width) ** 2))

/** The shake of the head with which Quib comes to rest. */
const settle = (late: number) => (late > 0 ? 8 * Math.exp(-4 * late) * Math.sin(2 * Math.PI * 2.2 * late) : 0)
const hops = (t: number) => 0.09 * (pulse(t, 3.58, 0.08) + pulse(t, 3.95, 0.08)) - 0.05 * pulse(t, 3.08, 0.08)

/** Quib's pose: it looks up, leans back, squats, throws, hops twice for joy, and comes to rest. `t` in seconds. */
export function quibPose(t: number): QuibPose {
  const squash = 0.1 * smooth(t, 2.25, 2.5) * (1 - smooth(t, 2.8, 3)) + hops(t)
  return {
    tilt: 12 * smooth(t, 0.1, 0.5) - 28 * smooth(t, 1, 1.6) + 6 * smooth(t, 2, 2.4) + 10 * smooth(t, 2.9, 3.3),
    lean: -6 * smooth(t, 1, 1.6) + 6 * smooth(t, 2.85, 3.2) + settle(t - 4.8),
    bob: -3 * smooth(t, 1, 1.6) + 3 * smooth(t, 2, 2.3),
    sx: 1 + 0.7 * squash,
    sy: 1 - squash,
    jx: 0.55 * Math.sin(95 * t) * ramp(t, 2.45, 2.5) * (1 - ramp(t, 2.76, 2.82)),
  }
}

/** Has Quib hurry a little before the throw. */
const warp = (t: number) => t + 0.1 * smooth(t, 1.6, 2.3) * (1 - smooth(t, 3.2, 3.8))

/** A second way to throw, with less of a turn, and a small jump before the squat. */
export function quibPoseWarped(t: number): QuibPose {
  const w = warp(t)
  const jump = smooth(w, 1.66, 1.94) * (1 - smooth(w, 1.98, 2.14))
  const squat = 0.085 * smooth(w, 2.04, 2.26) * (1 - smooth(w, 2.8, 3))
  const stretch = 0.07 * jump + hops(w)
  return {
    tilt: 16 * smooth(w, 0.1, 0.5) - 16 * smooth(w, 2.9, 3.3),
    lean: -6 * smooth(w, 0.95, 1.5) + 6 * smooth(w, 2.85, 3.2) + settle(w - 4.8),
    bob: -2 * smooth(w, 1, 1.5) * (1 - smooth(w, 1.66, 1.94)) + 2 * jump,
    sx: (1 - squat) * (1 + 0.7 * stretch),
    sy: (1 + 0.8 * squat) * (1 - stretch),
    jx: 0.55 * Math.sin(95 * t) * ramp(t, 2.3, 2.35) * (1 - ramp(t, 2.6, 2.72)),
  }
}

const [fadeEnd, riseStart, phaseTime] = [0.9, 4.2, 3.2]

/** How the arm is held: how much it curls (`c`), waves (`v`) and turns (`psi`). */
export function tossEnvelope(variant: boolean, t: number): { c: number; v: number; psi: number } {
  const reaching = 1 - smooth(t, 0.58, fadeEnd)
  const catching = smooth(t, 0.68, 0.9) * (1 - smooth(t, 1.02, 1.2))
  const drawing = smooth(t, 1.76, 1.89) * (1 - smooth(t, 2.16, 2.79))
  const resting = smooth(t, riseStart, 4.69)
  const waving = variant ? 0 : smooth(t, 2.94, 3.24) * (1 - smooth(t, 3.99, 4.29))
  return {
    c:
      1 +
      0.45 * reaching -
      (variant ? 0.42 : 0.3) * catching -
      (variant ? 0.68 : 0.62) * drawing +
      0.35 * resting -
      0.12 * waving,
    v: (variant ? 0.25 : 0.35) * drawing + waving * (0.05 + 0.42 * Math.sin(2 * Math.PI * 2.2 * (t - phaseTime) + 0.6)),
    psi: (variant ? 0.3 : 0.22) * drawing - (variant ? 0.12 : 0) * catching,
  }
}
