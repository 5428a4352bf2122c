import type { HostAddress, HostKeys } from '#common/remote/remote-bridge.ts'
import {
  captureHostKeysViaSsh,
  fingerprintOf,
  scanHostKeys,
  sshConfigRedirects,
} from '#backend/remote/ssh/host-keys.ts'

/** The keys by which ssh will know the host, for the person to confirm. Nothing when it shows none. */
export async function readHostKeys({ sshHost, sshPort, sshAlias }: HostAddress): Promise<HostKeys | undefined> {
  const raw = sshAlias
    ? await captureHostKeysViaSsh(sshAlias, undefined)
    : (await sshConfigRedirects(sshHost, sshPort))
      ? await captureHostKeysViaSsh(sshHost, sshPort)
      : await scanHostKeys(sshHost, sshPort)
  const fingerprint = raw && (await fingerprintOf(raw))
  return raw && fingerprint ? { raw, fingerprint } : undefined
}
