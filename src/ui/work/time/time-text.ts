/** The time of day, with the date when that is not today. */
export function timeText(at: number, now: number, locale: string): string {
  const isSameDay = new Date(at).toDateString() === new Date(now).toDateString()
  return new Date(at).toLocaleString(locale, {
    ...(!isSameDay && { month: 'short', day: 'numeric' }),
    hour: 'numeric',
    minute: '2-digit',
  })
}
