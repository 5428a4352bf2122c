const morningHour = 9

function morningAfter(now: number, days: number): Date {
  const date = new Date(now)
  date.setDate(date.getDate() + days)
  date.setHours(morningHour, 0, 0, 0)
  return date
}

/** When a task that is put on hold may come back. */
export function holdTimeChoices(now: number): { key: 'hour' | 'tomorrow' | 'week'; at: Date }[] {
  const daysToMonday = (8 - new Date(now).getDay()) % 7 || 7
  return [
    { key: 'hour', at: new Date(now + 60 * 60 * 1000) },
    { key: 'tomorrow', at: morningAfter(now, 1) },
    // On a Sunday, tomorrow is Monday.
    ...(daysToMonday > 1 ? [{ key: 'week' as const, at: morningAfter(now, daysToMonday) }] : []),
  ]
}
