import { createECDH, createPublicKey, randomBytes, randomUUID, verify } from 'node:crypto'
import { createRequire } from 'node:module'
import type { WebPushMessage } from '#common/remote-access/web-push.ts'
import type { HostAnswer, HostRequest, StandIn } from './hosts/stand-in.ts'

const ece = createRequire(import.meta.url)('http_ece') as { decrypt(body: Buffer, keys: object): Buffer }

/** The keys of a browser's subscription. Another implementation than ours decrypts with them. */
export function createBrowserKeys() {
  const privateKey = createECDH('prime256v1')
  const keys = { p256dh: privateKey.generateKeys('base64url'), auth: randomBytes(16).toString('base64url') }
  const decrypt = (body: Buffer) => ece.decrypt(body, { version: 'aes128gcm', privateKey, authSecret: keys.auth })
  return { keys, decrypt }
}

/** A browser maker's push service, with the browsers behind it. */
export class PushServiceStandIn implements StandIn {
  readonly hostNames = ['push.example']
  readonly #browsers = new Map<string, (request: HostRequest) => number>()

  subscribe(serverKey: string) {
    const { keys, decrypt } = createBrowserKeys()
    const endpoint = `https://push.example/${randomUUID()}`
    const messages: WebPushMessage[] = []
    this.#browsers.set(endpoint, ({ headers, body }) => {
      if (!isSignedBy(serverKey, headers.authorization)) return 403
      if (headers['content-encoding'] !== 'aes128gcm' || headers.ttl === undefined) return 400
      messages.push(JSON.parse(String(decrypt(body))) as WebPushMessage)
      return 201
    })
    return { subscription: { endpoint, keys }, messages, unsubscribe: () => this.#browsers.delete(endpoint) }
  }

  handle = (request: HostRequest): HostAnswer => ({ status: this.#browsers.get(request.url.href)?.(request) ?? 410 })
}

function isSignedBy(serverKey: string, authorization = ''): boolean {
  const [, header, claims, signature, k] = /^vapid t=(.+)\.(.+)\.(.+), k=(.+)$/.exec(authorization) ?? []
  if (k !== serverKey) return false
  const point = Buffer.from(k, 'base64url')
  const [x, y] = [point.subarray(1, 33), point.subarray(33)].map((half) => half.toString('base64url'))
  const key = createPublicKey({ format: 'jwk', key: { kty: 'EC', crv: 'P-256', x, y } })
  const { aud, exp } = JSON.parse(String(Buffer.from(claims!, 'base64url'))) as { aud: string; exp: number }
  const signed = Buffer.from(`${header}.${claims}`)
  const isGenuine = verify('sha256', signed, { key, dsaEncoding: 'ieee-p1363' }, Buffer.from(signature!, 'base64url'))
  return isGenuine && aud === 'https://push.example' && exp * 1000 > Date.now()
}
