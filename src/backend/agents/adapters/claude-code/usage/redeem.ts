/*
 * Spends one reset credit by a single POST to the account service, for the organisation named in
 * Claude's config file. IDs, credentials and organisation are checked in turn before the request,
 * and the first one missing throws. An answer becomes either a reset with its number of windows or
 * a known reason why nothing changed. Anything else throws, so a returned value is an outcome the
 * service has stated.
 */
import { listOf, parseJson, recordOf, textOf } from '#common/json/read.ts'
import type { Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { readClaudeConfig } from '../config/config-file.ts'
import { readClaudeCredentials } from '../sign-in/credentials.ts'
import { isServiceId } from './reset-credits.ts'

export interface RedeemOptions {
  /** Where the account service keeps its organisations. It is not published, so it comes from a setting. */
  serviceAddress: string
  resolveVersion(): Promise<string | null>
  fetchFn: (url: string, init: RequestInit) => Promise<Response>
  now?: number
  timeoutMs?: number
}

/**
 * Answers in which the service declined without changing the usage. They are returned as codes and
 * not thrown.
 */
const unchanged = new Map<unknown, 'nothing_to_reset' | 'already_redeemed' | 'no_credit'>([
  ['not_limited', 'nothing_to_reset'],
  ['already_used', 'already_redeemed'],
  ['ineligible', 'no_credit'],
])

/** Redeems a credit that resets the usage. The same `requestId` again is the same redemption. */
export async function redeemResetCredit(env: Environment, creditId: string, requestId: string, options: RedeemOptions) {
  const { serviceAddress, fetchFn, now = Date.now(), timeoutMs = 15_000 } = options
  if (!isServiceId(creditId)) throw new Error('A valid reset credit ID is required')
  if (!isServiceId(requestId)) throw new Error('A valid reset request ID is required')
  const credentials = await readClaudeCredentials(env, now)
  if (!credentials) throw new Error('Sign in to Claude Code before redeeming a reset')
  const organisation = textOf(recordOf(readClaudeConfig(env)?.oauthAccount)?.organizationUuid)
  if (!organisation) throw new Error('Unable to find the Claude organization for this account')

  // The organisation is encoded because it comes from a file and becomes one segment of the path.
  const response = await fetchFn(`${serviceAddress}/${encodeURIComponent(organisation)}/reset_rate_limits`, {
    method: 'POST',
    headers: {
      Authorization: `Bearer ${credentials.accessToken}`,
      'User-Agent': `claude-cli/${(await options.resolveVersion()) ?? 'unknown'} (external, cli)`,
      'anthropic-beta': 'oauth-2025-04-20',
      'Content-Type': 'application/json',
    },
    body: JSON.stringify({ program: 'cedar_ember', grant_id: creditId, request_id: requestId }),
    signal: AbortSignal.timeout(timeoutMs),
  })
  if (!response.ok) throw new Error(`Claude reset redemption failed (HTTP ${response.status})`)
  const body = recordOf(parseJson(await response.text()))
  if (!body) throw new Error('Unrecognised Claude reset response')
  // A confirmed reset counts as at least one window, even if `cleared` is absent or empty. Two
  // entries give 2.
  if (body.result === 'reset') return { code: 'reset' as const, windowsReset: Math.max(1, listOf(body.cleared).length) }
  const code = unchanged.get(body.result)
  // An unknown result does not tell whether the credit was spent, so the error says unconfirmed
  // rather than refused.
  if (!code) throw new Error(`Claude reset redemption unconfirmed (${String(body.result)})`)
  return { code, windowsReset: 0 }
}
