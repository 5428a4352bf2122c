const withoutCurrency = 'Report the amounts as plain numbers, without a currency sign.'

/** The fields by which an answer names the currency of its amounts, so that no agent guesses one. */
export function currencyFields(currencies: readonly string[] | undefined) {
  const unknown = (currencyNote: string) => ({ currency: 'unknown', currencyNote })
  if (!currencies) return unknown(`This answer does not say the currency. ${withoutCurrency}`)
  if (currencies.length === 0) return unknown('No amounts in this period, so there is no currency.')
  if (currencies.length > 1) {
    return {
      currency: 'mixed',
      currencies: currencies.map((code) => code || 'unnamed'),
      currencyNote:
        'The amounts are in more than one currency and the total adds them, so it belongs to none of them. Do not report it as one currency.',
    }
  }
  return currencies[0]
    ? { currency: currencies[0] }
    : unknown(`The agent did not name the currency. ${withoutCurrency}`)
}
