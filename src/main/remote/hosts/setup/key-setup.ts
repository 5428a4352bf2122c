import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { KeyInstallResult } from '#common/remote/remote-bridge.ts'
import { installPublicKeyWithPassword } from '#backend/remote/ssh/install-key.ts'
import { generateSshKey, type KeyHome } from '../keys/generated-keys.ts'

/** Makes a key for the connection's account. It stays only when the host took it. */
export async function installSshKeyWithPassword(
  config: ConnectionConfig,
  password: string,
  keyHome: KeyHome,
  signal?: AbortSignal,
): Promise<KeyInstallResult> {
  if (!config.sshHost) return { ok: false, stderr: 'SSH connection config missing `sshHost`' }
  const key = await generateSshKey(config, keyHome)
  try {
    const install = { config, password, publicKeyPath: key.tmpPublicPath, signal }
    const { ok, stderr } = await installPublicKeyWithPassword(install)
    if (ok) return { ok, stderr: '', sshIdentityFile: (await key.finalize()).privatePath }
    await key.discard()
    return { ok, stderr }
  } catch (err) {
    await key.discard()
    throw err
  }
}
