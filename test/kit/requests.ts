import { readErrorAnswer } from '#common/server/coded-error.ts'
import { createRequestClient } from '#contract/requests/calls.ts'
import { buildRequestCall } from '#contract/requests/http.ts'

/** Asks a server for something, as a signed-in page would. Fails with the server's own words. */
export type PageRequest = <Answer>(path: string, body?: unknown, method?: string) => Promise<Answer>

/** Uses the address that a server prints when it starts. What it answers outlives restarts on the same port. */
export async function signInAt(signInAddress: string): Promise<PageRequest> {
  const { origin, searchParams } = new URL(signInAddress)
  let token = ''
  const request: PageRequest = async <Answer>(path: string, body?: unknown, method?: string) => {
    const response = await fetch(origin + path, {
      method: method ?? (body === undefined ? 'GET' : 'POST'),
      headers: { Authorization: `Bearer ${token}` },
      body: JSON.stringify(body),
    })
    const text = await response.text()
    if (!response.ok) throw new Error(`${path} was answered ${response.status}: ${text}`)
    return (text ? JSON.parse(text) : undefined) as Answer
  }
  const bootstrap = searchParams.get('bootstrap')
  ;({ token } = await request<{ token: string }>('/api/auth/exchange', { bootstrap }))
  return request
}

/** The typed client of a page that holds this session token. */
export const pageClient = (origin: string, token: string) =>
  createRequestClient('http', async ({ entry }, args) => {
    const { path, method, body } = buildRequestCall(entry, args)
    const response = await fetch(origin + path, {
      method,
      // A kept connection may be closed by the server in the moment in which it is used again.
      headers: { Authorization: `Bearer ${token}`, Connection: 'close' },
      body: typeof body === 'string' ? body : JSON.stringify(body),
    })
    const text = await response.text()
    if (!response.ok) throw readErrorAnswer(response.status, text)
    return text ? JSON.parse(text) : undefined
  })

/** A client for the address that a server prints when it starts. */
export async function pageClientAt(signInAddress: string) {
  const { origin, searchParams } = new URL(signInAddress)
  const body = JSON.stringify({ bootstrap: searchParams.get('bootstrap') })
  const answer = await fetch(`${origin}/api/auth/exchange`, { method: 'POST', body })
  const { agent, aiTriggers, app, git, insights, provider, sync, terminal, tunnel } = pageClient(
    origin,
    ((await answer.json()) as { token: string }).token,
  )
  return { agent, aiTriggers, app, git, insights, provider, sync, terminal, tunnel }
}
