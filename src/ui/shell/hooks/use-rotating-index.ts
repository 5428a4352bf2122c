/*
 * Steps an index round on an interval while there are at least two things and it isn't paused.
 */
import { useEffect, useState } from 'react'

export interface RotationOptions {
  intervalMs: number
  paused?: boolean
}

/** Goes through `count` things, one after the other. */
export function useRotatingIndex(count: number, { intervalMs, paused = false }: RotationOptions): number {
  const [index, setIndex] = useState(0)
  const isTurning = !paused && count >= 2
  useEffect(() => {
    if (!isTurning) return
    const timer = setInterval(() => setIndex((current) => (current + 1) % count), intervalMs)
    return () => clearInterval(timer)
  }, [isTurning, count, intervalMs])
  // The stored index may lie past a shrunken list, and % 0 would give NaN.
  return count > 0 ? index % count : 0
}
