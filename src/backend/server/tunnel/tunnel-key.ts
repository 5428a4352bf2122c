import { hash, sign } from 'node:crypto'
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { protectOwnFiles } from '#backend/foundation/files/own-files.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import {
  formatOpenSshKey,
  generateKey,
  keyTypeName,
  parseOpenSshKey,
  publicKeyBlob,
  signingKeyOf,
  type Ed25519Key,
} from './openssh-key.ts'

/** The key with which this machine signs in at the relay. */
export interface TunnelKey {
  privateKeyPath: string
  publicKeyLine: string
  fingerprint: string
  /** Proves to the identity service that this machine, which registers the key for the user, has its private half. */
  provePossession(userId: string): string
}

export interface TunnelKeyFile {
  /** Loads the key, and creates a new one when none can be read. */
  load(): TunnelKey
  dispose(): void
}

const comment = 'orvane-tunnel'
const proofContext = 'orvane-tunnel-key-v1:'

export function createTunnelKeyFile(dataDir: string, logger: ScopedLogger): TunnelKeyFile {
  const folder = join(dataDir, 'tunnel')
  const path = join(folder, 'id_ed25519_tunnel')
  let unprotect = existsSync(folder) ? protectOwnFiles([path]) : undefined

  function read(): Ed25519Key | undefined {
    if (!existsSync(path)) return undefined
    try {
      return parseOpenSshKey(readFileSync(path, 'utf8'))
    } catch (err) {
      logger.warn('tunnel: the key file is damaged; making a new key', { err })
      return undefined
    }
  }

  function create(): Ed25519Key {
    const key = generateKey()
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    unprotect ??= protectOwnFiles([path])
    writeFileSync(path, formatOpenSshKey(key, comment), { mode: 0o600 })
    return key
  }

  return {
    // Synchronous, so that two attempts never make two keys.
    load() {
      const { seed, publicKey } = read() ?? create()
      chmodSync(path, 0o600)
      const blob = publicKeyBlob(publicKey)
      const fingerprint = `SHA256:${hash('sha256', blob, 'base64').replace(/=+$/, '')}`
      return {
        privateKeyPath: path,
        publicKeyLine: `${keyTypeName} ${blob.toString('base64')} ${comment}`,
        fingerprint,
        provePossession: (userId) =>
          sign(null, Buffer.from(`${proofContext}${userId}:${fingerprint}`), signingKeyOf(seed)).toString('base64'),
      }
    },
    dispose: () => unprotect?.(),
  }
}
