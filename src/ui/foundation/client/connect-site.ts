import { connectPageMeta } from '#common/server/http.ts'
import { isSessionTokenValid, isServedPage, readSessionToken } from './session-token.ts'

/**
 * Goes where a browser gets a session for this machine, when the page came through the relay and has none that is valid. The
 * server names that place only in pages that it serves there.
 */
export async function redirectToConnectSite(): Promise<boolean> {
  const address = document.querySelector<HTMLMetaElement>(`meta[name="${connectPageMeta}"]`)?.content
  if (!address || !isServedPage() || window.top !== window || !navigator.onLine) return false
  const token = readSessionToken()
  if (token !== undefined && (await isSessionTokenValid(location.origin, token))) return false
  location.replace(address)
  return true
}
