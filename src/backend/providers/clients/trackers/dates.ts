/**
 * Reads a date and fails for an invalid one, so that its item fails. It would otherwise pass unnoticed into rows and
 * etags.
 */
export function requireDate(text: string | null | undefined): Date {
  const date = new Date(text ?? Number.NaN)
  if (Number.isNaN(date.getTime())) throw new Error(`'${text}' is not a date`)
  return date
}
