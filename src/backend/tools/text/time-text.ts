/** A time in milliseconds as answers write it. Undefined for one that can't be written. */
export function timeText(milliseconds: number | null | undefined): string | undefined {
  const date = new Date(milliseconds ?? NaN)
  return Number.isNaN(date.getTime()) ? undefined : date.toISOString()
}
