const dayMs = 86_400_000

/** In days, from the shortest. */
export const windowDayCounts = [7, 30, 90, 365] as const
export const defaultWindowDays = 90

/** A day is enough, and the same search has the same criteria for as long as it lasts. */
export const daysBefore = (now: number, days: number): string => new Date(now - days * dayMs).toISOString().slice(0, 10)

/** How many whole days ago a window began; nothing without one. */
export const windowDaysOf = (start: string | undefined, now: number): number | undefined =>
  start === undefined ? undefined : Math.floor((now - Date.parse(start)) / dayMs)
