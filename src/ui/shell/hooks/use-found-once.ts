import { useEffect, useState } from 'react'

const foundMs = 2800

/** A mascot is glad about a find for a moment, once. */
export function useFoundOnce<Mood extends string>(mood: Mood, enabled: boolean): Mood | 'idle' {
  const [isOver, setOver] = useState(false)
  const isFound = enabled && mood === 'found'
  useEffect(() => {
    if (!isFound) return
    const timer = setTimeout(() => setOver(true), foundMs)
    return () => clearTimeout(timer)
  }, [isFound])
  return isFound && isOver ? 'idle' : mood
}
