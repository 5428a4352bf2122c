import { isRecord, textOf } from '#common/json/read.ts'
import { serverPaths } from '#common/server/http.ts'
import { RequestContract } from '#contract/index.ts'
import { requestHeaders } from '#contract/requests/http.ts'
import { askPatiently } from './ask-patiently.ts'
import { ConnectionLostError } from './errors.ts'

/** What lets a served page into the back end; a browser keeps one for each server. */
const storageKey = 'orvane.sessionToken'

export const readSessionToken = (): string | undefined => localStorage.getItem(storageKey) ?? undefined

const storeSessionToken = (token: string): void => localStorage.setItem(storageKey, token)

export const isServedPage = (): boolean => location.protocol === 'http:' || location.protocol === 'https:'

/** Whether the server takes a token; `unknown` while it doesn't answer. */
export async function checkSessionToken(
  baseUrl: string,
  token: string | undefined,
): Promise<'good' | 'refused' | 'unknown'> {
  const { path } = RequestContract.app.getConnectionRole
  try {
    const { ok, status } = await fetch(new URL(path, baseUrl), {
      headers: requestHeaders({ method: 'GET', path }, token),
    })
    return ok ? 'good' : status === 401 ? 'refused' : 'unknown'
  } catch {
    return 'unknown'
  }
}

/**
 * The token in the page's address, unless the server refuses it: anybody can write a link, and the browser's own token must
 * outlive it. One that could not be checked stays in the address, so that loading the page again tries again.
 */
export async function takeAddressToken(): Promise<string | undefined> {
  const token = isServedPage() && new URLSearchParams(location.search).get('token')
  if (!token) return undefined
  const verdict = token === readSessionToken() ? 'good' : await checkSessionToken(location.origin, token)
  if (verdict === 'unknown') return token
  if (verdict === 'good') storeSessionToken(token)
  filterAddressQuery((name) => name === 'mode')
  return verdict === 'good' ? token : undefined
}

/** Takes parameters out of the page's address, where they would be shared, bookmarked and sent again. */
export function filterAddressQuery(isKept: (name: string) => boolean): void {
  const address = new URL(location.href)
  const kept = [...address.searchParams].filter(([name]) => isKept(name))
  address.search = new URLSearchParams(kept).toString()
  history.replaceState(history.state, '', address)
}

export type PairingKind = 'connect' | 'bootstrap'

let pairingRefusal: PairingKind | undefined

/** The kind of the code in the page's address, when the server refused it and the page has no other way in. */
export const readPairingRefusal = (): PairingKind | undefined => pairingRefusal

const retryDelaysMs = [300, 1000, 3000]

/**
 * Signs the browser in with the code in the page's address, if there is one, and takes the code out of it. A code that
 * could not be handed in stays, so that loading the page again tries again.
 */
export async function exchangeUrlAuthParams(): Promise<boolean> {
  if (!isServedPage()) return false
  const query = new URLSearchParams(location.search)
  const kind = (['connect', 'bootstrap'] as const).find((name) => query.has(name))
  if (!kind) return false
  const code = query.get(kind)

  const label = navigator.userAgent
  const request =
    kind === 'connect'
      ? { path: serverPaths.connect, body: { connectToken: code, label } }
      : { path: serverPaths.exchange, body: { bootstrap: code, label } }
  const options = {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(request.body),
  }
  const send = () =>
    fetch(new URL(request.path, location.origin), options).catch((err: unknown) => {
      throw new ConnectionLostError(err)
    })
  const response = await askPatiently(send, retryDelaysMs).catch(() => null)
  if (!response) return false

  const answer: unknown = response.ok ? await response.json().catch(() => null) : null
  const token = isRecord(answer) ? textOf(answer.token) : undefined
  if (token) storeSessionToken(token)
  else if (response.status === 401 && readSessionToken() === undefined) pairingRefusal = kind
  filterAddressQuery((name) => name !== 'connect' && name !== 'bootstrap')
  return true
}
