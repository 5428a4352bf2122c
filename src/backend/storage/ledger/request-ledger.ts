import type { SqliteConnection } from '../sqlite.ts'
import { requireText } from './checks.ts'
import type { OrbiterScope } from './ledger-transaction.ts'

/** The id of a JSON-RPC message. Its value is kept as text, beside its JSON type. */
export interface RpcId {
  type: 'number' | 'string'
  value: string
}

/** `tx`: the back end asks the agent. `rx`: the agent asks the back end. */
export type RequestDirection = 'tx' | 'rx'

/** A request with its answer, byte for byte as the lines were. */
export interface OrbiterLedgerEntry {
  sessionId: string
  incarnationId: string
  requestDirection: RequestDirection
  rpcId: RpcId
  requestJson: string
  /** Null while unanswered. */
  responseJson: string | null
  /**
   * The Orbiter's number of the line that carried the request, or its answer, to the agent; null until that is proven.
   */
  requestDeliverySeq: number | null
  responseDeliverySeq: number | null
  createdAt: string
  settledAt: string | null
}

export interface OrbiterOutboundNotification {
  sessionId: string
  incarnationId: string
  notificationId: string
  exactJson: string
  deliverySeq: number | null
  createdAt: string
}

export interface OrbiterRequest {
  requestDirection: RequestDirection
  rpcId: RpcId
  requestJson: string
  createdAt: string
}

export interface OrbiterResponse {
  requestDirection: RequestDirection
  rpcId: RpcId
  responseJson: string
  settledAt: string
}

/** The entry of the ledger that a line to the agent delivers. */
export type OrbiterDelivery =
  | { frameKind: 'request'; requestDirection: 'tx'; rpcId: RpcId }
  | { frameKind: 'response'; requestDirection: 'rx'; rpcId: RpcId }
  | { frameKind: 'notification'; notificationId: string }

/** One launch of an Orbiter. */
export type Incarnation = Pick<OrbiterScope, 'sessionId' | 'incarnationId'>

/** The requests between the back end and the agent of an incarnation, and which of them have reached the agent. */
export interface RequestLedger {
  find: (of: Incarnation, direction: RequestDirection, rpcId: RpcId) => OrbiterLedgerEntry | undefined
  /** The entries in the order in which they were stored. */
  list: (of: Incarnation) => OrbiterLedgerEntry[]
  notifications: (of: Incarnation) => OrbiterOutboundNotification[]
  /** Stores a request. True when it is new. */
  add: (of: Incarnation, request: OrbiterRequest) => boolean
  /** Stores an answer. True when the request was still open. */
  settle: (of: Incarnation, answer: OrbiterResponse) => boolean
  addNotification: (
    of: Incarnation,
    notification: { notificationId: string; exactJson: string; createdAt: string },
  ) => void
  /** Notes that a line has reached the Orbiter as number `seq`. */
  noteDelivery: (of: Incarnation, seq: number, line: string, delivery: OrbiterDelivery) => void
  /** Deletes requests that are answered and were delivered up to a number. */
  prune: (of: Incarnation, deliveredSeq: number) => PrunedLedger
  /** Deletes requests of all conversations that were answered by this time and delivered, and answers how many went. */
  pruneSettled: (settledBefore: string) => number
}

export interface PrunedLedger {
  requests: number
  notifications: number
  deliveryProofs: number
}

/**
 * Requests that stay in the ledger when they are settled. After a new connection they are looked up by method, so that
 * an agent is never started twice.
 */
const startupMethods = ['initialize', 'authenticate', 'session/new', 'session/load', 'session/resume', 'session/fork']

type EntryColumns = Omit<OrbiterLedgerEntry, 'rpcId'> & { rpcIdType: RpcId['type']; rpcIdValue: string }

export const ofIncarnation = 'session_id = :sessionId AND incarnation_id = :incarnationId'

/** Picks the parameters of a statement, which must be exactly those that it names, out of a whole record. */
export const incarnationOf = ({ sessionId, incarnationId }: Incarnation) => ({ sessionId, incarnationId })

export function createRequestLedger(db: SqliteConnection): RequestLedger {
  const ofRequest = `${ofIncarnation} AND request_direction = :direction
    AND rpc_id_type = :rpcIdType AND rpc_id_value = :rpcIdValue`
  const entryColumns = `session_id AS sessionId, incarnation_id AS incarnationId, request_direction AS requestDirection,
    rpc_id_type AS rpcIdType, rpc_id_value AS rpcIdValue, request_json AS requestJson, response_json AS responseJson,
    request_delivery_seq AS requestDeliverySeq, response_delivery_seq AS responseDeliverySeq,
    created_at AS createdAt, settled_at AS settledAt`

  const selectEntry = db.prepare<EntryColumns>(`SELECT ${entryColumns} FROM keeper_request_ledger WHERE ${ofRequest}`)
  const selectEntries = db.prepare<EntryColumns>(
    `SELECT ${entryColumns} FROM keeper_request_ledger WHERE ${ofIncarnation} ORDER BY id`,
  )
  const insertRequest = db.prepare(`
    INSERT INTO keeper_request_ledger
      (session_id, incarnation_id, request_direction, rpc_id_type, rpc_id_value, request_json, created_at)
    VALUES (:sessionId, :incarnationId, :direction, :rpcIdType, :rpcIdValue, :requestJson, :createdAt)`)
  const settle = db.prepare(
    `UPDATE keeper_request_ledger SET response_json = :responseJson, settled_at = :settledAt WHERE ${ofRequest}`,
  )
  const setRequestDelivery = db.prepare(
    `UPDATE keeper_request_ledger SET request_delivery_seq = :seq WHERE ${ofRequest} AND request_delivery_seq IS NULL`,
  )
  const setResponseDelivery = db.prepare(
    `UPDATE keeper_request_ledger SET response_delivery_seq = :seq WHERE ${ofRequest} AND response_delivery_seq IS NULL`,
  )

  const notificationColumns = `session_id AS sessionId, incarnation_id AS incarnationId,
    notification_id AS notificationId, exact_json AS exactJson, delivery_seq AS deliverySeq, created_at AS createdAt`
  const selectNotifications = db.prepare<OrbiterOutboundNotification>(`
    SELECT ${notificationColumns} FROM keeper_outbound_notifications
    WHERE ${ofIncarnation} ORDER BY created_at, notification_id`)
  const selectNotification = db.prepare<OrbiterOutboundNotification>(`
    SELECT ${notificationColumns} FROM keeper_outbound_notifications
    WHERE ${ofIncarnation} AND notification_id = :notificationId`)
  const insertNotification = db.prepare(`
    INSERT INTO keeper_outbound_notifications (session_id, incarnation_id, notification_id, exact_json, created_at)
    VALUES (:sessionId, :incarnationId, :notificationId, :exactJson, :createdAt)`)
  const setNotificationDelivery = db.prepare(`
    UPDATE keeper_outbound_notifications SET delivery_seq = :seq
    WHERE ${ofIncarnation} AND notification_id = :notificationId AND delivery_seq IS NULL`)

  const insertProof = db.prepare(`
    INSERT INTO keeper_tx_delivery_proofs (session_id, incarnation_id, seq) VALUES (:sessionId, :incarnationId, :seq)
    ON CONFLICT DO NOTHING`)
  const isDone = (deliveredSeq: string) => `response_json IS NOT NULL AND (
      (request_direction = 'rx' AND response_delivery_seq <= ${deliveredSeq})
      OR (request_direction = 'tx' AND request_delivery_seq <= ${deliveredSeq} AND
        coalesce(CASE WHEN json_valid(request_json) THEN request_json ->> '$.method' END, '')
          NOT IN (${startupMethods.map((method) => `'${method}'`).join(', ')}))
    )`
  const pruneRequests = db.prepare(`DELETE FROM keeper_request_ledger WHERE ${ofIncarnation} AND ${isDone(':seq')}`)
  const pruneSettled = db.prepare(`
    DELETE FROM keeper_request_ledger WHERE id IN (
      SELECT id FROM keeper_request_ledger JOIN keeper_frame_watermarks USING (session_id, incarnation_id)
      WHERE settled_at < ? AND ${isDone('tx')})`)
  const pruneNotifications = db.prepare(
    `DELETE FROM keeper_outbound_notifications WHERE ${ofIncarnation} AND delivery_seq <= :seq`,
  )
  const pruneProofs = db.prepare(`DELETE FROM keeper_tx_delivery_proofs WHERE ${ofIncarnation} AND seq <= :seq`)

  function requestKey(of: Incarnation, direction: RequestDirection, rpcId: RpcId) {
    if (rpcId.type !== 'number' && rpcId.type !== 'string') throw new TypeError('rpcId.type must be number or string')
    if (typeof rpcId.value !== 'string') throw new TypeError('rpcId.value must be a text')
    return { ...incarnationOf(of), direction, rpcIdType: rpcId.type, rpcIdValue: rpcId.value }
  }

  return {
    find(of, direction, rpcId) {
      const row = selectEntry.get(requestKey(of, direction, rpcId))
      return row && toEntry(row)
    },
    list: (of) => selectEntries.all(incarnationOf(of)).map(toEntry),
    notifications: (of) => selectNotifications.all(incarnationOf(of)),

    add(of, { requestDirection, rpcId, requestJson, createdAt }) {
      const key = requestKey(of, requestDirection, rpcId)
      requireText(requestJson, 'requestJson')
      const existing = selectEntry.get(key)
      if (!existing) {
        insertRequest.run({ ...key, requestJson, createdAt })
        return true
      }
      if (existing.requestJson !== requestJson) throw new Error('orbiter request id collision with different bytes')
      return false
    },
    settle(of, { requestDirection, rpcId, responseJson, settledAt }) {
      const key = requestKey(of, requestDirection, rpcId)
      requireText(responseJson, 'responseJson')
      const existing = selectEntry.get(key)
      if (!existing) throw new Error('orbiter response has no matching request')
      if (existing.responseJson === responseJson) return false
      if (existing.responseJson !== null) throw new Error('orbiter request already settled with different bytes')
      settle.run({ ...key, responseJson, settledAt })
      return true
    },
    addNotification(of, { notificationId, exactJson, createdAt }) {
      const key = { ...incarnationOf(of), notificationId }
      const existing = selectNotification.get(key)
      if (!existing) insertNotification.run({ ...key, exactJson, createdAt })
      else if (existing.exactJson !== exactJson) {
        throw new Error('orbiter notification id collision with different bytes')
      }
    },

    noteDelivery(of, seq, line, delivery) {
      insertProof.run({ ...incarnationOf(of), seq })
      if (delivery.frameKind === 'notification') {
        const key = { ...incarnationOf(of), notificationId: delivery.notificationId }
        requireLedgeredLine(selectNotification.get(key)?.exactJson, line)
        setNotificationDelivery.run({ ...key, seq })
        return
      }
      const key = requestKey(of, delivery.requestDirection, delivery.rpcId)
      const entry = selectEntry.get(key)
      if (delivery.frameKind === 'request') {
        requireLedgeredLine(entry?.requestJson, line)
        setRequestDelivery.run({ ...key, seq })
      } else {
        requireLedgeredLine(entry?.responseJson, line)
        setResponseDelivery.run({ ...key, seq })
      }
    },
    pruneSettled: (settledBefore) => pruneSettled.run(settledBefore).changes,
    prune(of, deliveredSeq) {
      const delivered = { ...incarnationOf(of), seq: deliveredSeq }
      return {
        requests: pruneRequests.run(delivered).changes,
        notifications: pruneNotifications.run(delivered).changes,
        deliveryProofs: pruneProofs.run(delivered).changes,
      }
    },
  }
}

function toEntry({ rpcIdType, rpcIdValue, ...entry }: EntryColumns): OrbiterLedgerEntry {
  return { ...entry, rpcId: { type: rpcIdType, value: rpcIdValue } }
}

function requireLedgeredLine(ledgered: string | null | undefined, line: string): void {
  if (ledgered !== line) throw new Error('orbiter delivery does not match a ledgered line')
}
