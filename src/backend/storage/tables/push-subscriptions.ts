import type { TableContext } from '../table-context.ts'

/** Where a browser receives the notices for its remote session. */
export interface PushSubscriptionRecord {
  sessionId: string
  endpoint: string
  /** The keys of the subscription, in base64url. */
  publicKey: string
  authSecret: string
  /** The address from which the page that subscribed was served. */
  pageOrigin: string | null
}

/** A notice that is shown on the devices until its reason has passed. */
export interface ShownNotice {
  key: string
  kind: string
  title: string
}

export type PushKeyName = 'action' | 'vapid'

export interface PushSubscriptionStore {
  /**
   * Stores a subscription. It replaces the session's former one, and that of an earlier session of the same browser.
   */
  savePushSubscription(subscription: PushSubscriptionRecord): void
  /** The subscriptions of all sessions that are valid at this ISO time. */
  listPushSubscriptions(at: string): (PushSubscriptionRecord & { role: string })[]
  /** The subscriptions of sessions that have expired by this time. */
  listExpiredPushSubscriptions(at: string): (PushSubscriptionRecord & { role: string })[]
  deletePushSubscription(sessionId: string, endpoint: string): boolean
  noteShownNotice(notice: ShownNotice): void
  forgetShownNotice(key: string): void
  listShownNotices(): ShownNotice[]
  /** A key for notices. Such keys have a table of their own, because settings are read by pages, events and tools. */
  getPushKey(name: PushKeyName): Uint8Array | undefined
  setPushKey(name: PushKeyName, secret: Uint8Array): void
}

export function createPushSubscriptionStore({ db, transaction }: TableContext): PushSubscriptionStore {
  const deleteEarlier = db.prepare('DELETE FROM push_subscriptions WHERE session_id = ? OR endpoint = ?')
  const insert = db.prepare(
    'INSERT INTO push_subscriptions (session_id, endpoint, public_key, auth_secret, page_origin) VALUES (?, ?, ?, ?, ?)',
  )
  const notRevoked = `
    SELECT session_id AS sessionId, endpoint, public_key AS publicKey, auth_secret AS authSecret,
      page_origin AS pageOrigin, role
    FROM push_subscriptions JOIN remote_sessions USING (session_id) WHERE revoked_at IS NULL`
  const selectValid = db.prepare<PushSubscriptionRecord & { role: string }>(`${notRevoked} AND expires_at > ?`)
  const selectExpired = db.prepare<PushSubscriptionRecord & { role: string }>(`${notRevoked} AND expires_at <= ?`)
  const deleteOne = db.prepare('DELETE FROM push_subscriptions WHERE session_id = ? AND endpoint = ?')
  const upsertShown = db.prepare('INSERT OR REPLACE INTO shown_notices (key, kind, title) VALUES (?, ?, ?)')
  const deleteShown = db.prepare('DELETE FROM shown_notices WHERE key = ?')
  const selectShown = db.prepare<ShownNotice>('SELECT key, kind, title FROM shown_notices')
  const selectKey = db.prepare<{ secret: Uint8Array }>('SELECT secret FROM push_keys WHERE name = ?')
  const upsertKey = db.prepare(
    'INSERT INTO push_keys (name, secret) VALUES (?, ?) ON CONFLICT (name) DO UPDATE SET secret = excluded.secret',
  )

  return {
    savePushSubscription: ({ sessionId, endpoint, publicKey, authSecret, pageOrigin }) =>
      transaction(() => {
        deleteEarlier.run(sessionId, endpoint)
        insert.run(sessionId, endpoint, publicKey, authSecret, pageOrigin)
      }),
    listPushSubscriptions: (at) => selectValid.all(at),
    listExpiredPushSubscriptions: (at) => selectExpired.all(at),
    deletePushSubscription: (sessionId, endpoint) => deleteOne.run(sessionId, endpoint).changes > 0,
    noteShownNotice: ({ key, kind, title }) => void upsertShown.run(key, kind, title),
    forgetShownNotice: (key) => void deleteShown.run(key),
    listShownNotices: () => selectShown.all(),
    getPushKey: (name) => selectKey.get(name)?.secret,
    setPushKey: (name, secret) => void upsertKey.run(name, secret),
  }
}
