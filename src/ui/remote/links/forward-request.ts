import { isPort } from '#common/remote/connection-config.ts'
import type { PortForwardRequest } from '#common/remote/remote-bridge.ts'

const literal = /^(?:127(?:\.\d+){3}|0\.0\.0\.0|\[::1?\])$/
/** Where the host's own name finds the server as well. */
const anyAddress = new Set(['127.0.0.1', '0.0.0.0', '[::]'])

/**
 * Finds which port of the host an address means, such as that of a development server that an agent has started there.
 */
export function toForwardRequest(address: string): PortForwardRequest | undefined {
  const url = URL.parse(address)
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:') return undefined
  const isOwnMachine = /^(?:.+\.)?localhost$/.test(url.hostname) || literal.test(url.hostname)
  const port = Number(url.port || (url.protocol === 'https:' ? 443 : 80))
  if (!isOwnMachine || !isPort(port)) return undefined
  const isOneAddress = literal.test(url.hostname) && !anyAddress.has(url.hostname)
  return { remotePort: port, ...(isOneAddress && { remoteHost: url.hostname.replace(/[[\]]/g, '') }) }
}

/** Gives the address where the host's port is open on this computer, which is on one loopback address alone. */
export function toLocalAddress(address: string, localPort: number): string {
  const url = new URL(address)
  if (literal.test(url.hostname)) url.hostname = 'localhost'
  url.port = String(localPort)
  return url.href
}
