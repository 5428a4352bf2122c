/*
 * Sends the requests for comments to provider APIs and turns unsuccessful answers into
 * `UpstreamStatusError`. Its `refused` flag separates lasting refusals from failures that may
 * pass, which decides how the caller reports them. `linkedPages` reads the paging links from the
 * responses that come back.
 */
import { pathIsWithinBase } from '#common/providers/addresses/base-urls.ts'
import { parseJson } from '#common/json/read.ts'
import { readResponseText } from '#backend/foundation/utilities/response-text.ts'
import type { Fetch } from '#backend/foundation/utilities/timeout-controller.ts'
import { readProviderErrorMessage } from '#backend/providers/clients/core/response.ts'
import { createJiraApiBaseResolver } from '#backend/providers/integrations/credentials/jira-api-base.ts'
import { fetchAuthorizedMedia } from '#backend/providers/integrations/credentials/media.ts'
import type { ItemToken } from './item-tokens.ts'

/**
 * A plain 403 counts as a refusal, but a 403 that shows throttling doesn't.
 */
const refusalStatuses = [401, 403, 404, 410]

export class UpstreamStatusError extends Error {
  override readonly name = 'UpstreamStatusError'
  readonly status: number
  /** Whether the host has refused the request, so that repeating it would not help. */
  readonly refused: boolean

  constructor(status: number, { refused = false, throttled = false, reason = '' } = {}) {
    super(`The provider answered with status ${status}${reason && `: ${reason}`}`)
    this.status = status
    // An explicit `refused` wins over both the status and `throttled`.
    this.refused = refused || (refusalStatuses.includes(status) && !throttled)
  }
}

/**
 * The origin covers scheme, host and port, so the same host on another port lies outside.
 * Addresses with a user name are rejected, too.
 */
export function liesWithin(url: URL, base: string): boolean {
  const { origin, pathname } = new URL(base)
  return url.origin === origin && !url.username && pathIsWithinBase(url.pathname, pathname)
}

/** Sends a request below an API's base address. With a `body` it is a POST. */
export type ApiRequest = (path: string, body?: object) => Promise<{ json: unknown; response: Response }>

/**
 * Creates the function that sends requests. The token goes to addresses inside `base` only. The time limit is that of
 * `fetch`.
 */
export const createApiRequest =
  (fetch: Fetch, base: string, token: ItemToken, accepted: Record<string, string> = {}): ApiRequest =>
  async (path, body) => {
    // Without a body this is undefined, and spreading it below leaves a plain GET.
    const post = body && { method: 'POST', body: JSON.stringify(body) }
    // With `redirect: 'manual'`, `fetch` doesn't follow a redirect by itself, which would bypass
    // the check of the address against `base`.
    const outcome = await fetchAuthorizedMedia(
      (address, headers) => fetch(address, { ...post, headers, redirect: 'manual' }),
      base + path,
      {
        Accept: 'application/json',
        ...accepted,
        ...(body && { 'Content-Type': 'application/json' }),
        Authorization: token.authorization,
      },
      (url) => (liesWithin(url, base) ? 'authed' : undefined),
    )
    if ('refused' in outcome) throw new UpstreamStatusError(outcome.refused, { refused: true })
    const { response } = outcome
    // A successful answer that can't be parsed gives `json: undefined` instead of an error, so
    // callers must check its shape.
    if (response.ok) return { json: await response.json().catch(() => undefined), response }
    const text = await readResponseText(response)
    const saysThrottled = /rate limit/i.test(text)
    const { headers } = response
    // Throttling can arrive with a status such as 403. Without these signs it would pass for a
    // lasting refusal.
    const throttled = saysThrottled || headers.has('retry-after') || headers.get('x-ratelimit-remaining') === '0'
    throw new UpstreamStatusError(response.status, { throttled, reason: readProviderErrorMessage(parseJson(text)) })
  }

export const createJiraApiBase = (fetch: Fetch) =>
  createJiraApiBaseResolver<ItemToken>({
    get: (url) => fetch(url, { redirect: 'manual' }),
    authedGet: (url, token) => fetch(url, { headers: { Authorization: token.authorization }, redirect: 'manual' }),
  })

export type JiraApiBase = ReturnType<typeof createJiraApiBase>

/** The page numbers in a Link header, by their relation. */
export function linkedPages({ headers }: Response): { next?: number; last?: number } {
  const links = (headers.get('link') ?? '').matchAll(/<([^<>]*)>\s*;\s*rel="?(next|last)\b/g)
  // A link to `?per_page=100&page=7` with `rel="last"` gives `{ last: 7 }`; `per_page` doesn't
  // match, as `page` must follow `?` or `&`. A link without a page number gives 0, so the relation
  // still counts as present.
  return Object.fromEntries(links.map(([, url, name]) => [name, Number(/[?&]page=(\d+)/.exec(url!)?.[1] ?? 0)]))
}
