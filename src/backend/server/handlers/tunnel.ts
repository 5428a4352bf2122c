/*
 * Connects requests about remote access with the tunnel, the session records and the push service.
 * The context of the current request tells which signed-in device is calling. Where that session
 * is null, the push handlers answer with false or 'no-subscription' and don't call the push
 * service. A last, separate handler reports the status of sleep blocking.
 */
import { ECDH } from 'node:crypto'
import { z } from 'zod'
import { currentRequestContext } from '../request-context.ts'
import type { BackendServices } from '../services.ts'
import { listPairedDevices } from '../tunnel/paired-devices.ts'
import { checked, id } from './checked.ts'
import type { HandlerSet } from './handler-sets.ts'

/**
 * Accepts only an uncompressed point on the P-256 curve. convertKey gives the uncompressed form
 * and throws for bytes that are no point. A compressed key of 33 bytes becomes 65 bytes, differs
 * from its input and is refused.
 */
function isPublicKey(text: string): boolean {
  try {
    return Buffer.from(text, 'base64url').equals(ECDH.convertKey(text, 'prime256v1', 'base64url') as Buffer)
  } catch {
    return false
  }
}

const pushSubscription = z.object({
  endpoint: z.url({ protocol: /^https$/ }).max(2048),
  keys: z.object({
    p256dh: z.string().min(1).refine(isPublicKey, 'It is no public key'),
    auth: z.string().refine((text) => Buffer.from(text, 'base64url').length === 16, 'It must be 16 bytes'),
  }),
})

type TunnelServices = Pick<BackendServices, 'tunnel' | 'push' | 'db' | 'events' | 'telemetry' | 'logger'>

/** Requests about remote access, the devices that are signed in, and the push subscription of the calling one. */
export const createTunnelHandlers = ({ tunnel, push, db, events, telemetry, logger }: TunnelServices) =>
  ({
    getState: () => tunnel.getState(),
    enable() {
      // Tracked before the tunnel is asked, so this counts the wish to switch, not its success.
      telemetry?.track('remoteAccessToggled', { enabled: true })
      return tunnel.enable()
    },
    disable() {
      telemetry?.track('remoteAccessToggled', { enabled: false })
      return tunnel.disable()
    },
    retry() {
      tunnel.retryNow()
      return tunnel.getState()
    },
    listDevices() {
      const { sessionId, connectedSessionIds } = currentRequestContext()
      return listPairedDevices(db.listRemoteSessions(), sessionId, connectedSessionIds?.() ?? new Set())
    },
    revokeDevice: checked([id], (deviceId) => {
      // Starts before the session is revoked and isn't awaited. A slow or failed message to the
      // device doesn't hold up its removal.
      push
        .unpair('device-removed', ({ sessionId }) => sessionId === deviceId)
        .catch((err: unknown) => logger.warn('a removed device was not told', { err }))
      const isRevoked = db.revokeRemoteSession(deviceId, new Date().toISOString())
      // Pages hear of a change only if a session was really revoked. Otherwise the answer is false
      // and the outcome 'noop'.
      if (isRevoked) events.emit('tunnel-devices-changed', {})
      telemetry?.track('remoteAccessDeviceRevoked', { outcome: isRevoked ? 'revoked' : 'noop' })
      return isRevoked
    }),
    getPushConfig: () => push.getConfig(),
    subscribePush: checked([pushSubscription], async (subscription) => {
      const { sessionId, pageOrigin = null } = currentRequestContext()
      return sessionId !== null && push.subscribe(sessionId, subscription, pageOrigin)
    }),
    unsubscribePush: checked([id], (endpoint) => {
      const { sessionId } = currentRequestContext()
      return sessionId !== null && push.unsubscribe(sessionId, endpoint)
    }),
    getPushStatus() {
      const { sessionId } = currentRequestContext()
      return { subscribed: sessionId !== null && push.hasSubscription(sessionId) }
    },
    async sendTestPush() {
      const { sessionId } = currentRequestContext()
      return sessionId === null ? 'no-subscription' : push.sendTest(sessionId)
    },
  }) satisfies HandlerSet<'tunnel'>

export const createSleepBlockingHandlers = ({ sleepInhibitor }: Pick<BackendServices, 'sleepInhibitor'>) =>
  ({ getSleepBlockingStatus: () => sleepInhibitor.getStatus() }) satisfies HandlerSet<'app'>
