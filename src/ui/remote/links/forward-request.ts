import { isPort } from '#common/remote/connection-config.ts'
import type { PortForwardRequest } from '#common/remote/remote-bridge.ts'

/** Of an address that means the host itself, such as a development server that an agent has started there. */
export function toForwardRequest(address: string): PortForwardRequest | undefined {
  const url = URL.parse(address)
  if (url?.protocol !== 'http:' && url?.protocol !== 'https:') return undefined
  const isOwnMachine = /^(?:localhost|.+\.localhost|127(?:\.\d+){3}|0\.0\.0\.0|\[::1?\])$/.test(url.hostname)
  const port = Number(url.port || (url.protocol === 'https:' ? 443 : 80))
  return isOwnMachine && isPort(port) ? { remotePort: port } : undefined
}
