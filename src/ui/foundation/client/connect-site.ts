import { isSessionTokenValid, isServedPage, readSessionToken } from './session-token.ts'

/** Where a browser gets a session for a machine that it reaches through the relay. */
export interface ConnectSite {
  /** Matches the host names under which the relay serves machines; the first group is the machine's id. */
  hostPattern: RegExp
  /** Followed by the machine's id. */
  address: string
}

/** Goes where a session can be had, when the page came through the relay and has none that is valid. */
export async function redirectToConnectSite(site: ConnectSite | undefined): Promise<boolean> {
  const hostId = site?.hostPattern.exec(location.hostname)?.[1]
  if (!site || !hostId || !isServedPage() || window.top !== window || !navigator.onLine) return false
  const token = readSessionToken()
  if (token !== undefined && (await isSessionTokenValid(location.origin, token))) return false
  location.replace(`${site.address}/${encodeURIComponent(hostId)}`)
  return true
}
