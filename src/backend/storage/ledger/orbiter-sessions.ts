import type { ProcessIdentity } from '#backend/foundation/processes/identity.ts'
import { isRecord, parseJson, textOf, toJson, type JsonRecord } from '#common/json/read.ts'
import { isPositiveInteger } from '#common/json/checks.ts'
import type { TableContext } from '../table-context.ts'
import { requireIdentity, requireText, requireTexts } from './checks.ts'
import type { LedgerTransaction, OrbiterScope } from './ledger-transaction.ts'

export type OrbiterOwnerKind = 'agent' | 'terminal'

/** How the Orbiter has started its agent outside of the sandbox. */
export type OrbiterHostBridge =
  | { kind: 'unscoped' }
  | { kind: 'scope'; base: string; dir: string }
  | { kind: 'pid'; dir: string }

export interface OrbiterOwner extends ProcessIdentity {
  token: string
  acquiredAt: string
}

/** The Orbiter process that currently hosts a session or a terminal. */
export interface OrbiterSessionRecord {
  sessionId: string
  ownerKind: OrbiterOwnerKind
  incarnationId: string
  /** The Orbiter's socket or named pipe. It asks for the token there. */
  endpoint: string
  bearerToken: string
  installId: string
  logDirectory?: string
  orbiter: ProcessIdentity
  agent: ProcessIdentity | null
  runtimeRefs: string[]
  recovery: { version: number; state: unknown }
  survivalPolicy?: string
  hostBridge?: OrbiterHostBridge
  /** The back end that drives the Orbiter; null when none does. */
  owner: OrbiterOwner | null
  createdAt: string
  updatedAt: string
}

/** The record with which a new incarnation starts. */
export type NewOrbiterSession = Omit<
  OrbiterSessionRecord,
  'ownerKind' | 'agent' | 'owner' | 'createdAt' | 'updatedAt'
> & {
  /** Whom the Orbiter serves; `agent` when absent. */
  ownerKind?: OrbiterOwnerKind
  agent?: ProcessIdentity | null
}

export type OrbiterOwnerClaim = Omit<OrbiterOwner, 'acquiredAt'>

export interface OrbiterSessionStore {
  insertOrbiterSession(session: NewOrbiterSession & { now: string }): void
  /** Replaces an incarnation by a new one. False unless the expected incarnation was there and had no owner. */
  replaceOrbiterSession(session: NewOrbiterSession & { expectedIncarnationId: string; now: string }): boolean
  /** Deletes an incarnation with its whole conversation. */
  deleteOrbiterSession(sessionId: string, incarnationId: string): boolean
  /**
   * Forgets a few incarnations that had ended by this time and left nothing to look into, and answers how many. Their
   * sessions stay.
   */
  forgetEndedOrbiterSessions(endedBefore: string): number
  getOrbiterSession(sessionId: string): OrbiterSessionRecord | undefined
  /** Sessions that are neither archived nor stopped for good, of one installation or of all. */
  listRecoverableOrbiterSessionIds(installId?: string): string[]
  /** Archived sessions that aren't stopped. */
  listArchivedOrbiterSessionIds(installId: string): string[]
  listTerminalOwnedOrbiterSessions(): { terminalId: string; installId: string; stopped: boolean }[]
  listRunningOrbiterSessionIds(): string[]
  /** The ids of terminals in which agents run or ran. */
  listTerminalsOfAgents(): string[]
  listOrbiterSessionOwnerPids(): { sessionId: string; orbiterPid: number; agentPid: number | null; stopped: boolean }[]
  listOrbiterSessionPaths(): { endpoint: string; logDirectory?: string }[]

  /**
   * Notes the agent's process. True when stored: an incarnation's agent is recorded once, and another one is refused.
   */
  setOrbiterAgentIdentity(update: OrbiterScope & { agent: ProcessIdentity; updatedAt: string }): boolean
  /**
   * Merges members into the stored recovery state. False when the caller isn't the owner, or the state can't take them.
   */
  setOrbiterRecoveryFields(update: OrbiterScope & { fields: JsonRecord; updatedAt: string }): boolean
  /** Takes the ownership. True when nobody had it, or exactly `expectedOwner`. */
  acquireOrbiterOwnerLease(claim: {
    sessionId: string
    incarnationId: string
    owner: OrbiterOwner
    expectedOwner?: OrbiterOwnerClaim
  }): boolean
  releaseOrbiterOwnerLease(claim: { sessionId: string; incarnationId: string; owner: OrbiterOwnerClaim }): boolean
}

type Columns = {
  session_id: string
  owner_kind: OrbiterOwnerKind
  agent_session_id: string | null
  terminal_id: string | null
  incarnation_id: string
  endpoint: string
  bearer_token: string
  install_id: string
  log_directory: string | null
  keeper_pid: number
  keeper_start_identity: string
  agent_pid: number | null
  agent_start_identity: string | null
  runtime_refs_json: string
  recovery_version: number
  recovery_state_json: string
  survival_policy: string | null
  host_bridge: string | null
  created_at: string
  updated_at: string
}

type OwnerColumns = {
  owner_token: string | null
  owner_pid: number | null
  owner_start_identity: string | null
  owner_acquired_at: string | null
}

/**
 * How many incarnations are forgotten at once. Each takes its conversation with it, and nobody else is served
 * meanwhile.
 */
const forgottenAtOnce = 10

/**
 * The lifecycle in a recovery state. An unreadable state gives NULL, because SQLite's JSON functions fail on one, which
 * would hide all other sessions.
 */
const lifecycle = `CASE WHEN json_valid(recovery_state_json) THEN recovery_state_json ->> '$.lifecycle' END`
const terminalId = `CASE WHEN json_valid(recovery_state_json) THEN recovery_state_json ->> '$.terminalId' END`
const isStopped = `(${lifecycle} IS 'stopped')`
/** Written exactly as in the index, so that SQLite uses that and doesn't read the sessions of years ago. */
const isRunning = `(${lifecycle} IS NOT 'stopped')`

export function createOrbiterSessionStore({ db, warn }: TableContext, ledger: LedgerTransaction): OrbiterSessionStore {
  const insertSession = db.prepare(`INSERT INTO keeper_sessions (
      session_id, owner_kind, agent_session_id, terminal_id, incarnation_id, endpoint, bearer_token, install_id,
      log_directory, keeper_pid, keeper_start_identity, agent_pid, agent_start_identity, runtime_refs_json,
      recovery_version, recovery_state_json, survival_policy, host_bridge, created_at, updated_at
    ) VALUES (
      :session_id, :owner_kind, :agent_session_id, :terminal_id, :incarnation_id, :endpoint, :bearer_token, :install_id,
      :log_directory, :keeper_pid, :keeper_start_identity, :agent_pid, :agent_start_identity, :runtime_refs_json,
      :recovery_version, :recovery_state_json, :survival_policy, :host_bridge, :created_at, :updated_at
    )`)
  const insertWatermarks = db.prepare('INSERT INTO keeper_frame_watermarks (session_id, incarnation_id) VALUES (?, ?)')
  const deleteUnowned = db.prepare<{ owner_kind: OrbiterOwnerKind }>(`
    DELETE FROM keeper_sessions WHERE session_id = ? AND incarnation_id = ? AND owner_token IS NULL
    RETURNING owner_kind`)
  const deleteSession = db.prepare('DELETE FROM keeper_sessions WHERE session_id = ? AND incarnation_id = ?')
  // Where prompts had come into a turn that was cut off, the next agent is asked whether the last one had read them.
  const forgetEnded = db.prepare(`
    DELETE FROM keeper_sessions WHERE session_id IN (
      SELECT session_id FROM keeper_sessions
      WHERE owner_kind = 'agent' AND owner_token IS NULL AND updated_at < ? AND ${isStopped}
        AND CASE recovery_state_json ->> '$.kind'
          WHEN 'chat' THEN coalesce(json_array_length(recovery_state_json, '$.turn.steered'), 0) = 0
          WHEN 'pty' THEN NOT EXISTS (SELECT 1 FROM session_metadata WHERE id = agent_session_id AND put_away = 0)
        END
      LIMIT ${forgottenAtOnce})`)
  const selectSession = db.prepare<Columns & OwnerColumns>('SELECT * FROM keeper_sessions WHERE session_id = ?')
  const selectUnstopped = (archived: 0 | 1) =>
    db.prepare<{ id: string }>(`
    SELECT session_metadata.id FROM keeper_sessions
    CROSS JOIN session_metadata ON session_metadata.id = keeper_sessions.agent_session_id
    WHERE session_metadata.archived = ${archived} AND ${isRunning} AND (?1 IS NULL OR install_id = ?1)
    ORDER BY session_metadata.rowid`)
  const [selectRecoverable, selectArchived] = [selectUnstopped(0), selectUnstopped(1)]
  const selectTerminals = db.prepare<{ terminalId: string; installId: string; stopped: number }>(`
    SELECT session_id AS terminalId, install_id AS installId, ${isStopped} AS stopped
    FROM keeper_sessions WHERE owner_kind = 'terminal' ORDER BY created_at, session_id`)
  const selectRunning = db.prepare<{ id: string }>(
    `SELECT session_id AS id FROM keeper_sessions WHERE ${isRunning} ORDER BY session_id`,
  )
  const selectOfAgents = db.prepare<{ id: string }>(`
    SELECT ${terminalId} AS id FROM keeper_sessions WHERE owner_kind = 'agent' AND ${terminalId} IS NOT NULL
    UNION SELECT terminal_id FROM session_metadata WHERE terminal_id IS NOT NULL`)
  const selectPids = db.prepare<{ sessionId: string; orbiterPid: number; agentPid: number | null; stopped: number }>(`
    SELECT session_id AS sessionId, keeper_pid AS orbiterPid, agent_pid AS agentPid, ${isStopped} AS stopped
    FROM keeper_sessions`)
  const selectPaths = db.prepare<{ endpoint: string; logDirectory: string | null }>(
    'SELECT endpoint, log_directory AS logDirectory FROM keeper_sessions',
  )

  const setAgent = db.prepare(`
    UPDATE keeper_sessions SET agent_pid = :pid, agent_start_identity = :startIdentity, updated_at = :updatedAt
    WHERE session_id = :sessionId AND incarnation_id = :incarnationId AND owner_token = :ownerToken
      AND (agent_pid IS NULL OR (agent_pid = :pid AND agent_start_identity = :startIdentity))`)
  const patchRecovery = db.prepare(`
    UPDATE keeper_sessions SET recovery_state_json = json_patch(recovery_state_json, :fields), updated_at = :updatedAt
    WHERE session_id = :sessionId AND incarnation_id = :incarnationId AND owner_token = :ownerToken
      AND CASE WHEN json_valid(recovery_state_json) THEN json_type(recovery_state_json) END = 'object'`)
  const takeLease = db.prepare(`
    UPDATE keeper_sessions SET owner_token = :token, owner_pid = :pid, owner_start_identity = :startIdentity,
      owner_acquired_at = :acquiredAt
    WHERE session_id = :sessionId AND incarnation_id = :incarnationId
      AND (owner_token, owner_pid, owner_start_identity) IS (:expectedToken, :expectedPid, :expectedStartIdentity)`)
  const releaseLease = db.prepare(`
    UPDATE keeper_sessions SET owner_token = NULL, owner_pid = NULL, owner_start_identity = NULL,
      owner_acquired_at = NULL
    WHERE session_id = ? AND incarnation_id = ? AND owner_token = ? AND owner_pid = ? AND owner_start_identity = ?`)

  function insert(columns: Columns) {
    insertSession.run(columns)
    insertWatermarks.run(columns.session_id, columns.incarnation_id)
  }

  return {
    insertOrbiterSession({ now, ...session }) {
      const columns = toColumns(session, now)
      ledger.run(() => insert(columns))
    },
    replaceOrbiterSession({ expectedIncarnationId, now, ...session }) {
      const columns = toColumns(session, now)
      requireText(expectedIncarnationId, 'expectedIncarnationId')
      return ledger.run(() => {
        const replaced = deleteUnowned.get(session.sessionId, expectedIncarnationId)
        if (!replaced) return false
        insert({ ...columns, ...ownedBy(replaced.owner_kind, session.sessionId) })
        return true
      })
    },
    deleteOrbiterSession: (sessionId, incarnationId) => deleteSession.run(sessionId, incarnationId).changes === 1,
    forgetEndedOrbiterSessions: (endedBefore) => (db.isOpen ? forgetEnded.run(endedBefore).changes : 0),
    getOrbiterSession(sessionId) {
      const row = selectSession.get(sessionId)
      return row && toRecord(row, warn)
    },
    listRecoverableOrbiterSessionIds: (installId) => selectRecoverable.all(installId ?? null).map(({ id }) => id),
    listArchivedOrbiterSessionIds: (installId) => selectArchived.all(installId).map(({ id }) => id),
    listTerminalOwnedOrbiterSessions: () =>
      selectTerminals.all().map(({ stopped, ...terminal }) => ({ ...terminal, stopped: stopped === 1 })),
    listRunningOrbiterSessionIds: () => selectRunning.all().map(({ id }) => id),
    listTerminalsOfAgents: () => selectOfAgents.all().map(({ id }) => String(id)),
    listOrbiterSessionOwnerPids: () =>
      selectPids.all().map(({ stopped, ...pids }) => ({ ...pids, stopped: stopped === 1 })),
    listOrbiterSessionPaths: () =>
      selectPaths.all().map(({ endpoint, logDirectory }) => ({ endpoint, ...(logDirectory && { logDirectory }) })),

    setOrbiterAgentIdentity(update) {
      const { sessionId, incarnationId, ownerToken, agent, updatedAt } = update
      requireIdentity(agent, 'agent')
      const { pid, startIdentity } = agent
      const columns = { sessionId, incarnationId, ownerToken, pid, startIdentity, updatedAt }
      return ledger.runOwned(update, () => setAgent.run(columns).changes === 1)
    },
    setOrbiterRecoveryFields({ sessionId, incarnationId, ownerToken, fields, updatedAt }) {
      requireText(ownerToken, 'ownerToken')
      const patch = { sessionId, incarnationId, ownerToken, updatedAt, fields: JSON.stringify(fields) }
      return patchRecovery.run(patch).changes === 1
    },
    acquireOrbiterOwnerLease({ sessionId, incarnationId, owner, expectedOwner }) {
      requireOwner(owner, 'owner')
      if (expectedOwner) requireOwner(expectedOwner, 'expectedOwner')
      const { token, pid, startIdentity, acquiredAt } = owner
      const { changes } = takeLease.run({
        sessionId,
        incarnationId,
        token,
        pid,
        startIdentity,
        acquiredAt,
        expectedToken: expectedOwner?.token ?? null,
        expectedPid: expectedOwner?.pid ?? null,
        expectedStartIdentity: expectedOwner?.startIdentity ?? null,
      })
      return changes === 1
    },
    releaseOrbiterOwnerLease: ({ sessionId, incarnationId, owner }) =>
      releaseLease.run(sessionId, incarnationId, owner.token, owner.pid, owner.startIdentity).changes === 1,
  }
}

function requireOwner(owner: OrbiterOwnerClaim, name: string): void {
  requireIdentity(owner, name)
  requireText(owner.token, `${name}.token`)
}

function ownedBy(ownerKind: OrbiterOwnerKind, sessionId: string) {
  return {
    owner_kind: ownerKind,
    agent_session_id: ownerKind === 'agent' ? sessionId : null,
    terminal_id: ownerKind === 'terminal' ? sessionId : null,
  }
}

function toColumns(session: NewOrbiterSession, now: string): Columns {
  const { sessionId, incarnationId, endpoint, bearerToken, installId, logDirectory, orbiter, agent, recovery } = session
  requireTexts({ sessionId, incarnationId, endpoint, bearerToken, installId })
  if (logDirectory !== undefined) requireText(logDirectory, 'logDirectory')
  requireIdentity(orbiter, 'orbiter')
  if (agent) requireIdentity(agent, 'agent')
  if (!isPositiveInteger(recovery.version)) throw new TypeError('recovery.version must be a positive safe integer')
  const runtimeRefsJson = toJson(session.runtimeRefs)
  const recoveryStateJson = toJson(recovery.state)
  if (runtimeRefsJson === undefined || recoveryStateJson === undefined) {
    throw new TypeError('orbiter durable state must be JSON serializable')
  }
  return {
    session_id: sessionId,
    ...ownedBy(session.ownerKind ?? 'agent', sessionId),
    incarnation_id: incarnationId,
    endpoint,
    bearer_token: bearerToken,
    install_id: installId,
    log_directory: logDirectory ?? null,
    keeper_pid: orbiter.pid,
    keeper_start_identity: orbiter.startIdentity,
    agent_pid: agent?.pid ?? null,
    agent_start_identity: agent?.startIdentity ?? null,
    runtime_refs_json: runtimeRefsJson,
    recovery_version: recovery.version,
    recovery_state_json: recoveryStateJson,
    survival_policy: session.survivalPolicy ?? null,
    host_bridge: session.hostBridge ? JSON.stringify(session.hostBridge) : null,
    created_at: now,
    updated_at: now,
  }
}

function toRecord(row: Columns & OwnerColumns, warn: (message: string) => void): OrbiterSessionRecord {
  const runtimeRefs = parseJson(row.runtime_refs_json)
  if (!Array.isArray(runtimeRefs) || !runtimeRefs.every((ref) => typeof ref === 'string')) {
    throw new Error('invalid persisted runtime refs')
  }
  return {
    sessionId: row.session_id,
    ownerKind: row.owner_kind,
    incarnationId: row.incarnation_id,
    endpoint: row.endpoint,
    bearerToken: row.bearer_token,
    installId: row.install_id,
    ...(row.log_directory !== null && { logDirectory: row.log_directory }),
    orbiter: { pid: row.keeper_pid, startIdentity: row.keeper_start_identity },
    agent: identityOf(row.agent_pid, row.agent_start_identity),
    runtimeRefs,
    recovery: { version: row.recovery_version, state: parseJson(row.recovery_state_json) ?? null },
    ...(row.survival_policy !== null && { survivalPolicy: row.survival_policy }),
    ...(row.host_bridge !== null && { hostBridge: readHostBridge(row.host_bridge, warn) }),
    owner: ownerOf(row),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }
}

function identityOf(pid: number | null, startIdentity: string | null): ProcessIdentity | null {
  return pid === null || startIdentity === null ? null : { pid, startIdentity }
}

function ownerOf(row: OwnerColumns): OrbiterOwner | null {
  const identity = identityOf(row.owner_pid, row.owner_start_identity)
  if (!identity || row.owner_token === null || row.owner_acquired_at === null) return null
  return { token: row.owner_token, ...identity, acquiredAt: row.owner_acquired_at }
}

function readHostBridge(json: string, warn: (message: string) => void): OrbiterHostBridge {
  const stored = parseJson(json)
  if (isRecord(stored)) {
    const [base, dir] = [textOf(stored.base), textOf(stored.dir)]
    if (stored.kind === 'unscoped') return { kind: 'unscoped' }
    if (stored.kind === 'scope' && base && dir) return { kind: 'scope', base, dir }
    if (stored.kind === 'pid' && dir) return { kind: 'pid', dir }
  }
  // An agent that may run outside of every scope: callers then refuse to call it ended.
  warn('Reading an unreadable keeper_sessions.host_bridge value as unscoped')
  return { kind: 'unscoped' }
}
