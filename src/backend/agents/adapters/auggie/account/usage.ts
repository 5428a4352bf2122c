/*
 * Fetches an Auggie account's balance from the tenant that its session names. There are two
 * endpoints with different answers, each with a reader that turns its fields into the same
 * balance. They are asked in turn under one time limit, and the first readable balance wins. When
 * the secondary endpoint had to help out, that is remembered per session for a while, so the next
 * fetch starts there. If both fail, the more telling failure is reported.
 */
import { hash } from 'node:crypto'
import type { UsageBalance, UsageErrorCode } from '#common/agents/usage.ts'
import { finiteNumberOf, isRecord, parseJson, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { clipText } from '#common/text/clip-text.ts'
import { errorMessage } from '#common/text/error-message.ts'
import type { AdapterHost } from '#backend/agents/adapters/adapter-host.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { FetchedUsage } from '#backend/agents/adapters/members/usage.ts'
import {
  failedUsage,
  mayCarryToken,
  usageFailureOf,
  type UsageFailure,
} from '#backend/agents/adapters/shared/usage-errors.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { auggieId, balancePaths, dataFolderOf } from '../program.ts'
import { readSession } from './session.ts'

type Source = keyof typeof balancePaths
/**
 * The status is set only when the service answered with an HTTP error, not after a network or
 * parse failure.
 */
type Answer = { balance: UsageBalance } | { failure: UsageFailure; status?: number }

export interface UsageOptions {
  now?: number
  timeoutMs?: number
  logger?: ScopedLogger
}

const preferenceMs = 6 * 3_600_000
const mostPreferences = 64
/** Failures from the least telling to the most: when both endpoints fail, the later in this list is reported. */
const failureRanks: UsageErrorCode[] = ['unknown', 'network', 'parse', 'endpoint-refused', 'unauthenticated']
/** Until when a tenant is asked at the secondary endpoint first, by the digest of the session. */
const preferences = new Map<string, number>()

/**
 * Numbers may come as text: "7" gives 7. Blank text must not reach Number, which would make it 0
 * and so show an empty balance instead of none.
 */
const numberOf = (value: unknown) =>
  finiteNumberOf(typeof value === 'string' && value.trim() ? Number(value) : value) ?? null
const planNameOf = (value: unknown) => textOf(value)?.trim() || null

/**
 * Without a remaining amount there is no balance. The total is kept only when it is positive and
 * not below what remains: 5 of 20 keeps 20, while 5 of 0 gives null. The unit's name is trimmed
 * and lowercased first, so "USD " is read as usd.
 */
export function readPrimaryBalance(body: JsonRecord): UsageBalance | undefined {
  const [remaining, total] = [numberOf(body.usage_units_remaining), numberOf(body.usage_units_total) ?? 0]
  if (remaining === null) return undefined
  const display = recordOf(body.display_info)
  const unit = textOf(display?.usage_unit_display_name)?.trim().toLowerCase()
  return {
    planName: planNameOf(display?.plan_display_name),
    remaining,
    includedPerCycle: numberOf(body.included_usage_units_per_billing_cycle),
    grantedTotal: total > 0 && total >= remaining ? total : null,
    unit: unit === 'credits' || unit === 'usd' ? unit : 'unknown',
  }
}

/**
 * This answer gives its unit as a number, and no granted total is read from it.
 */
function readSecondaryBalance(body: JsonRecord): UsageBalance | undefined {
  const remaining = numberOf(body.amount_remaining)
  if (remaining === null) return undefined
  const unit = body.usage_unit === 1 ? 'credits' : body.usage_unit === 2 ? 'usd' : 'unknown'
  const includedPerCycle = numberOf(body.amount_included_per_cycle)
  return { planName: planNameOf(body.plan_name), remaining, includedPerCycle, grantedTotal: null, unit }
}

/**
 * Puts one question to one endpoint. HTTP errors, unreadable bodies and thrown errors all become a
 * failure value, so that the caller can go on to the other endpoint.
 */
async function askBalance(
  fetch: AdapterHost['fetch'],
  source: Source,
  url: URL,
  token: string,
  signal: AbortSignal,
  logger?: ScopedLogger,
): Promise<Answer> {
  const began = Date.now()
  const log = (message: string, fields: object) =>
    logger?.debug(message, { source, durationMs: Date.now() - began, ...fields })
  const unparsed = (message: string): Answer => ({ failure: { code: 'parse', message } })
  try {
    const json = 'application/json'
    const headers = { Authorization: `Bearer ${token}`, 'User-Agent': 'orvane', 'Content-Type': json, Accept: json }
    // A redirect is treated as an error, so the token isn't carried on to another address.
    const response = await fetch(url.href, { method: 'POST', headers, body: '{}', redirect: 'error', signal })
    const { status } = response
    const text = await response.text()
    if (!response.ok) {
      // The token is cut out before the text is clipped. The other way round, a token that crosses
      // the 200th character would be cut in two, no longer match, and stay partly visible. A blank
      // body falls back to the status, as in "HTTP 500".
      const message = clipText(text.replaceAll(token, '[redacted]').trim(), 200) || `HTTP ${status}`
      const failure = usageFailureOf(response, message, Date.now())
      log('auggie usage fetch non-ok', { status, code: failure.code, retryAfterMs: failure.retryAfterMs })
      return { failure, status }
    }
    // Undefined means that the text wasn't JSON. Valid JSON that isn't an object, such as null,
    // gets a message of its own.
    const body = parseJson(text)
    if (body === undefined) log('auggie usage parse failed', {})
    if (!isRecord(body))
      return unparsed(body === undefined ? 'Augment usage JSON is unreadable' : 'Usage response was not an object')
    const balance = source === 'primary' ? readPrimaryBalance(body) : readSecondaryBalance(body)
    if (!balance) return unparsed('No readable Auggie balance in usage response')
    log('auggie usage fetch ok', { windows: [], unit: balance.unit })
    return { balance }
  } catch (err) {
    const message = errorMessage(err).replaceAll(token, '[redacted]')
    log('auggie usage fetch failed', { error: message })
    return { failure: { code: 'network', message } }
  }
}

/** The account's usage. Never fails. `bearerRefused`: the service does not know the session. */
export async function fetchAuggieUsage(
  fetch: AdapterHost['fetch'],
  env: Environment,
  { now = Date.now(), timeoutMs = 10_000, logger }: UsageOptions = {},
): Promise<{ result: FetchedUsage; bearerRefused: boolean }> {
  const fail = (failure: UsageFailure, status?: number) => ({
    result: failedUsage(auggieId, now, failure),
    bearerRefused: status === 401,
  })
  const session = await readSession(env)
  if (!session) {
    const message = 'No Augment session — sign in through Auggie or paste the JSON from `auggie token print`'
    return fail({ code: 'unauthenticated', message })
  }
  // The address must end in one slash, or resolving a relative path against it would drop the last
  // part of the tenant's own path.
  const tenant = URL.parse(session.tenantURL.replace(/\/*$/, '/'))
  if (!tenant || !mayCarryToken(tenant))
    return fail({ code: 'unauthenticated', message: 'Augment session has no usable tenant URL' })

  // The map's key is a digest, so the token itself isn't kept there. A new token, tenant or data
  // folder gives a new key and starts again at the primary endpoint.
  const digest = hash('sha256', JSON.stringify([dataFolderOf(env), session.tenantURL, session.accessToken]))
  const prefersSecondary = (preferences.get(digest) ?? 0) > now
  // Shared by both requests: time spent on the first is taken from the second.
  const signal = AbortSignal.timeout(timeoutMs)
  let kept: Extract<Answer, { failure: unknown }> = {
    failure: { code: 'unknown', message: 'Auggie usage unavailable' },
  }
  for (const source of prefersSecondary ? (['secondary', 'primary'] as const) : (['primary', 'secondary'] as const)) {
    if (signal.aborted) break
    const address = new URL(balancePaths[source], tenant)
    const answer = await askBalance(fetch, source, address, session.accessToken, signal, logger)
    if ('balance' in answer) {
      // An answer from the primary endpoint ends the preference.
      if (source === 'primary') preferences.delete(digest)
      else if (!prefersSecondary) preferences.set(digest, now + preferenceMs)
      // A map keeps the order of insertion, so the first key is the one that was added longest
      // ago.
      if (preferences.size > mostPreferences) preferences.delete(preferences.keys().next().value!)
      const snapshot = { adapterId: auggieId, fetchedAt: now, windows: [], planBalance: answer.balance }
      return { result: { snapshot, error: null }, bearerRefused: false }
    }
    // A rate limit ends the fetch without asking the other endpoint.
    if (answer.failure.code === 'rate-limited') return fail(answer.failure)
    // An equal rank also replaces, so of two equal failures the later is kept. A parse failure
    // followed by a network failure stays, as it ranks higher. The status travels along, because
    // bearerRefused is read from the kept answer.
    if (failureRanks.indexOf(answer.failure.code) >= failureRanks.indexOf(kept.failure.code)) kept = answer
  }
  return fail(kept.failure, kept.status)
}
