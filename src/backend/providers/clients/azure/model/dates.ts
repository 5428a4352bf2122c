const utcDatePattern = /^(\d{4})-(\d{2})-(\d{2})T(\d{2}):(\d{2}):(\d{2})(?:\.\d{1,7})?Z$/

/** Reads a date. Stricter than `new Date`, which reads the 30th of February as a day of March. */
export function parseAzureUtcDate(value: unknown): Date | null {
  const parts = typeof value === 'string' ? utcDatePattern.exec(value) : null
  if (!parts) return null
  const [year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0] = parts.slice(1).map(Number)
  if (day < 1 || day > daysOfMonth(year, month) || hour > 23 || minute > 59 || second > 59) return null
  const date = new Date(parts[0])
  return Number.isNaN(date.getTime()) ? null : date
}

function daysOfMonth(year: number, month: number): number {
  const isLeapYear = year % 4 === 0 && (year % 100 !== 0 || year % 400 === 0)
  return [31, isLeapYear ? 29 : 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31][month - 1] ?? 0
}
