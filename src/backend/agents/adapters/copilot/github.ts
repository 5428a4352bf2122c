/*
 * Sends GET requests with a bearer token to GitHub's API and, built on that, looks up the login of
 * a token.
 */
import { recordOf, textOf } from '#common/json/read.ts'
import type { AdapterHost } from '../adapter-host.ts'

export type GithubFetch = AdapterHost['fetch']

export const userAgent = 'orvane-copilot-device-auth'

const timeoutMs = 10_000

/**
 * An error status doesn't reject, so callers have to look at `ok` themselves; running into the
 * time limit does.
 */
export function getFromGithub(fetch: GithubFetch, path: string, token: string): Promise<Response> {
  const headers = { Accept: 'application/vnd.github+json', Authorization: `Bearer ${token}`, 'User-Agent': userAgent }
  return fetch(`https://api.github.com${path}`, { headers, signal: AbortSignal.timeout(timeoutMs) })
}

/** The user name that a token belongs to; null when GitHub doesn't tell. */
export async function fetchGithubLogin(fetch: GithubFetch, token: string): Promise<string | null> {
  try {
    const response = await getFromGithub(fetch, '/user', token)
    // A refused token, a body without a login and an empty login all end as null.
    return (response.ok && textOf(recordOf(await response.json())?.login)) || null
  } catch {
    return null
  }
}
