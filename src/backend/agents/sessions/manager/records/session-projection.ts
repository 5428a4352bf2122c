/*
 * Completes the bare record of a session with facts kept elsewhere. `compose` takes the base from
 * a live object or a stored row, adds what both kinds share, and then splits: live records get the
 * overlay with retries and marks, stored ones get only the offer and an ended retry from the row.
 * Facts come from the context that the caller fills and from lookups by id. Optional facts that
 * don't apply are left out of the record altogether.
 */
import type { AdapterMap, AgentAdapter, GetAdapterMap } from '#backend/agents/adapters/agent-adapter.ts'
import type { SessionStarter } from '#backend/storage/tables/families.ts'
import type { SessionMetadata } from '#backend/storage/tables/session-metadata.ts'
import { hasGoneOnAfter } from '#common/session/activity.ts'
import type { LimitOutcome, SessionRecord } from '#common/session/record.ts'
import type { HeldLimitContinues } from './listing.ts'

/** What is known of a session beside its record, by its id. */
export interface SessionProjectionLookups {
  uiOffer(id: string): SessionRecord['uiOffer']
  authRecovered(id: string): boolean
  launchObstacles(id: string): SessionRecord['launchObstacles']
  /** Adds to the record that a stop or a sleep is under way. */
  stampWindDown(record: SessionRecord): SessionRecord
  turnRetry(id: string): SessionRecord['turnRetry']
  turnRetryEnded(id: string): SessionRecord['turnRetryEnded']
  unseen(id: string): boolean
  /**
   * `undefined` lets the row's list count, while an empty list is an answer of its own.
   */
  liveTouchedWorktrees(id: string): string[] | undefined
  inbox: {
    newsCount(id: string): number
    readsInbox(adapter: AgentAdapter, strategy: SessionRecord['strategy']): boolean
  }
  getAdapterMap: GetAdapterMap
  approvals: { awaitingApprovalOf(id: string): string | undefined }
  limitHeld(record: SessionRecord): boolean
  limitWaiting(
    record: SessionRecord,
    row: SessionMetadata | undefined,
    held: () => HeldLimitContinues,
  ): SessionRecord['limitWaiting']
  limitOutcome(id: string, row: SessionMetadata | undefined): SessionRecord['limitOutcome']
}

/** What is known for the record that is to be completed. */
export interface ComposeContext {
  row?: SessionMetadata
  /**
   * Decides whether the record gets the overlay or the stored retry. It has no false: stored
   * sessions leave it out.
   */
  live?: true
  starter?: SessionStarter
  promptCache?: SessionRecord['promptCache']
  lastUsage?: SessionRecord['lastUsage']
  resumeCopy: { selectable: boolean; switchable: boolean }
  /**
   * Shared by the records of one list. Without it, the map is asked for again.
   */
  adapterMap?: AdapterMap
  /**
   * A function, so that the waiting continuations are read only if a record needs them.
   */
  heldLimitContinues: () => HeldLimitContinues
}

/** Completes the record of a session with what its source alone can't tell. */
export interface SessionProjection {
  compose(base: SessionRecord, context: ComposeContext): SessionRecord
  /** Adds what only live sessions have. @uncalled */
  overlayLive(record: SessionRecord): SessionRecord
}

/**
 * An outcome of these kinds is hidden once the session has gone on after it. Other kinds stay for
 * as long as the lookup gives them.
 */
const waysOfWaiting = new Set<LimitOutcome['kind']>(['waiting', 'no-room', 'ask', 'failed'])

/** Whether the work has gone on that waited for a usage limit, or for a word of the person. */
const isDoneWith = (outcome: LimitOutcome, session: SessionRecord) =>
  waysOfWaiting.has(outcome.kind) && hasGoneOnAfter(outcome, session)

export function createSessionProjection(lookups: SessionProjectionLookups): SessionProjection {
  const { approvals, inbox } = lookups

  function withOffer(record: SessionRecord): SessionRecord {
    const uiOffer = lookups.uiOffer(record.id)
    return uiOffer === undefined ? record : { ...record, uiOffer }
  }

  function overlayLive(record: SessionRecord): SessionRecord {
    const { id } = record
    const turnRetry = lookups.turnRetry(id)
    // A retry still to come hides the last one that ended, so a live record never has both.
    const turnRetryEnded = turnRetry ? undefined : lookups.turnRetryEnded(id)
    const recovered = lookups.authRecovered(id) ? { ...record, authRecovered: true as const } : record
    // The recovery mark goes in first, so the stamp and the offer build on a record that has it.
    // The retries and the unseen mark go on last.
    return {
      ...withOffer(lookups.stampWindDown(recovered)),
      ...(turnRetry && { turnRetry }),
      ...(turnRetryEnded && { turnRetryEnded }),
      ...(lookups.unseen(id) && { unseen: true }),
    }
  }

  // The count and the wake pause don't depend on the adapter. Only `readsInbox` does, so it is
  // missing when the adapter is unknown.
  function inboxFacts({ id, adapterId, strategy }: SessionRecord, { row, adapterMap }: ComposeContext) {
    const inboxNews = inbox.newsCount(id)
    const adapter = (adapterMap ?? lookups.getAdapterMap()).get(adapterId)
    return {
      ...(inboxNews > 0 && { inboxNews }),
      ...(row?.inboxWakesPausedAt && { inboxWakePausedAt: row.inboxWakesPausedAt }),
      ...(adapter && inbox.readsInbox(adapter, strategy) && { readsInbox: true }),
    }
  }

  return {
    overlayLive,
    compose(base, context) {
      const { row, live, starter, promptCache, lastUsage, resumeCopy, heldLimitContinues } = context
      // If a live session reports `[]` while its row lists `['w']`, the empty list wins and the
      // field is left out. The row counts only for stored sessions or when the live lookup knows
      // nothing.
      const touchedWorktreeIds = (live && lookups.liveTouchedWorktrees(base.id)) ?? row?.touchedWorktreeIds ?? []
      const launchObstacles = lookups.launchObstacles(base.id) ?? []
      const awaitingApproval = approvals.awaitingApprovalOf(base.id)
      const waiting = lookups.limitWaiting(base, row, heldLimitContinues)
      const outcome = lookups.limitOutcome(base.id, row)
      // Later entries replace those of the base. Whether an outcome is done with is judged by the
      // base, before these facts are added.
      const record: SessionRecord = {
        ...base,
        ...(promptCache !== undefined && { promptCache }),
        ...(lastUsage !== undefined && { lastUsage }),
        ...(touchedWorktreeIds.length > 0 && { touchedWorktreeIds }),
        ...(launchObstacles.length > 0 && { launchObstacles }),
        ...(starter && { startedBySessionId: starter.sessionId, ...(starter.role && { startedAs: starter.role }) }),
        ...inboxFacts(base, context),
        ...(awaitingApproval && { awaitingApproval }),
        // A field without a value would cost each reader of the long list more than all others together.
        ...(row?.resumeSource !== undefined && { resumeSource: row.resumeSource }),
        ...(row?.preset !== undefined && { preset: row.preset }),
        resumeSourceSelectionAvailable: resumeCopy.selectable,
        otherResumeCopyAvailable: resumeCopy.switchable,
        ...(lookups.limitHeld(base) && { limitHeld: true }),
        ...(waiting && { limitWaiting: waiting }),
        ...(row?.lastAccountMove && { lastAccountMove: row.lastAccountMove }),
        ...(outcome && !isDoneWith(outcome, base) && { limitOutcome: outcome }),
      }
      if (live) return overlayLive(record)
      // A stored retry in any other phase is not shown.
      if (row?.turnRetry?.phase !== 'ended') return withOffer(record)
      // A row with `phase: 'ended'`, `reason: 'stopped'` and `tries: 2` gives a `turnRetryEnded`
      // with the reason and tries but no phase.
      const { phase: _, ...turnRetryEnded } = row.turnRetry
      return withOffer({ ...record, turnRetryEnded })
    },
  }
}
