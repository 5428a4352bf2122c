import { createCipheriv, createDecipheriv, hash, randomBytes } from 'node:crypto'
import { existsSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { protectOwnFiles } from '#backend/foundation/files/own-files.ts'
import { writePrivateFile } from '#backend/foundation/files/replace-file.ts'
import { AsyncEntry, Entry } from '@napi-rs/keyring'
import { once } from '#common/collections/once.ts'
import { LockedKeyError, LostKeyError } from '#common/server/lost-key-error.ts'
import { isKeyringUnlocked } from './linux/keyring-lock.ts'
import type { Secrets } from './services.ts'

/** Where the operating system keeps our key; `Entry` of the keyring package fits. */
export interface KeyringEntry {
  getPassword(): string | null
  setPassword(password: string): void
}

export interface SecretsOptions {
  /** Holds the key file where there is no keyring. */
  folder: string
  openKeyring?: () => KeyringEntry
  /** Reads the same entry without holding anybody up while the keyring waits for its person. */
  readKeyring?: () => Promise<string | null>
  /** Asks nobody anything. */
  isUnlocked?: () => Promise<boolean>
  /** Tells this computer from others. */
  readMachineId?: () => string
}

/** Linux has a second keyring, in the kernel, which forgets everything when the machine is switched off. */
const entryName = ['Orvane', 'secrets key', { linux: { store: 'secret-service' } }] as const
const openSystemKeyring = () => new Entry(...entryName)
const readSystemKeyring = () => new AsyncEntry(...entryName).getPassword()
/**
 * Whether the keyring is open, found out without a question to its person. Elsewhere than on Linux it opens with their
 * log-in, and a look at a locked one would ask them.
 */
const isSystemKeyringUnlocked = async () => process.platform === 'linux' && isKeyringUnlocked()

/** Holds the key where there is no keyring. */
export const secretsKeyFileName = 'secrets.key'
/** Says whose keyring the folder's secrets were last opened with. */
const keyringOwnerFileName = 'keyring-owner'

const cipher = 'aes-256-gcm'
const keyBytes = 32
const nonceBytes = 12
const tagBytes = 16
/** The first byte of a sealed text tells which key opens it, since a keyring may come and go. */
const fromKeyring = 1
const fromFile = 2

export function createSecrets({
  folder,
  openKeyring = openSystemKeyring,
  readKeyring = openKeyring === openSystemKeyring ? readSystemKeyring : async () => openKeyring().getPassword(),
  isUnlocked = openKeyring === openSystemKeyring ? isSystemKeyringUnlocked : async () => true,
  readMachineId = readSystemId,
}: SecretsOptions): Secrets {
  const owner = createKeyringOwner(folder, readMachineId)
  // A keyring may put a question to the person each time.
  let found: Buffer | null | undefined
  function keep(key: Buffer | null): Buffer | null {
    if (key) owner.note()
    return (found = key)
  }
  const keyringKey = () => (found === undefined ? keep(readKeyringKey(openKeyring)) : found)
  const fileKey = once(() => readFileKey(folder))

  return {
    available: () => keyringKey() !== null,
    encrypt(text) {
      const key = keyringKey()
      const nonce = randomBytes(nonceBytes)
      const sealing = createCipheriv(cipher, key ?? fileKey(), nonce)
      const data = Buffer.concat([sealing.update(text, 'utf8'), sealing.final()])
      return Buffer.concat([Buffer.of(key ? fromKeyring : fromFile), nonce, sealing.getAuthTag(), data])
    },
    decrypt(sealed) {
      const key = sealed[0] === fromKeyring ? keyringKey() : fileKey()
      if (!key) {
        // The folder came from another computer, and nobody can unlock that one's keyring here.
        if (owner.isElsewhere()) throw new LostKeyError('the keyring of another computer')
        throw new LockedKeyError()
      }
      const [nonceEnd, tagEnd] = [1 + nonceBytes, 1 + nonceBytes + tagBytes]
      const opening = createDecipheriv(cipher, key, sealed.subarray(1, nonceEnd), { authTagLength: tagBytes })
      opening.setAuthTag(sealed.subarray(nonceEnd, tagEnd))
      try {
        return Buffer.concat([opening.update(sealed.subarray(tagEnd)), opening.final()]).toString('utf8')
      } catch (err) {
        throw new LostKeyError(err)
      }
    },
    async unlock({ mayAsk }) {
      if (keyringKey()) return true
      if (!mayAsk && !(await isUnlocked())) return false
      try {
        const stored = await readKeyring()
        // An open keyring without our key is a new one, and gets another.
        return keep(stored ? Buffer.from(stored, 'base64') : readKeyringKey(openKeyring)) !== null
      } catch {
        return false
      }
    },
  }
}

function readKeyringKey(openKeyring: () => KeyringEntry): Buffer | null {
  try {
    const entry = openKeyring()
    const stored = entry.getPassword()
    if (stored) return Buffer.from(stored, 'base64')
    const key = randomBytes(keyBytes)
    entry.setPassword(key.toString('base64'))
    // Some keyrings take a password and keep nothing.
    return entry.getPassword() === key.toString('base64') ? key : null
  } catch {
    return null
  }
}

/** The id of this computer's system, which names the stored key. Only Linux may have no keyring at all. */
function readSystemId(): string {
  if (process.platform !== 'linux') return process.platform
  try {
    return readFileSync('/etc/machine-id', 'utf8').trim()
  } catch {
    // Some containers have none.
    return ''
  }
}

function createKeyringOwner(folder: string, readMachineId: () => string) {
  const file = join(folder, keyringOwnerFileName)
  // Programs may not show a machine's id to others.
  const thisMachine = once(() => hash('sha256', `Orvane ${readMachineId()}`))
  const read = () => (existsSync(file) ? readFileSync(file, 'utf8') : undefined)
  return {
    note() {
      try {
        if (read() !== thisMachine()) writePrivateFile(file, thisMachine(), { flush: true })
      } catch {
        // A full disk, for one. Nothing needs it today, and the next start tries again.
      }
    },
    isElsewhere() {
      const noted = read()
      return noted !== undefined && noted !== thisMachine()
    },
  }
}

function readFileKey(folder: string): Buffer {
  const file = join(folder, secretsKeyFileName)
  // A full disk or a power cut leaves an empty file, whose key is nowhere.
  if (!statSync(file, { throwIfNoEntry: false })?.size) writePrivateFile(file, randomBytes(keyBytes), { flush: true })
  protectOwnFiles([file])
  const key = readFileSync(file)
  if (key.length !== keyBytes) throw new Error(`${file} is damaged. Remove it; what it guarded must be entered again.`)
  return key
}
