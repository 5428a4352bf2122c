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

/** It looks up, leans back, squats, throws, hops twice for joy, and comes to rest. `t` in seconds. */
export function quibPose(t: number): QuibPose {
  const squash =
    0.1 * smooth(t, 2.25, 2.5) * (1 - smooth(t, 2.8, 3)) +
    0.09 * (pulse(t, 3.58, 0.08) + pulse(t, 3.95, 0.08)) -
    0.05 * pulse(t, 3.08, 0.08)
  const late = t - 4.8
  const wobble = late > 0 ? 8 * Math.exp(-4 * late) * Math.sin(2 * Math.PI * 2.2 * late) : 0
  return {
    tilt: 12 * smooth(t, 0.1, 0.5) - 28 * smooth(t, 1, 1.6) + 6 * smooth(t, 2, 2.4) + 10 * smooth(t, 2.9, 3.3),
    lean: -6 * smooth(t, 1, 1.6) + 6 * smooth(t, 2.85, 3.2) + wobble,
    bob: -3 * smooth(t, 1, 1.6) + 3 * smooth(t, 2, 2.3),
    sx: 1 + 0.7 * squash,
    sy: 1 - squash,
    jx: 0.55 * Math.sin(95 * t) * ramp(t, 2.45, 2.5) * (1 - ramp(t, 2.76, 2.82)),
  }
}
