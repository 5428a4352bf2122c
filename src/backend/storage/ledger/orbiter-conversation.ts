/*
 * Keeps the ledger of an Orbiter's conversation: the requests and notifications exchanged, the
 * highest frame number stored for each direction, and what the frames change in the session.
 * Writes for one conversation go through `runOwned`, so the caller must own the incarnation, and
 * effects are stored together with the request or frame that causes them. Frame numbers must
 * follow one another without holes; a number at or below the watermark was handled before and
 * isn't applied again. Sent lines move the `tx` watermark through their delivery proofs, which
 * pruning then relies on.
 */
import { toJson } from '#common/json/read.ts'
import type { PendingPromptRow } from '#common/session/pending-prompts.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { isPositiveInteger } from '#common/json/checks.ts'
import type { PendingPromptStore } from '../pending-prompts.ts'
import type { SessionLogStore } from '../session-log/session-log.ts'
import type { TableContext } from '../table-context.ts'
import { requireSeq, requireText } from './checks.ts'
import type { LedgerTransaction, OrbiterScope } from './ledger-transaction.ts'
import {
  createRequestLedger,
  incarnationOf,
  ofIncarnation,
  type Incarnation,
  type OrbiterDelivery,
  type OrbiterLedgerEntry,
  type OrbiterOutboundNotification,
  type OrbiterRequest,
  type OrbiterResponse,
  type PrunedLedger,
  type RequestDirection,
  type RpcId,
} from './request-ledger.ts'

/**
 * Standard error has frames and a watermark of its own, but no requests.
 */
export type FrameDirection = RequestDirection | 'stderr'
/** The highest frame number of each direction whose effects are stored. */
export type OrbiterWatermarks = Record<FrameDirection, number>

/**
 * `state` may be any value that can be turned into JSON; `version` must be a positive safe
 * integer.
 */
export interface OrbiterRecovery {
  version: number
  state: unknown
  updatedAt: string
}

/** What a line changes in its session, stored in the same transaction as the line. */
export interface SemanticEffects {
  /**
   * Appended to the session's log in this order.
   */
  semanticUpdates?: SessionUpdate[]
  /** The session's complete list of waiting prompts. */
  pendingPrompts?: PendingPromptRow[]
  recovery?: OrbiterRecovery
}

/** What a frame of the agent adds to the ledger: its own request, or its answer to one of the back end's. */
export type OrbiterLedgerChange = ({ kind: 'request' } & OrbiterRequest) | ({ kind: 'response' } & OrbiterResponse)

/** `duplicate`: the frame was stored before, and nothing was written. */
export type IngestResult = 'duplicate' | 'applied'

export interface OrbiterConversationStore {
  /**
   * Gives 0 for all directions if nothing is stored for the incarnation, so the first expected
   * frame is 1.
   */
  getOrbiterWatermarks(sessionId: string, incarnationId: string): OrbiterWatermarks
  getOrbiterLedgerEntry(
    sessionId: string,
    incarnationId: string,
    direction: RequestDirection,
    rpcId: RpcId,
  ): OrbiterLedgerEntry | undefined
  /** The entries in the order in which they were stored. */
  listOrbiterLedgerEntries(sessionId: string, incarnationId: string): OrbiterLedgerEntry[]
  getOrbiterOutboundNotifications(sessionId: string, incarnationId: string): OrbiterOutboundNotification[]

  /** Stores a request before it is sent. Repeating it with the same bytes changes nothing. */
  persistOrbiterOutboundRequest(
    request: OrbiterScope & SemanticEffects & Omit<OrbiterRequest, 'requestDirection'>,
  ): void
  persistOrbiterOutboundNotification(
    notification: OrbiterScope & { notificationId: string; exactJson: string; createdAt: string },
  ): void
  /** Stores the answer to a request of the agent before it is sent. */
  decideOrbiterInboundRequest(answer: OrbiterScope & SemanticEffects & Omit<OrbiterResponse, 'requestDirection'>): void
  /** Notes that a line has reached the Orbiter under this number, so that it is never sent again. */
  recordOrbiterTxDelivery(proof: OrbiterScope & { seq: number; line: string; delivery: OrbiterDelivery }): void

  ingestOrbiterFrame(
    frame: OrbiterScope &
      SemanticEffects & {
        direction: FrameDirection
        /**
         * Must be the watermark plus one, unless a gap accounts for the numbers between.
         */
        seq: number
        /** The range of standard error's chunks that were lost before this one. */
        gap?: { from: number; to: number }
        ledgerChanges?: OrbiterLedgerChange[]
      },
  ): IngestResult
  /**
   * Stores a run of consecutive frames in one step. Updates belong to single frames, while the
   * waiting prompts and the recovery state hold for the run as a whole. Ledger changes can't be
   * passed here; they need `ingestOrbiterFrame`.
   */
  ingestOrbiterNotificationFrames(
    run: OrbiterScope &
      Omit<SemanticEffects, 'semanticUpdates'> & {
        direction: FrameDirection
        frames: { seq: number; semanticUpdates?: SessionUpdate[] }[]
      },
  ): IngestResult

  /**
   * For changes that come from no frame: the watermarks stay where they are.
   */
  persistOrbiterSemanticState(
    state: OrbiterScope & { updates: SessionUpdate[]; recovery: OrbiterRecovery; pendingPrompts?: PendingPromptRow[] },
  ): void
  setOrbiterRecoveryState(state: OrbiterScope & OrbiterRecovery & { pendingPrompts?: PendingPromptRow[] }): void

  /** Deletes entries that are answered and proven delivered. */
  pruneOrbiterLedger(scope: OrbiterScope): PrunedLedger
  /**
   * Deletes entries of all conversations that were answered by this time and delivered, since an agent may stay
   * attached for weeks. Answers how many went.
   */
  pruneSettledOrbiterRequests(settledBefore: string): number
}

const recoveryErrors = {
  version: 'recovery version must be a positive safe integer',
  state: 'recovery state must be JSON serializable',
}
/**
 * Used when an outbound request is stored; the other writers report `recoveryErrors`.
 */
const requestRecoveryErrors = { version: 'Invalid recovery version', state: 'Invalid recovery state' }

export function createOrbiterConversationStore(
  { db }: TableContext,
  ledger: LedgerTransaction,
  session: Pick<SessionLogStore, 'appendSessionUpdate'> & Pick<PendingPromptStore, 'replaceSessionPendingPrompts'>,
): OrbiterConversationStore {
  const requests = createRequestLedger(db)
  const selectWatermarks = db.prepare<OrbiterWatermarks>(
    `SELECT rx, tx, stderr FROM keeper_frame_watermarks WHERE ${ofIncarnation}`,
  )
  // These change an existing row and don't create one, so the incarnation's row must be there
  // before a watermark can move.
  const watermarkWriters = {
    rx: db.prepare(`UPDATE keeper_frame_watermarks SET rx = :seq WHERE ${ofIncarnation}`),
    tx: db.prepare(`UPDATE keeper_frame_watermarks SET tx = :seq WHERE ${ofIncarnation}`),
    stderr: db.prepare(`UPDATE keeper_frame_watermarks SET stderr = :seq WHERE ${ofIncarnation}`),
  }
  const setRecovery = db.prepare(`
    UPDATE keeper_sessions SET recovery_version = :version, recovery_state_json = :state, updated_at = :updatedAt
    WHERE ${ofIncarnation} AND owner_token = :ownerToken`)

  // Must run inside a ledger transaction, as its writes belong together with the caller's. An
  // absent list of prompts leaves the stored one alone, whereas an empty list replaces it.
  function applyEffects(
    scope: OrbiterScope,
    { semanticUpdates = [], pendingPrompts, recovery }: SemanticEffects,
    errors = recoveryErrors,
  ): void {
    // Checked before the first write, so that an invalid state fails without having touched the
    // session.
    const recoveryRow = recovery && checkRecovery(recovery, errors)
    // Updates carry the time of the recovery state stored with them, or the current time if there
    // is none.
    const at = recovery?.updatedAt ?? new Date().toISOString()
    for (const update of semanticUpdates) session.appendSessionUpdate(scope.sessionId, update, at)
    if (pendingPrompts) session.replaceSessionPendingPrompts(scope.sessionId, pendingPrompts)
    if (recoveryRow) setRecovery.run({ ...incarnationOf(scope), ownerToken: scope.ownerToken, ...recoveryRow })
  }

  function watermarksOf(of: Incarnation): OrbiterWatermarks {
    return selectWatermarks.get(incarnationOf(of)) ?? { rx: 0, tx: 0, stderr: 0 }
  }

  // Checks nothing itself: callers must have made sure that `seq` is above the stored number and
  // leaves no unexplained hole.
  function moveWatermark(of: Incarnation, direction: FrameDirection, seq: number): void {
    watermarkWriters[direction].run({ ...incarnationOf(of), seq })
  }

  return {
    getOrbiterWatermarks: (sessionId, incarnationId) => watermarksOf({ sessionId, incarnationId }),
    getOrbiterLedgerEntry: (sessionId, incarnationId, direction, rpcId) =>
      requests.find({ sessionId, incarnationId }, direction, rpcId),
    listOrbiterLedgerEntries: (sessionId, incarnationId) => requests.list({ sessionId, incarnationId }),
    getOrbiterOutboundNotifications: (sessionId, incarnationId) => requests.notifications({ sessionId, incarnationId }),

    persistOrbiterOutboundRequest: (request) =>
      ledger.runOwned(request, () => {
        // The effects depend on this answer: a request that is repeated must not append its
        // updates to the log a second time.
        const isNew = requests.add(request, { ...request, requestDirection: 'tx' })
        if (isNew) applyEffects(request, request, requestRecoveryErrors)
      }),
    persistOrbiterOutboundNotification(notification) {
      requireText(notification.notificationId, 'notificationId')
      requireText(notification.exactJson, 'exactJson')
      ledger.runOwned(notification, () => requests.addNotification(notification, notification))
    },
    decideOrbiterInboundRequest: (answer) =>
      ledger.runOwned(answer, () => {
        // As with requests, repeating an answer that is already settled skips the effects.
        const wasOpen = requests.settle(answer, { ...answer, requestDirection: 'rx' })
        if (wasOpen) applyEffects(answer, answer)
      }),
    recordOrbiterTxDelivery(proof) {
      const { seq, line, delivery } = proof
      requireSeq(seq)
      // The delivery is noted even if the number is not new. With `tx` at 4, a proof for 4 leaves
      // the watermark as it is, one for 5 moves it, and one for 6 throws because 5 is unproven.
      ledger.runOwned(proof, () => {
        requests.noteDelivery(proof, seq, line, delivery)
        const { tx } = watermarksOf(proof)
        if (seq <= tx) return
        requireNext('tx', tx, seq)
        moveWatermark(proof, 'tx', seq)
      })
    },

    ingestOrbiterFrame(frame) {
      const { direction, seq, gap, semanticUpdates = [], ledgerChanges = [] } = frame
      requireSeq(seq)
      return ledger.runOwned(frame, () => {
        const watermark = watermarksOf(frame)[direction]
        // Comes before the checks of gap and order, so a frame that is delivered again is answered
        // calmly. With the watermark at 7, frame 7 is a duplicate, 8 is applied, and 9 is an error
        // unless it is standard error with the gap 8 to 8.
        if (seq <= watermark) return 'duplicate'
        if (gap) requireExactGap(direction, watermark, seq, gap)
        else requireNext(direction, watermark, seq)
        if (direction === 'stderr' && semanticUpdates.length + ledgerChanges.length > 0) {
          throw new Error('stderr frames cannot carry semantic or ledger effects')
        }
        applyEffects(frame, frame)
        // Changes are applied in the order given.
        for (const change of ledgerChanges) {
          if (change.kind === 'request') requests.add(frame, change)
          else requests.settle(frame, change)
        }
        // Shares the transaction with the effects. If it were stored apart, a crash in between
        // could lose the effects of a frame or apply them twice.
        moveWatermark(frame, direction, seq)
        return 'applied'
      })
    },
    ingestOrbiterNotificationFrames(run) {
      const { direction, frames, pendingPrompts, recovery } = run
      // Once the run is known to have no holes, its first and last numbers are enough for the
      // checks below.
      const { firstSeq, lastSeq } = requireRun(direction, frames)
      return ledger.runOwned(run, () => {
        const watermark = watermarksOf(run)[direction]
        // A run counts as a duplicate if all of it was stored. One that overlaps in part is
        // refused: with the watermark at 5, frames 4 to 7 throw because 6 is expected, while 6 to
        // 8 are applied and move it to 8.
        if (lastSeq <= watermark) return 'duplicate'
        requireNext(direction, watermark, firstSeq)
        const semanticUpdates = frames.flatMap((frame) => frame.semanticUpdates ?? [])
        applyEffects(run, { semanticUpdates, pendingPrompts, recovery })
        moveWatermark(run, direction, lastSeq)
        return 'applied'
      })
    },

    // The rest pattern leaves the owner's scope, which is also what `applyEffects` needs to
    // address the session.
    persistOrbiterSemanticState: ({ updates, recovery, pendingPrompts, ...scope }) =>
      ledger.runOwned(scope, () => applyEffects(scope, { semanticUpdates: updates, pendingPrompts, recovery })),
    setOrbiterRecoveryState: ({ version, state, updatedAt, pendingPrompts, ...scope }) =>
      ledger.runOwned(scope, () => applyEffects(scope, { pendingPrompts, recovery: { version, state, updatedAt } })),

    // Spans all conversations, so there is no single owner to check and it uses `run`.
    pruneSettledOrbiterRequests: (settledBefore) => ledger.run(() => requests.pruneSettled(settledBefore)),
    // The `tx` watermark is read in the same transaction as the deletion, so both see the same
    // state.
    pruneOrbiterLedger: (scope) => ledger.runOwned(scope, () => requests.prune(scope, watermarksOf(scope).tx)),
  }
}

/**
 * Turns the state into the row to store. The caller chooses the messages, the checks are the same.
 */
function checkRecovery({ version, state, updatedAt }: OrbiterRecovery, errors: typeof recoveryErrors) {
  if (!isPositiveInteger(version)) throw new TypeError(errors.version)
  const json = toJson(state)
  if (json === undefined) throw new TypeError(errors.state)
  return { version, state: json, updatedAt }
}

function requireNext(direction: FrameDirection, watermark: number, seq: number): void {
  if (seq === watermark + 1) return
  throw new Error(`non-contiguous orbiter ${direction} frame: expected ${watermark + 1}, got ${seq}`)
}

/**
 * The declared gap must cover exactly the missing numbers: with the watermark at 3 and frame 7,
 * that is 4 to 6. A narrower or wider range throws, as does a gap in any direction but standard
 * error, where losing a frame is not tolerated.
 */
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

/**
 * Frames 5, 6, 7 give 5 and 7; frames 5, 7 throw, as 6 was expected. Order matters too, since the
 * numbers are compared by position and not sorted.
 */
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
