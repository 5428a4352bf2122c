/** Writes an estimated cost in whole units, because fractions would suggest more precision than there is. */
export function formatEstimatedCost(amount: number, currency: string, locale: string): string {
  const isBelowOne = amount > 0 && amount < 1
  const shown = isBelowOne ? 1 : amount
  const prefix = isBelowOne ? '<' : ''
  try {
    const format = new Intl.NumberFormat(locale, { style: 'currency', currency, maximumFractionDigits: 0 })
    return prefix + format.format(shown)
  } catch {
    // Agents name currencies that no locale knows, such as credits.
    return `${prefix}${Math.round(shown)} ${currency}`
  }
}
