/*
 * Checks the two plain functions that write the usage card's texts: the rounded cost and the
 * expiry of the prompt cache.
 */
import { expect, test } from 'vitest'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { formatEstimatedCost } from './cost.ts'
import { promptCacheExpiryText, type PromptCacheExpiry } from '#ui/work/usage/prompt-cache.ts'

// An amount of exactly 0 isn't told as below one. The credits rows go through the catch, as Intl
// throws on a currency code that isn't three letters long.
test.each([
  { amount: 0, currency: 'USD', text: '$0' },
  { amount: 0.4, currency: 'USD', text: '<$1' },
  { amount: 12.6, currency: 'EUR', text: '€13' },
  { amount: 0.4, currency: 'credits', text: '<1 credits' },
  { amount: 12.6, currency: 'credits', text: '13 credits' },
])('$amount $currency is told as $text', ({ amount, currency, text }) =>
  expect(formatEstimatedCost(amount, currency, 'en')).toBe(text),
)

/**
 * The present is passed as 0 below, so each time is an offset from it in milliseconds.
 */
const minute = 60_000
test.each<{ expiry: PromptCacheExpiry; text: string }>([
  { expiry: { kind: 'expires-in', at: 4 * minute }, text: 'Expires in 4m' },
  { expiry: { kind: 'likely-expires-in', at: 80 * minute }, text: 'Likely expires in about 1h 20m' },
  { expiry: { kind: 'expired', at: -30_000 }, text: 'Expired 30s ago' },
  { expiry: { kind: 'may-have-expired' }, text: 'May have expired' },
])('$text', ({ expiry, text }) => expect(promptCacheExpiryText(expiry, 0, t)).toBe(text))
