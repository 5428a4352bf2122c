import { createCipheriv, createECDH, hkdfSync, randomBytes, type ECDH } from 'node:crypto'

/** The longest payload: of the 4096 bytes that every push service accepts, header, delimiter and tag need the rest. */
const maxPayloadBytes = 3993
const recordSize = 4096
const lastRecordDelimiter = Buffer.of(2)

export function generateKeyPair(): ECDH {
  const pair = createECDH('prime256v1')
  pair.generateKeys()
  return pair
}

/**
 * Encrypts the body of a push message: RFC 8188's `aes128gcm` with the keys of RFC 8291. Both texts are in base64url.
 */
export function encryptWebPushPayload(
  payload: Buffer,
  devicePublicKey: string,
  authSecret: string,
  salt: Buffer = randomBytes(16),
  sender: ECDH = generateKeyPair(),
): Buffer<ArrayBuffer> {
  if (payload.length > maxPayloadBytes) throw new Error(`Push payload exceeds ${maxPayloadBytes} bytes`)
  const [deviceKey, auth] = [Buffer.from(devicePublicKey, 'base64url'), Buffer.from(authSecret, 'base64url')]
  if (auth.length !== 16) throw new Error('Auth secret must be 16 bytes')
  if (salt.length !== 16) throw new Error('Salt must be 16 bytes')

  const senderKey = sender.getPublicKey()
  const keyInfo = Buffer.concat([Buffer.from('WebPush: info\0'), deviceKey, senderKey])
  const material = Buffer.from(hkdfSync('sha256', sender.computeSecret(deviceKey), auth, keyInfo, 32))
  const derive = (what: string, length: number) =>
    Buffer.from(hkdfSync('sha256', material, salt, `Content-Encoding: ${what}\0`, length))
  const cipher = createCipheriv('aes-128-gcm', derive('aes128gcm', 16), derive('nonce', 12))
  const sealed = [cipher.update(payload), cipher.update(lastRecordDelimiter), cipher.final(), cipher.getAuthTag()]

  const sizes = Buffer.alloc(5)
  sizes.writeUInt32BE(recordSize)
  sizes.writeUInt8(senderKey.length, 4)
  return Buffer.concat([salt, sizes, senderKey, ...sealed])
}
