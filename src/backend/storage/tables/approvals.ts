/*
 * Keeps approval requests and advance grants in two SQLite tables. Writes turn the free-form parts
 * of a request into JSON text, and reads pass each row through a reader that checks it and returns
 * a list of one or none, so `flatMap` drops what can't be understood. A request is inserted as
 * pending, may be started, and is settled once; each of these changes tests the current status
 * within its own UPDATE, so callers learn from the returned boolean whether they were the ones who
 * made it.
 */
import {
  approvalGrantScopes,
  approvalKinds,
  approvalSeverities,
  approvalStatuses,
  type ApprovalGrantScope,
  type ApprovalKind,
  type ApprovalSeverity,
  type ApprovalStatus,
  type SettledApprovalStatus,
} from '#common/approvals/approval.ts'
import { parseJson } from '#common/json/read.ts'
import type { TableContext } from '../table-context.ts'
import { createRecordTable, nullable, number, text } from './record-table.ts'

/** An action that an agent asked for and that waits for the user. */
export interface ApprovalRequestRecord {
  id: string
  requesterSessionId: string
  requesterTaskId: string | null
  kind: ApprovalKind
  /** The data of the action: what it needs, what is checked again before it runs, and what the person is shown. */
  args: unknown
  preconditions: unknown
  facts: unknown
  summary: string
  status: ApprovalStatus
  reason: string | null
  createdAt: string
  /**
   * Null until the request is settled. Clean-up goes by this time, so a request that has not ended
   * is never deleted by it.
   */
  resolvedAt: string | null
}

/** Approves requests of a kind in advance. */
export interface ApprovalGrantRecord {
  id: string
  scope: ApprovalGrantScope
  /** The session that it holds for; null for `always`. */
  sessionId: string | null
  kind: ApprovalKind
  severity: ApprovalSeverity
  createdAt: string
  createdFromApprovalId: string | null
  createdFromSessionId: string | null
  useCount: number
  lastUsedAt: string | null
}

/**
 * Actions that wait for approval, and approvals that were given in advance. Rows that this version can't understand are
 * skipped.
 */
export interface ApprovalStore {
  /**
   * Status, reason and end time are not the caller's to choose: a new request starts as pending,
   * with the other two null.
   */
  insertApproval(request: Omit<ApprovalRequestRecord, 'status' | 'reason' | 'resolvedAt'>): void
  getApproval(id: string): ApprovalRequestRecord | undefined
  /** The matching requests, the oldest first. */
  listApprovals(filter: { status: ApprovalStatus; requesterSessionId?: string }): ApprovalRequestRecord[]
  /** Changes a request from pending to running. False when it wasn't pending any more. */
  startApproval(id: string): boolean
  /** Ends a request. False when it had ended before, or had another status than the expected one. */
  settleApproval(
    id: string,
    status: SettledApprovalStatus,
    reason: string | null,
    at: string,
    expected?: ApprovalStatus,
  ): boolean
  /**
   * Deletes requests that ended strictly before the time and returns how many. Times are compared
   * as text, so they must share one sortable format.
   */
  deleteSettledApprovalsBefore(at: string): number

  listApprovalGrants(): ApprovalGrantRecord[]
  /**
   * For the scope `always`, pass null as the session: scope, session and kind must all match the
   * stored row.
   */
  findApprovalGrant(
    scope: ApprovalGrantScope,
    sessionId: string | null,
    kind: ApprovalKind,
  ): ApprovalGrantRecord | undefined
  insertApprovalGrant(grant: ApprovalGrantRecord): void
  setApprovalGrantSeverity(id: string, severity: ApprovalSeverity): void
  recordApprovalGrantUse(id: string, at: string): void
  deleteApprovalGrant(id: string): boolean
  /** Deletes the grants of sessions that are archived or deleted. */
  deleteArchivedSessionGrants(): number
}

/**
 * What the database returns for the named members: plain strings, whatever the record type
 * promises. The readers at the end narrow them.
 */
type Stored<T, Member extends keyof T> = Omit<T, Member> & Record<Member, string>
type RequestRow = Stored<ApprovalRequestRecord, 'kind' | 'status' | 'args' | 'preconditions' | 'facts'>
type GrantRow = Stored<ApprovalGrantRecord, 'scope' | 'kind' | 'severity'>

export function createApprovalStore(context: TableContext): ApprovalStore {
  const { db } = context
  const requests = createRecordTable<RequestRow>(
    context,
    'approvals',
    {
      id: text,
      requesterSessionId: text,
      requesterTaskId: nullable(text),
      kind: text,
      args: text,
      preconditions: text,
      facts: text,
      summary: text,
      status: text,
      reason: nullable(text),
      createdAt: text,
      resolvedAt: nullable(text),
    },
    ['id'],
  )
  const selectRequest = requests.select('WHERE id = ?')
  // A null second parameter turns the session filter off. `rowid` keeps requests with the same
  // creation time in a steady order.
  const selectRequests = requests.select(`
    WHERE status = ?1 AND (?2 IS NULL OR requester_session_id = ?2) ORDER BY created_at, rowid`)
  // Only a pending or running request can end, which makes the first settlement final. A non-null
  // ?5 narrows this further, for example to `pending` when a request that already runs must be
  // left alone.
  const settle = db.prepare(`
    UPDATE approvals SET status = ?2, reason = ?3, resolved_at = ?4
    WHERE id = ?1 AND status IN ('pending', 'running') AND (?5 IS NULL OR status = ?5)`)
  // Comparing a null `resolved_at` gives null rather than true, so unsettled requests are passed
  // over without a further condition.
  const deleteSettled = db.prepare('DELETE FROM approvals WHERE resolved_at < ?')

  const grants = createRecordTable<GrantRow>(
    context,
    'approval_grants',
    {
      id: text,
      scope: text,
      sessionId: nullable(text),
      kind: text,
      severity: text,
      createdAt: text,
      createdFromApprovalId: nullable(text),
      createdFromSessionId: nullable(text),
      useCount: number,
      lastUsedAt: nullable(text),
    },
    ['id'],
  )
  const selectGrants = grants.select('ORDER BY created_at, id')
  // `IS` also matches null with null; with `=`, a grant for `always` would never be found.
  const selectGrant = grants.select('WHERE scope = ? AND session_id IS ? AND kind = ?')
  const recordUse = db.prepare('UPDATE approval_grants SET use_count = use_count + 1, last_used_at = ? WHERE id = ?')
  const deleteGrant = db.prepare('DELETE FROM approval_grants WHERE id = ?')
  // Looking for sessions that are not among the unarchived ones covers both cases at once: an
  // archived session and one whose row no longer exists.
  const deleteSessionGrants = db.prepare(`
    DELETE FROM approval_grants WHERE scope = 'session'
    AND session_id NOT IN (SELECT id FROM session_metadata WHERE archived = 0)`)

  return {
    insertApproval({ args, preconditions, facts, ...request }) {
      const json = { args: toJson(args), preconditions: toJson(preconditions), facts: toJson(facts) }
      requests.insert({ ...request, ...json, status: 'pending' })
    },
    // A row that can't be read gives undefined, just like an id that doesn't exist.
    getApproval: (id) => selectRequest.all(id).flatMap(readApprovalRequest)[0],
    listApprovals: ({ status, requesterSessionId }) =>
      selectRequests.all(status, requesterSessionId ?? null).flatMap(readApprovalRequest),
    // The expected status is part of the update's condition, so of two calls for the same request
    // only the first returns true.
    startApproval: (id) => requests.update({ id, status: 'pending' }, { status: 'running' }),
    settleApproval: (id, status, reason, at, expected) =>
      settle.run(id, status, reason, at, expected ?? null).changes > 0,
    deleteSettledApprovalsBefore: (at) => deleteSettled.run(at).changes,

    listApprovalGrants: () => selectGrants.all().flatMap(readApprovalGrant),
    // Rows are checked before the first is taken, so an unreadable grant doesn't hide a readable
    // one that also matches.
    findApprovalGrant: (scope, sessionId, kind) =>
      selectGrant.all(scope, sessionId, kind).flatMap(readApprovalGrant)[0],
    insertApprovalGrant: (grant) => void grants.insert(grant),
    setApprovalGrantSeverity: (id, severity) => void grants.update({ id }, { severity }),
    // The time comes first because the placeholders are bound in the order of the statement.
    recordApprovalGrantUse: (id, at) => void recordUse.run(at, id),
    deleteApprovalGrant: (id) => deleteGrant.run(id).changes > 0,
    deleteArchivedSessionGrants: () => deleteSessionGrants.run().changes,
  }
}

/**
 * `JSON.stringify(undefined)` returns undefined instead of text. Storing `null` in its place keeps
 * the column readable, but a missing value comes back as null.
 */
const toJson = (value: unknown) => JSON.stringify(value ?? null)

/** Reads a row; an empty list for one that makes no sense. */
function readApprovalRequest(row: RequestRow): ApprovalRequestRecord[] {
  const [args, preconditions, facts] = [row.args, row.preconditions, row.facts].map(parseJson)
  // Undefined marks text that couldn't be parsed. Null is a valid stored value, as with
  // `preconditions`, and must pass.
  if (args === undefined || preconditions === undefined || facts === undefined) return []
  if (!isOneOf(approvalKinds, row.kind) || !isOneOf(approvalStatuses, row.status)) return []
  // `kind` and `status` are named again because the checks narrow these properties, not the type
  // of the spread row.
  return [{ ...row, kind: row.kind, status: row.status, args, preconditions, facts }]
}

function readApprovalGrant(row: GrantRow): ApprovalGrantRecord[] {
  const { scope, kind, severity } = row
  if (!isOneOf(approvalGrantScopes, scope) || !isOneOf(approvalKinds, kind) || !isOneOf(approvalSeverities, severity)) {
    return []
  }
  return [{ ...row, scope, kind, severity }]
}

function isOneOf<T extends string>(values: readonly T[], value: string): value is T {
  // The cast widens the element type, since `includes` on a `T[]` would not accept an arbitrary
  // string.
  return (values as readonly string[]).includes(value)
}
