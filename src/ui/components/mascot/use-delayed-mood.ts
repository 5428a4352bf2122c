import { useEffect, useState } from 'react'
import type { MascotMood } from './moods.ts'

/** Whoever is asked something for a moment doesn't begin to ponder. */
const delayed: ReadonlySet<MascotMood> = new Set(['thinking', 'asleep', 'wistful'])
const delayMs = 400

/** Some moods come only when they last. A still mascot shows each at once. */
export function useDelayedMood(mood: MascotMood, still: boolean): MascotMood {
  const [entered, setEntered] = useState<MascotMood>()
  const isPending = delayed.has(mood) && mood !== entered
  useEffect(() => {
    if (!isPending) return
    const timer = setTimeout(() => setEntered(mood), delayMs)
    return () => clearTimeout(timer)
  }, [isPending, mood])
  return isPending && !still ? 'idle' : mood
}
