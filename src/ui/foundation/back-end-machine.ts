import { getHostBridge } from './host-bridge.ts'

const loopback = ['localhost', '127.0.0.1', '[::1]']

/** The page is shown on the computer that its back end runs on. */
export function isOnBackEndsComputer(): boolean {
  const host = getHostBridge()
  return host ? host.bindingKind !== 'remote' : loopback.includes(location.hostname)
}

/** The name of the back end's computer, where that is another one and its name is known. */
export const remoteComputerName = (): string | undefined =>
  isOnBackEndsComputer() || loopback.includes(location.hostname) ? undefined : location.hostname
