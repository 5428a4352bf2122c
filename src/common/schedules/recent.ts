/**
 * Whether a stored time is less than that long ago. One that is as far ahead or further was stored while the clock was wrong:
 * whoever took it for recent would do nothing until that time comes again.
 */
export const isRecent = (at: number, withinMs: number, now = Date.now()): boolean => Math.abs(now - at) < withinMs
