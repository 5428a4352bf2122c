import { hash } from 'node:crypto'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import type { WebPushMessage } from '#common/remote-access/web-push.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { Fetch } from '#backend/foundation/utilities/timeout-controller.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { PushSubscriptionRecord } from '#backend/storage/tables/push-subscriptions.ts'
import { loadVapidSigner, type VapidSigner } from './vapid.ts'
import { encryptWebPushPayload } from './web-push-encryption.ts'

export interface DeliveryOptions {
  urgency: 'high' | 'normal'
  /** How long the push service stores the message for a device that is off. */
  ttlSeconds: number
}

export const urgentDelivery: DeliveryOptions = { urgency: 'high', ttlSeconds: 24 * 60 * 60 }
export const plainDelivery: DeliveryOptions = { urgency: 'normal', ttlSeconds: 4 * 60 * 60 }

export interface PushSender {
  publicKey(): string
  /** Sends a message. Answers whether the push service has accepted it. Messages to one device are sent in order. */
  send(device: PushSubscriptionRecord, message: WebPushMessage, options: DeliveryOptions): Promise<boolean>
}

interface PushSenderOptions {
  db: Pick<AppDatabase, 'getPushKey' | 'setPushKey' | 'deletePushSubscription' | 'isClosed'>
  fetch: Fetch
  logger: ScopedLogger
}

/**
 * The contact that some push services require. The sender is the person's own server, so that is named if it has a
 * name.
 */
const contactOf = ({ pageOrigin }: PushSubscriptionRecord) =>
  pageOrigin?.startsWith('https:') ? pageOrigin : 'mailto:orvane@example.com'

export function createPushSender({ db, fetch, logger }: PushSenderOptions): PushSender {
  const queue = createKeyedQueue()
  let signer: VapidSigner | undefined
  const vapid = () => (signer ??= loadVapidSigner(db))

  async function post(device: PushSubscriptionRecord, message: WebPushMessage, options: DeliveryOptions) {
    const { sessionId, endpoint, publicKey, authSecret } = device
    const { ok, status, body } = await fetch(endpoint, {
      method: 'POST',
      redirect: 'error',
      headers: {
        Authorization: vapid().authorizationFor(endpoint, contactOf(device)),
        'Content-Type': 'application/octet-stream',
        'Content-Encoding': 'aes128gcm',
        TTL: String(options.ttlSeconds),
        Urgency: options.urgency,
        // Replaces a message of the same notice that the device has not fetched yet.
        Topic: hash('sha256', message.tag, 'base64url').slice(0, 32),
      },
      body: encryptWebPushPayload(Buffer.from(JSON.stringify(message)), publicKey, authSecret),
    })
    await body?.cancel()
    // The endpoint itself is a secret.
    if (!ok) logger.warn('the push service refused a message', { sessionId, status })
    if ((status === 404 || status === 410) && !db.isClosed()) db.deletePushSubscription(sessionId, endpoint)
    return ok
  }

  return {
    publicKey: () => vapid().publicKeyBase64Url,
    send: (device, message, options) =>
      queue
        .run(device.sessionId, () => post(device, message, options))
        .catch((err: unknown) => {
          logger.warn('a push message could not be sent', { sessionId: device.sessionId, err })
          return false
        }),
  }
}
