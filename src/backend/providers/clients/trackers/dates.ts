/** An invalid date would pass unnoticed into rows and etags, so it fails the mapping of its item. */
export function requireDate(text: string | null | undefined): Date {
  const date = new Date(text ?? Number.NaN)
  if (Number.isNaN(date.getTime())) throw new Error(`'${text}' is not a date`)
  return date
}
