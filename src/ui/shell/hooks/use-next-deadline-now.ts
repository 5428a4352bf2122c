import { useEffect, useState } from 'react'

/** Browsers run a longer wait out at once. */
const longestWaitMs = 2_147_483_647

type Deadlines = readonly number[]

/**
 * The current time, as far as `deadlines` (in milliseconds since the epoch) care: it moves on whenever one passes. Those
 * that follow from the time itself are given as a function of it.
 */
export function useNextDeadlineNow(deadlines: Deadlines | ((now: number) => Deadlines)): number {
  const [now, setNow] = useState(Date.now)
  const given = typeof deadlines === 'function' ? deadlines(now) : deadlines
  const next = Math.min(...given.filter((deadline) => deadline > now))

  useEffect(() => {
    if (next === Infinity) return
    let timer: ReturnType<typeof setTimeout>
    const wait = () => {
      const left = next - Date.now()
      timer = setTimeout(
        () => (left > longestWaitMs ? wait() : setNow(Math.max(Date.now(), next))),
        Math.min(Math.max(left, 0), longestWaitMs),
      )
    }
    wait()
    return () => clearTimeout(timer)
  }, [next])
  return now
}
