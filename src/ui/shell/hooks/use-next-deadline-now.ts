import { useEffect, useState } from 'react'

/** Browsers run a longer wait out at once. */
const longestWaitMs = 2_147_483_647

/** The current time, as far as `deadlines` (in milliseconds since the epoch) care: it moves on whenever one passes. */
export function useNextDeadlineNow(deadlines: readonly number[]): number {
  const [now, setNow] = useState(Date.now)
  const next = Math.min(...deadlines.filter((deadline) => deadline > now))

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
