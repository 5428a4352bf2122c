/*
 * Turns an approval that the user has just given into a stored grant, and lets such grants decide
 * later requests like it. A grant goes from `make` through `save` into the database, and `apply`
 * then puts it to the requests that already wait; for a new request, the caller looks one up with
 * `findFor` and passes it to `apply` itself. The decision is left to the `decide` callback, so
 * this code never runs an action. `beingDecided` is shared with whoever creates the grants: an id
 * stays in it as long as its decision is under way.
 */
import { randomUUID } from 'node:crypto'
import type { AlwaysGrant, ApprovalAnswer, ApprovalGrantScope, ApprovalSeverity } from '#common/approvals/approval.ts'
import type { ApprovalFacts } from '#common/approvals/facts.ts'
import { grantScopesOf, severityOf } from '#common/approvals/rules.ts'
import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { ApprovalGrantRecord, ApprovalRequestRecord } from '#backend/storage/tables/approvals.ts'

/** What the user has approved in advance. */
export interface ApprovalGrants {
  /**
   * Makes a grant of a request that was just approved. The grant approves similar requests that wait, and those to
   * come.
   */
  make(request: ApprovalRequestRecord, scope: ApprovalGrantScope): Promise<void>
  /**
   * Takes the first fitting grant in the order the database lists them. This only looks; a use is
   * counted in `apply`.
   */
  findFor(request: ApprovalRequestRecord): ApprovalGrantRecord | undefined
  /** Approves requests by a grant, all at once. */
  apply(grant: ApprovalGrantRecord, requests: readonly ApprovalRequestRecord[]): Promise<void>
  /**
   * Session grants are left out, as are creators' names once their session is gone.
   */
  listAlways: () => AlwaysGrant[]
  /** Revokes a grant. False when there was none of this id. */
  revoke: (id: string) => boolean
}

export interface ApprovalGrantsOptions {
  db: AppDatabase
  events: BackendEventEmitter
  logger: ScopedLogger
  /**
   * Ids with a decision under way. `apply` adds to this set and removes from it, so it must be the
   * same object that the caller checks.
   */
  beingDecided: Set<string>
  decide: (request: ApprovalRequestRecord, scope: ApprovalGrantScope) => Promise<ApprovalAnswer>
}

export function createApprovalGrants({
  db,
  events,
  logger,
  beingDecided,
  decide,
}: ApprovalGrantsOptions): ApprovalGrants {
  const announce = () => void events.emit('approval-grants-changed', {})
  const severityOfRequest = ({ facts }: ApprovalRequestRecord) => severityOf(facts as ApprovalFacts)

  function save(request: ApprovalRequestRecord, scope: ApprovalGrantScope): ApprovalGrantRecord {
    const { id: createdFromApprovalId, requesterSessionId, kind } = request
    // A null session stands for any session, which is how `fits` reads it.
    const sessionId = scope === 'session' ? requesterSessionId : null
    const severity = severityOfRequest(request)
    const known = db.findApprovalGrant(scope, sessionId, kind)
    // A grant is only ever widened. A known destructive grant stays as it is when a normal request
    // is approved, while a known normal one is raised by a destructive request and keeps its id,
    // use count and origin.
    if (known && covers(known.severity, severity)) return known
    const grant = known
      ? { ...known, severity }
      : {
          id: randomUUID(),
          scope,
          sessionId,
          kind,
          severity,
          createdAt: new Date().toISOString(),
          createdFromApprovalId,
          createdFromSessionId: requesterSessionId,
          useCount: 0,
          lastUsedAt: null,
        }
    if (known) db.setApprovalGrantSeverity(known.id, severity)
    else db.insertApprovalGrant(grant)
    announce()
    return grant
  }

  // All four conditions have to hold. A session grant for normal severity, for example, fits
  // neither a destructive request of its own session nor a normal one of another session.
  const fits = ({ scope, sessionId, kind, severity }: ApprovalGrantRecord, request: ApprovalRequestRecord) =>
    request.kind === kind &&
    (sessionId === null || sessionId === request.requesterSessionId) &&
    grantScopesOf(request.facts as ApprovalFacts).includes(scope) &&
    covers(severity, severityOfRequest(request))

  /**
   * Whether the request's task is archived. Whoever archives a task wants no more of its agents, and no longer sees
   * what they had asked for.
   */
  const isPutAway = ({ requesterTaskId }: ApprovalRequestRecord) =>
    requesterTaskId !== null && db.getTaskRow(requesterTaskId)?.status === 'archived'

  async function apply(grant: ApprovalGrantRecord, requests: readonly ApprovalRequestRecord[]): Promise<void> {
    const { id: grantId, scope } = grant
    // All of them before the first wait, so that nobody else decides one meanwhile.
    for (const { id } of requests) beingDecided.add(id)
    // The decisions run side by side, and each catches its own failure, so one that fails doesn't
    // stop the others.
    await Promise.all(
      requests.map(async (request) => {
        const { id: approvalId } = request
        try {
          const { status } = await decide(request, scope)
          // Only an action that got started counts as a use; a request that turned out expired or
          // changed doesn't.
          if (status === 'running') db.recordApprovalGrantUse(grantId, new Date().toISOString())
        } catch (err) {
          logger.warn('approval covered by a grant not decided', { approvalId, err })
        } finally {
          beingDecided.delete(approvalId)
        }
      }),
    )
  }

  return {
    apply,
    // Never rejects: both steps log their failures, and a grant that was saved stays valid for
    // later requests even if applying it to the waiting ones fails.
    async make(request, scope) {
      let grant: ApprovalGrantRecord
      try {
        grant = save(request, scope)
      } catch (err) {
        logger.warn('approval grant not made', { approvalId: request.id, err })
        return
      }
      try {
        const waiting = db.listApprovals({ status: 'pending' })
        // The request that led to the grant already has its answer, and those in `beingDecided`
        // are getting one.
        const others = waiting.filter((other) => other.id !== request.id && !beingDecided.has(other.id))
        await apply(
          grant,
          others.filter((other) => fits(grant, other) && !isPutAway(other)),
        )
      } catch (err) {
        logger.warn('approval grant not applied to waiting requests', { approvalId: request.id, err })
      }
    },
    findFor: (request) => db.listApprovalGrants().find((grant) => fits(grant, request)),
    listAlways: () =>
      db.listApprovalGrants().flatMap((grant) => {
        const { id, scope, kind, severity, createdAt, useCount, lastUsedAt, createdFromSessionId } = grant
        if (scope !== 'always') return []
        const session = createdFromSessionId ? db.getSessionMetadata(createdFromSessionId) : undefined
        const taskName = session?.taskId ? db.getTaskName(session.taskId) : undefined
        // `||` rather than `??`, so that an empty custom label gives way to the next name.
        const sessionLabel = session?.customLabel || session?.label
        return {
          id,
          scope,
          kind,
          severity,
          createdAt,
          useCount,
          ...(lastUsedAt && { lastUsedAt }),
          ...(session && { createdFrom: { sessionLabel: sessionLabel || session.id, ...(taskName && { taskName }) } }),
        }
      }),
    revoke(id) {
      const isRevoked = db.deleteApprovalGrant(id)
      if (isRevoked) announce()
      return isRevoked
    },
  }
}

/**
 * A destructive grant covers whatever is asked; any other covers normal requests only.
 */
const covers = (granted: ApprovalSeverity, asked: ApprovalSeverity) => granted === 'destructive' || asked === 'normal'
