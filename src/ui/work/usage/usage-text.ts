/*
 * Turns usage figures into translated text: how far a window is used, what is left of a plan, what
 * a window is called, and why a reading failed. The functions keep no state. The translator they
 * are given supplies both the messages and the locale for the number formats, so words and digits
 * agree. Where a function can return undefined, there is nothing to say, and the caller has to
 * leave the text out.
 */
import type { UsageBalance, UsageError, UsageWindow } from '#common/agents/usage.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { durationText } from './prompt-cache.ts'
import type { UsagePace } from './pace.ts'

/**
 * Expects a number on a scale to 100. The percent style multiplies by 100 itself, hence the
 * division: 60 becomes 0.6 and is written as 60%.
 */
export const formatPercent = (t: Translator, percent: number): string =>
  new Intl.NumberFormat(t.locale, { style: 'percent' }).format(percent / 100)

const hourMs = 3_600_000
const dayMs = 24 * hourMs

/** Writes a time in its largest unit alone. */
function shortTime(t: Translator, ms: number): string {
  // Rounds down to whole days or hours: 2 h 45 min is told as 2 h. Below an hour the unit is 1, so
  // the time goes on unrounded.
  const unit = ms >= dayMs ? dayMs : ms >= hourMs ? hourMs : 1
  return durationText(t, Math.floor(ms / unit) * unit)
}

interface WindowValue {
  usedPct: number
  resetAt: number | null
  pace: UsagePace | null
  now: number
}

/**
 * Says how much of a window is used, when it is reset, and whether the rest will last. Undefined for a window that has
 * ended.
 */
export function formatPaceValue(t: Translator, { usedPct, resetAt, pace, now }: WindowValue): string | undefined {
  // A reset at this very moment counts as ended, so the duration below is always positive.
  if (resetAt === null || resetAt <= now) return undefined
  const values = { percent: formatPercent(t, usedPct), resets: durationText(t, resetAt - now) }
  // Comes before the check for 'on-pace', so a run-out still ahead is told in that state too. A
  // run-out that is missing or already past falls through to the texts without one.
  if (pace?.runoutAt && pace.runoutAt > now && pace.state !== 'under') {
    return t('chat.usage.pace.valueAhead', { ...values, runout: shortTime(t, pace.runoutAt - now) })
  }
  if (pace?.state === 'on-pace') return t('chat.usage.pace.valueOnPace', values)
  if (pace?.state === 'ahead') return t('chat.usage.pace.valueAheadNoRunout', values)
  return t('chat.usage.pace.valuePlain', values)
}

function formatAmount(t: Translator, amount: number, unit: string): string {
  // Dollars get their sign and two decimals, as in $4.50. Other units become a bare number, and
  // the message has to name the unit.
  const money = unit === 'usd' ? ({ style: 'currency', currency: 'USD' } as const) : {}
  return new Intl.NumberFormat(t.locale, { maximumFractionDigits: 2, ...money }).format(amount)
}

export function formatPlanBalance(
  t: Translator,
  balance: Pick<UsageBalance, 'unit' | 'grantedTotal'> & { remaining: number | null },
): string {
  const { unit, grantedTotal = null } = balance
  // Null means that the balance isn't known. Zero is a real balance and is written as an amount.
  if (balance.remaining === null) return t('chat.usage.planBalanceUnavailable')
  const remaining = formatAmount(t, balance.remaining, unit)
  const isCredits = unit === 'credits'
  if (grantedTotal === null) {
    return t(isCredits ? 'chat.usage.planCreditsLeftUnmetered' : 'chat.usage.planAmountLeftUnmetered', { remaining })
  }
  const included = formatAmount(t, grantedTotal, unit)
  return t(isCredits ? 'chat.usage.planCreditsLeft' : 'chat.usage.planAmountLeft', { remaining, included })
}

export const formatIncluded = (t: Translator, { includedPerCycle, unit }: UsageBalance): string | undefined =>
  includedPerCycle === null
    ? undefined
    : t('chat.usage.planIncluded', { amount: formatAmount(t, includedPerCycle, unit) })

/** Names a window by its length, and by the model that it counts for. */
export function windowLabel(t: Translator, { kind, label }: Pick<UsageWindow, 'kind' | 'label'>): string {
  // A kind without a text of its own is named by its label, or else by the raw kind. The check
  // below then keeps that label from appearing twice.
  const name =
    kind === '5h' ? t('chat.usage.window.fiveHours') : kind === '7d' ? t('chat.usage.window.week') : (label ?? kind)
  return label === undefined || label === name ? name : `${name} · ${label}`
}

const plainTexts = {
  'rate-limited': 'chat.usage.error.rateLimited',
  'endpoint-refused': 'chat.usage.error.endpointRefused',
  network: 'chat.usage.error.network',
  parse: 'chat.usage.error.parse',
  unsupported: 'chat.usage.error.unsupported',
  'env-token-rejected': 'chat.usage.error.envTokenRejected',
} as const
const namedTexts = {
  unauthenticated: 'chat.usage.error.unauthenticated',
  'token-expired': 'chat.usage.error.tokenExpired',
  'scope-limited': 'chat.usage.error.scopeLimited',
  'host-unsupported': 'chat.usage.error.hostUnsupported',
} as const

/** The message for a failed reading; undefined for a code that this version doesn't know. */
export function usageErrorMessage(t: Translator, error: UsageError, agent: string): string | undefined {
  const { code, adapterId, credentialSource, message } = error
  // Has to come before the tables, since namedTexts also holds this code and would answer with the
  // general message.
  if (code === 'unauthenticated' && adapterId === 'copilot') return t('chat.usage.error.copilotUnauthenticated')
  // Own keys alone count, so a code such as 'toString' can't match something inherited. This check
  // is what justifies the cast.
  if (Object.hasOwn(plainTexts, code)) return t(plainTexts[code as keyof typeof plainTexts])
  if (Object.hasOwn(namedTexts, code)) return t(namedTexts[code as keyof typeof namedTexts], { agent })
  if (code === 'unknown') return t('chat.usage.error.unknown', { message })
  if (code !== 'credential-unreadable') return undefined
  return credentialSource
    ? t('chat.usage.error.credentialUnreadableIn', { agent, source: credentialSource })
    : t('chat.usage.error.credentialUnreadable', { agent })
}
