import { planWindowKinds, type UsageResetOutcome } from '#common/agents/usage.ts'
import { finiteNumberOf, parseJson, recordOf, recordsOf } from '#common/json/read.ts'
import type { AdapterHost } from '#backend/agents/adapters/adapter-host.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import type { FetchedUsage, UsageRequest } from '#backend/agents/adapters/members/usage.ts'
import { failedUsage, usageFailureOf } from '#backend/agents/adapters/shared/usage-errors.ts'
import { codexId } from '../home.ts'
import { readTokens } from '../sign-in.ts'
import { buildUsageWindow, kindOfMinutes, lengthOfWindow } from './windows.ts'

export interface AccountService {
  address: string
  fetch: AdapterHost['fetch']
  timeoutMs?: number
}

export const resetCodes = ['reset', 'nothing_to_reset', 'no_credit', 'already_redeemed'] as const

/** Asks the account service, with a `body` by POST. Undefined without a stored login. */
function ask(env: Environment, service: AccountService, path: string, body?: object): Promise<Response> | undefined {
  const { address, fetch, timeoutMs = 15_000 } = service
  const { access, accountId } = readTokens(env)
  if (!access) return undefined
  const headers = {
    Authorization: `Bearer ${access}`,
    'User-Agent': 'orvane',
    originator: 'orvane',
    Accept: 'application/json',
    'Content-Type': 'application/json',
    ...(accountId && { 'chatgpt-account-id': accountId }),
  }
  const sent = body && { method: 'POST', body: JSON.stringify(body) }
  return fetch(address + path, { headers, redirect: 'error', signal: AbortSignal.timeout(timeoutMs), ...sent })
}

export async function fetchServiceUsage(
  env: Environment,
  { now, logger }: UsageRequest,
  service: AccountService,
): Promise<FetchedUsage> {
  const response = await ask(env, service, '/usage')
  if (!response) return failedUsage(codexId, now, { code: 'unauthenticated', message: 'Sign in to Codex' })
  const limit = recordOf(recordOf(parseJson(await response.text()))?.rate_limit)
  if (!response.ok) return failedUsage(codexId, now, usageFailureOf(response, `HTTP ${response.status}`, now))
  if (!limit) return failedUsage(codexId, now, { code: 'parse', message: 'Unrecognised Codex usage response' })
  const records = recordsOf([limit.primary_window, limit.secondary_window])
  const windows = planWindowKinds.flatMap((kind, place) => {
    // A plan without the short window has the long one first.
    const record = records.find((one, at) => {
      const length = lengthOfWindow(one)
      return length === undefined ? at === place : kindOfMinutes(length / 60_000) === kind
    })
    return buildUsageWindow(kind, record, now, logger) ?? []
  })
  return { snapshot: { adapterId: codexId, fetchedAt: now, windows }, error: null }
}

export async function redeemAtService(
  env: Environment,
  creditId: string,
  requestId: string,
  service: AccountService,
): Promise<UsageResetOutcome> {
  const sent = { redeem_request_id: requestId, credit_id: creditId }
  const response = await ask(env, service, '/rate-limit-reset-credits/consume', sent)
  if (!response) throw new Error('Sign in to Codex before redeeming a reset')
  const body = recordOf(parseJson(await response.text()))
  if (!response.ok) throw new Error(`Codex reset redemption failed (HTTP ${response.status})`)
  if (!body) throw new Error('Unrecognised Codex reset response')
  const code = resetCodes.find((known) => known === body.code)
  if (!code) throw new Error('Unrecognised Codex reset outcome')
  return { code, windowsReset: finiteNumberOf(body.windows_reset) ?? 0 }
}
