/*
 * Turns an expiry time into seconds left by keeping the last read clock time in state and
 * refreshing it each second until the expiry has passed.
 */
import { useEffect, useState } from 'react'

const tickMs = 1000

/** The whole seconds until an ISO 8601 time, at least 0; undefined without a valid time. */
export function useExpiryCountdown(expiresAt: string | undefined): number | undefined {
  const [now, setNow] = useState(Date.now)
  const expiry = expiresAt === undefined ? NaN : Date.parse(expiresAt)
  useEffect(() => {
    if (Number.isNaN(expiry)) return
    // Once the stored time has reached the expiry it is kept, so further calls leave the state
    // unchanged.
    const refresh = () => setNow((before) => (before < expiry ? Date.now() : before))
    if (expiry <= Date.now()) {
      const timer = setTimeout(refresh)
      return () => clearTimeout(timer)
    }
    const timer = setInterval(() => {
      refresh()
      if (Date.now() >= expiry) clearInterval(timer)
    }, tickMs)
    return () => clearInterval(timer)
  }, [expiry])
  // Rounds up, so 1,500 ms left gives 2, and 0 comes only at the expiry.
  return Number.isNaN(expiry) ? undefined : Math.max(0, Math.ceil((expiry - now) / 1000))
}
