import type { PendingPromptRow } from '#common/session/pending-prompts.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import type { PendingPromptStore } from '../pending-prompts.ts'
import type { SessionLogStore } from '../session-log/session-log.ts'
import type { TableContext } from '../table-context.ts'
import { isPositiveInteger, requireSeq, requireText, toJson } from './checks.ts'
import type { LedgerTransaction, OrbiterScope } from './ledger-transaction.ts'

/** A JSON-RPC id with its JSON type; the value as text. */
export interface RpcId {
  type: 'number' | 'string'
  value: string
}

/** `tx`: the back end asks the agent. `rx`: the agent asks the back end. */
export type RequestDirection = 'tx' | 'rx'
export type FrameDirection = RequestDirection | 'stderr'
/** The highest frame number of each direction whose effects are stored. */
export type OrbiterWatermarks = Record<FrameDirection, number>

/** A request with its answer, byte for byte as the lines were. */
export interface OrbiterLedgerEntry {
  sessionId: string
  incarnationId: string
  requestDirection: RequestDirection
  rpcId: RpcId
  requestJson: string
  /** Null while unanswered. */
  responseJson: string | null
  /** The Orbiter's number of the line that carried the request, or the answer, to the agent; null until proven. */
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

export interface OrbiterRecovery {
  version: number
  state: unknown
  updatedAt: string
}

/** What a line changes in its session, stored in the same transaction as the line. */
export interface SemanticEffects {
  semanticUpdates?: SessionUpdate[]
  /** The session's whole list. */
  pendingPrompts?: PendingPromptRow[]
  recovery?: OrbiterRecovery
}

export type OrbiterLedgerChange =
  | { kind: 'request'; requestDirection: RequestDirection; rpcId: RpcId; requestJson: string; createdAt: string }
  | { kind: 'response'; requestDirection: RequestDirection; rpcId: RpcId; responseJson: string; settledAt: string }

/** The ledgered item that a line to the agent stands for. */
export type OrbiterDelivery =
  | { frameKind: 'request'; requestDirection: 'tx'; rpcId: RpcId }
  | { frameKind: 'response'; requestDirection: 'rx'; rpcId: RpcId }
  | { frameKind: 'notification'; notificationId: string }

/** `duplicate`: the frame was stored before, and nothing was written. */
export type IngestResult = 'duplicate' | 'applied'

export interface OrbiterConversationStore {
  getOrbiterWatermarks(sessionId: string, incarnationId: string): OrbiterWatermarks
  getOrbiterLedgerEntry(
    sessionId: string,
    incarnationId: string,
    direction: RequestDirection,
    rpcId: RpcId,
  ): OrbiterLedgerEntry | undefined
  /** In the order in which they were ledgered. */
  listOrbiterLedgerEntries(sessionId: string, incarnationId: string): OrbiterLedgerEntry[]
  getOrbiterOutboundNotifications(sessionId: string, incarnationId: string): OrbiterOutboundNotification[]

  /** Stores a request before it is sent. Repeating it with the same bytes changes nothing. */
  persistOrbiterOutboundRequest(
    request: OrbiterScope & SemanticEffects & { rpcId: RpcId; requestJson: string; createdAt: string },
  ): void
  persistOrbiterOutboundNotification(
    notification: OrbiterScope & { notificationId: string; exactJson: string; createdAt: string },
  ): void
  /** Stores the answer to a request of the agent before it is sent. */
  decideOrbiterInboundRequest(
    answer: OrbiterScope & SemanticEffects & { rpcId: RpcId; responseJson: string; settledAt: string },
  ): void
  /** The line reached the Orbiter under this number, so it is never sent again. */
  recordOrbiterTxDelivery(proof: OrbiterScope & { seq: number; line: string; delivery: OrbiterDelivery }): void

  ingestOrbiterFrame(
    frame: OrbiterScope &
      SemanticEffects & {
        direction: FrameDirection
        seq: number
        /** Chunks of standard error that were lost before this one. */
        gap?: { from: number; to: number }
        ledgerChanges?: OrbiterLedgerChange[]
      },
  ): IngestResult
  ingestOrbiterNotificationFrames(
    run: OrbiterScope &
      Omit<SemanticEffects, 'semanticUpdates'> & {
        direction: FrameDirection
        frames: { seq: number; semanticUpdates?: SessionUpdate[] }[]
      },
  ): IngestResult

  persistOrbiterSemanticState(
    state: OrbiterScope & { updates: SessionUpdate[]; recovery: OrbiterRecovery; pendingPrompts?: PendingPromptRow[] },
  ): void
  setOrbiterRecoveryState(state: OrbiterScope & OrbiterRecovery & { pendingPrompts?: PendingPromptRow[] }): void

  /** Deletes what is answered and proven delivered. */
  pruneOrbiterLedger(scope: OrbiterScope): { requests: number; notifications: number; deliveryProofs: number }
}

/** After a redial these are looked up by method, so that an agent is never started twice. */
const startupMethods = ['initialize', 'session/new', 'session/load', 'session/resume', 'session/fork']

const recoveryErrors = {
  version: 'recovery version must be a positive safe integer',
  state: 'recovery state must be JSON serializable',
}
const requestRecoveryErrors = { version: 'Invalid recovery version', state: 'Invalid recovery state' }

type EntryColumns = Omit<OrbiterLedgerEntry, 'rpcId'> & { rpcIdType: RpcId['type']; rpcIdValue: string }

export function createOrbiterConversationStore(
  { db }: TableContext,
  ledger: LedgerTransaction,
  session: Pick<SessionLogStore, 'appendSessionUpdate'> & Pick<PendingPromptStore, 'replaceSessionPendingPrompts'>,
): OrbiterConversationStore {
  const ofIncarnation = 'session_id = :sessionId AND incarnation_id = :incarnationId'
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

  const selectWatermarks = db.prepare<OrbiterWatermarks>(
    `SELECT rx, tx, stderr FROM keeper_frame_watermarks WHERE ${ofIncarnation}`,
  )
  const watermarkWriters = {
    rx: db.prepare(`UPDATE keeper_frame_watermarks SET rx = :seq WHERE ${ofIncarnation}`),
    tx: db.prepare(`UPDATE keeper_frame_watermarks SET tx = :seq WHERE ${ofIncarnation}`),
    stderr: db.prepare(`UPDATE keeper_frame_watermarks SET stderr = :seq WHERE ${ofIncarnation}`),
  }
  const insertProof = db.prepare(`
    INSERT INTO keeper_tx_delivery_proofs (session_id, incarnation_id, seq) VALUES (:sessionId, :incarnationId, :seq)
    ON CONFLICT DO NOTHING`)
  const setRecovery = db.prepare(`
    UPDATE keeper_sessions SET recovery_version = :version, recovery_state_json = :state, updated_at = :updatedAt
    WHERE ${ofIncarnation} AND owner_token = :ownerToken`)

  const pruneRequests = db.prepare(`
    DELETE FROM keeper_request_ledger WHERE ${ofIncarnation} AND response_json IS NOT NULL AND (
      (request_direction = 'rx' AND response_delivery_seq <= :seq)
      OR (request_direction = 'tx' AND request_delivery_seq <= :seq AND
        coalesce(CASE WHEN json_valid(request_json) THEN request_json ->> '$.method' END, '')
          NOT IN (${startupMethods.map((method) => `'${method}'`).join(', ')}))
    )`)
  const pruneNotifications = db.prepare(
    `DELETE FROM keeper_outbound_notifications WHERE ${ofIncarnation} AND delivery_seq <= :seq`,
  )
  const pruneProofs = db.prepare(`DELETE FROM keeper_tx_delivery_proofs WHERE ${ofIncarnation} AND seq <= :seq`)

  type Incarnation = Pick<OrbiterScope, 'sessionId' | 'incarnationId'>

  const incarnationOf = ({ sessionId, incarnationId }: Incarnation) => ({ sessionId, incarnationId })

  function requestKey(of: Incarnation, direction: RequestDirection, rpcId: RpcId) {
    if (rpcId.type !== 'number' && rpcId.type !== 'string') throw new TypeError('rpcId.type must be number or string')
    if (typeof rpcId.value !== 'string') throw new TypeError('rpcId.value must be a text')
    return { ...incarnationOf(of), direction, rpcIdType: rpcId.type, rpcIdValue: rpcId.value }
  }

  /** True when the request is new. */
  function ledgerRequest(
    of: Incarnation,
    direction: RequestDirection,
    { rpcId, requestJson, createdAt }: { rpcId: RpcId; requestJson: string; createdAt: string },
  ): boolean {
    const key = requestKey(of, direction, rpcId)
    requireText(requestJson, 'requestJson')
    const existing = selectEntry.get(key)
    if (!existing) {
      insertRequest.run({ ...key, requestJson, createdAt })
      return true
    }
    if (existing.requestJson !== requestJson) throw new Error('orbiter request id collision with different bytes')
    return false
  }

  /** True when the request was open until now. */
  function settleRequest(
    of: Incarnation,
    direction: RequestDirection,
    { rpcId, responseJson, settledAt }: { rpcId: RpcId; responseJson: string; settledAt: string },
  ): boolean {
    const key = requestKey(of, direction, rpcId)
    requireText(responseJson, 'responseJson')
    const existing = selectEntry.get(key)
    if (!existing) throw new Error('orbiter response has no matching request')
    if (existing.responseJson === responseJson) return false
    if (existing.responseJson !== null) throw new Error('orbiter request already settled with different bytes')
    settle.run({ ...key, responseJson, settledAt })
    return true
  }

  function applyLedgerChange(of: Incarnation, change: OrbiterLedgerChange): void {
    if (change.kind === 'request') ledgerRequest(of, change.requestDirection, change)
    else settleRequest(of, change.requestDirection, change)
  }

  function applyEffects(
    scope: OrbiterScope,
    { semanticUpdates = [], pendingPrompts, recovery }: SemanticEffects,
    errors = recoveryErrors,
  ): void {
    const recoveryRow = recovery && checkRecovery(recovery, errors)
    const at = recovery?.updatedAt ?? new Date().toISOString()
    for (const update of semanticUpdates) session.appendSessionUpdate(scope.sessionId, update, at)
    if (pendingPrompts) session.replaceSessionPendingPrompts(scope.sessionId, pendingPrompts)
    if (recoveryRow) setRecovery.run({ ...incarnationOf(scope), ownerToken: scope.ownerToken, ...recoveryRow })
  }

  function watermarksOf(of: Incarnation): OrbiterWatermarks {
    return selectWatermarks.get(incarnationOf(of)) ?? { rx: 0, tx: 0, stderr: 0 }
  }

  function moveWatermark(of: Incarnation, direction: FrameDirection, seq: number): void {
    watermarkWriters[direction].run({ ...incarnationOf(of), seq })
  }

  function recordDelivery(of: Incarnation, seq: number, line: string, delivery: OrbiterDelivery): void {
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
  }

  return {
    getOrbiterWatermarks: (sessionId, incarnationId) => watermarksOf({ sessionId, incarnationId }),
    getOrbiterLedgerEntry(sessionId, incarnationId, direction, rpcId) {
      const row = selectEntry.get(requestKey({ sessionId, incarnationId }, direction, rpcId))
      return row && toEntry(row)
    },
    listOrbiterLedgerEntries: (sessionId, incarnationId) =>
      selectEntries.all({ sessionId, incarnationId }).map(toEntry),
    getOrbiterOutboundNotifications: (sessionId, incarnationId) =>
      selectNotifications.all({ sessionId, incarnationId }),

    persistOrbiterOutboundRequest: (request) =>
      ledger.runOwned(request, () => {
        if (ledgerRequest(request, 'tx', request)) applyEffects(request, request, requestRecoveryErrors)
      }),
    persistOrbiterOutboundNotification(notification) {
      const { notificationId, exactJson, createdAt } = notification
      requireText(notificationId, 'notificationId')
      requireText(exactJson, 'exactJson')
      const key = { ...incarnationOf(notification), notificationId }
      ledger.runOwned(notification, () => {
        const existing = selectNotification.get(key)
        if (!existing) insertNotification.run({ ...key, exactJson, createdAt })
        else if (existing.exactJson !== exactJson) {
          throw new Error('orbiter notification id collision with different bytes')
        }
      })
    },
    decideOrbiterInboundRequest: (answer) =>
      ledger.runOwned(answer, () => {
        if (settleRequest(answer, 'rx', answer)) applyEffects(answer, answer)
      }),
    recordOrbiterTxDelivery(proof) {
      const { seq, line, delivery } = proof
      requireSeq(seq)
      ledger.runOwned(proof, () => {
        recordDelivery(proof, seq, line, delivery)
        insertProof.run({ ...incarnationOf(proof), seq })
        const { tx } = watermarksOf(proof)
        if (seq <= tx) return
        requireNext('tx', tx, seq)
        moveWatermark(proof, 'tx', seq)
      })
    },

    ingestOrbiterFrame(frame) {
      const { direction, seq, gap, semanticUpdates = [], ledgerChanges = [], recovery } = frame
      requireSeq(seq)
      if (recovery) checkRecovery(recovery, recoveryErrors)
      return ledger.runOwned(frame, () => {
        const watermark = watermarksOf(frame)[direction]
        if (seq <= watermark) return 'duplicate'
        if (gap) requireExactGap(direction, watermark, seq, gap)
        else requireNext(direction, watermark, seq)
        if (direction === 'stderr' && semanticUpdates.length + ledgerChanges.length > 0) {
          throw new Error('stderr frames cannot carry semantic or ledger effects')
        }
        applyEffects(frame, frame)
        for (const change of ledgerChanges) applyLedgerChange(frame, change)
        moveWatermark(frame, direction, seq)
        return 'applied'
      })
    },
    ingestOrbiterNotificationFrames(run) {
      const { direction, frames, pendingPrompts, recovery } = run
      const { firstSeq, lastSeq } = requireRun(direction, frames)
      if (recovery) checkRecovery(recovery, recoveryErrors)
      return ledger.runOwned(run, () => {
        const watermark = watermarksOf(run)[direction]
        if (lastSeq <= watermark) return 'duplicate'
        requireNext(direction, watermark, firstSeq)
        const semanticUpdates = frames.flatMap((frame) => frame.semanticUpdates ?? [])
        applyEffects(run, { semanticUpdates, pendingPrompts, recovery })
        moveWatermark(run, direction, lastSeq)
        return 'applied'
      })
    },

    persistOrbiterSemanticState: ({ updates, recovery, pendingPrompts, ...scope }) =>
      ledger.runOwned(scope, () => applyEffects(scope, { semanticUpdates: updates, pendingPrompts, recovery })),
    setOrbiterRecoveryState({ version, state, updatedAt, pendingPrompts, ...scope }) {
      const recovery = { version, state, updatedAt }
      checkRecovery(recovery, recoveryErrors)
      ledger.runOwned(scope, () => applyEffects(scope, { pendingPrompts, recovery }))
    },

    pruneOrbiterLedger: (scope) =>
      ledger.runOwned(scope, () => {
        const delivered = { ...incarnationOf(scope), seq: watermarksOf(scope).tx }
        return {
          requests: pruneRequests.run(delivered).changes,
          notifications: pruneNotifications.run(delivered).changes,
          deliveryProofs: pruneProofs.run(delivered).changes,
        }
      }),
  }
}

function toEntry({ rpcIdType, rpcIdValue, ...entry }: EntryColumns): OrbiterLedgerEntry {
  return { ...entry, rpcId: { type: rpcIdType, value: rpcIdValue } }
}

function checkRecovery({ version, state, updatedAt }: OrbiterRecovery, errors: typeof recoveryErrors) {
  if (!isPositiveInteger(version)) throw new TypeError(errors.version)
  const json = toJson(state)
  if (json === undefined) throw new TypeError(errors.state)
  return { version, state: json, updatedAt }
}

function requireLedgeredLine(ledgered: string | null | undefined, line: string): void {
  if (ledgered !== line) throw new Error('orbiter delivery does not match a ledgered line')
}

function requireNext(direction: FrameDirection, watermark: number, seq: number): void {
  if (seq === watermark + 1) return
  throw new Error(`non-contiguous orbiter ${direction} frame: expected ${watermark + 1}, got ${seq}`)
}

function requireExactGap(
  direction: FrameDirection,
  watermark: number,
  seq: number,
  { from, to }: { from: number; to: number },
): void {
  if (direction !== 'stderr') throw new Error(`orbiter ${direction} frames cannot declare a gap`)
  if (from === watermark + 1 && to === seq - 1) return
  throw new Error(`non-contiguous orbiter stderr gap: expected ${watermark + 1}..${seq - 1}, got ${from}..${to}`)
}

function requireRun(direction: FrameDirection, frames: { seq: number }[]): { firstSeq: number; lastSeq: number } {
  const [first] = frames
  if (!first) throw new Error('an orbiter frame run must not be empty')
  frames.forEach(({ seq }, index) => {
    requireSeq(seq)
    const expected = first.seq + index
    if (seq !== expected) {
      throw new Error(`non-contiguous orbiter ${direction} run: expected ${expected}, got ${seq}`)
    }
  })
  return { firstSeq: first.seq, lastSeq: first.seq + frames.length - 1 }
}
