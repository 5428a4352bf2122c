import { connectPageMeta } from '#common/server/http.ts'
import { checkSessionToken, isServedPage, readSessionToken } from './session-token.ts'

/** Where a page that came through the relay gets a session; the server names it only in pages that it serves there. */
export const findConnectSite = (): string | undefined =>
  document.querySelector<HTMLMetaElement>(`meta[name="${connectPageMeta}"]`)?.content

/** Goes where a browser gets a session for this machine, when the page came through the relay and has no valid one. */
export async function redirectToConnectSite(): Promise<boolean> {
  const address = findConnectSite()
  if (!address || !isServedPage() || window.top !== window || !navigator.onLine) return false
  const token = readSessionToken()
  if (token !== undefined && (await checkSessionToken(location.origin, token)) !== 'refused') return false
  location.replace(address)
  return true
}
