export const minuteMs = 60_000
export const dayMs = 24 * 60 * minuteMs

/** Making a format costs a hundred times more than using it. */
const formats = new Map<string, Intl.DateTimeFormat>()

function formatOf(timeZone: string): Intl.DateTimeFormat {
  const [year, month, day, hour, minute] = Array<'numeric'>(5).fill('numeric')
  const format =
    formats.get(timeZone) ??
    new Intl.DateTimeFormat('en-US', { timeZone, hourCycle: 'h23', year, month, day, hour, minute })
  formats.set(timeZone, format)
  return format
}

export function isTimeZone(name: string): boolean {
  try {
    return Boolean(formatOf(name))
  } catch {
    return false
  }
}

/** Positive east of UTC. */
export function timeZoneOffsetMinutes(timeZone: string, instant: number): number {
  const parts = formatOf(timeZone).formatToParts(instant)
  const read = (type: string) => Number(parts.find((part) => part.type === type)?.value ?? 0)
  const wallClock = Date.UTC(read('year'), read('month') - 1, read('day'), read('hour'), read('minute'))
  return Math.round((wallClock - Math.floor(instant / minuteMs) * minuteMs) / minuteMs)
}

/**
 * The instant of a wall-clock time. One that the clocks show twice is the first; one that they skip comes as much later
 * as they jumped.
 */
export function instantOfWallClock(timeZone: string, wallClock: number): number {
  const offsetAt = (instant: number) => timeZoneOffsetMinutes(timeZone, instant) * minuteMs
  const [early, late] = [wallClock - offsetAt(wallClock - dayMs), wallClock - offsetAt(wallClock + dayMs)]
  return [early, late].find((instant) => instant + offsetAt(instant) === wallClock) ?? early
}
