import { createPrivateKey, createPublicKey, randomBytes, type KeyObject } from 'node:crypto'

export interface Ed25519Key {
  seed: Buffer
  publicKey: Buffer
}

export const keyTypeName = 'ssh-ed25519'
const magic = Buffer.from('openssh-key-v1\0')
const armour = (edge: 'BEGIN' | 'END') => `-----${edge} OPENSSH PRIVATE KEY-----`
/** The beginning of a PKCS #8 key, up to the seed. Only in this form does Node accept a key without its public half. */
const pkcs8Prefix = Buffer.from('302e020100300506032b657004220420', 'hex')

export const signingKeyOf = (seed: Buffer): KeyObject =>
  createPrivateKey({ key: Buffer.concat([pkcs8Prefix, seed]), format: 'der', type: 'pkcs8' })

const publicKeyOf = (seed: Buffer) =>
  createPublicKey(signingKeyOf(seed)).export({ format: 'der', type: 'spki' }).subarray(-32)

export function generateKey(): Ed25519Key {
  const seed = randomBytes(32)
  return { seed, publicKey: publicKeyOf(seed) }
}

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32BE(value)
  return bytes
}

const strings = (...values: (string | Buffer)[]) =>
  Buffer.concat(values.flatMap((value) => [uint32(Buffer.byteLength(value)), Buffer.from(value)]))

export const publicKeyBlob = (publicKey: Buffer): Buffer => strings(keyTypeName, publicKey)

export function formatOpenSshKey({ seed, publicKey }: Ed25519Key, comment: string): string {
  const check = randomBytes(4)
  const fields = strings(keyTypeName, publicKey, Buffer.concat([seed, publicKey]), comment)
  const padding = Array.from({ length: (8 - (fields.length % 8)) % 8 }, (_, index) => index + 1)
  const section = Buffer.concat([check, check, fields, Buffer.from(padding)])
  const file = Buffer.concat([
    magic,
    strings('none', 'none', ''),
    uint32(1),
    strings(publicKeyBlob(publicKey), section),
  ])
  return [armour('BEGIN'), ...file.toString('base64').match(/.{1,70}/g)!, armour('END'), ''].join('\n')
}

export function parseOpenSshKey(text: string): Ed25519Key {
  const base64 = text.replace(armour('BEGIN'), '').replace(armour('END'), '').replace(/\s/g, '')
  const bytes = Buffer.from(base64, 'base64')
  if (!bytes.subarray(0, magic.length).equals(magic)) throw new Error('openssh key: bad magic')
  const file = new SshReader(bytes.subarray(magic.length))
  for (let skipped = 0; skipped < 3; skipped++) file.skipString()
  if (file.uint32() !== 1) throw new Error('openssh key: expected exactly one key')
  file.skipString()

  const section = new SshReader(file.string())
  if (!section.bytes(4).equals(section.bytes(4))) throw new Error('openssh key: check mismatch')
  if (section.string().toString() !== keyTypeName) throw new Error('openssh key: unexpected key type')
  const publicKey = section.string()
  const privateField = section.string()
  if (privateField.length !== 64) throw new Error('openssh key: bad private-field length')
  const seed = privateField.subarray(0, 32)
  if (!privateField.subarray(32).equals(publicKey) || !publicKeyOf(seed).equals(publicKey)) {
    throw new Error('openssh key: seed does not match public key')
  }
  return { seed, publicKey }
}

class SshReader {
  #rest: Buffer

  constructor(bytes: Buffer) {
    this.#rest = bytes
  }

  bytes(count: number): Buffer {
    if (count > this.#rest.length) throw new Error('openssh key: cut short')
    const read = this.#rest.subarray(0, count)
    this.#rest = this.#rest.subarray(count)
    return read
  }

  uint32(): number {
    return this.bytes(4).readUInt32BE()
  }

  string(): Buffer {
    return this.bytes(this.uint32())
  }

  skipString(): void {
    this.string()
  }
}
