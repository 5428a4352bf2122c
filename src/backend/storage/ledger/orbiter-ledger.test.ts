import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import type { SessionUpdate } from '#common/session/updates.ts'
import { openAppDatabase, type AppDatabase } from '../app-database.ts'
import { createLedgerTransaction } from './ledger-transaction.ts'
import { openSqliteConnection, openSqliteDatabase } from '../sqlite.ts'
import type { TableContext } from '../table-context.ts'
import type { RpcId } from './request-ledger.ts'
import type { NewOrbiterSession, OrbiterOwner } from './orbiter-sessions.ts'

const now = '2026-01-01T00:00:00.000Z'
const scope = { sessionId: 's', incarnationId: 'i1', ownerToken: 'mine' }
const owner: OrbiterOwner = { token: 'mine', pid: 10, startIdentity: 'a', acquiredAt: now }
const { sessionId, incarnationId } = scope

const orbiter: NewOrbiterSession = {
  sessionId,
  incarnationId,
  endpoint: '/run/orbiter.sock',
  bearerToken: 'secret',
  installId: 'install',
  orbiter: { pid: 20, startIdentity: 'b' },
  runtimeRefs: ['runtime'],
  recovery: { version: 1, state: { lifecycle: 'running' } },
}

let database: AppDatabase
let warnings: string[]
beforeEach(() => {
  warnings = []
  database = openAppDatabase(':memory:', { warn: (message) => warnings.push(message) })
  database.insertOrbiterSession({ ...orbiter, now })
  database.acquireOrbiterOwnerLease({ sessionId, incarnationId, owner })
})
afterEach(() => database.close())

const note = (message: string): SessionUpdate => ({ type: 'error', message })
const notes = () => database.getSessionUpdates(sessionId).map(({ update }) => (update as { message: string }).message)
const id = (value: number | string): RpcId => ({ type: typeof value as RpcId['type'], value: String(value) })
const watermarks = () => database.getOrbiterWatermarks(sessionId, incarnationId)
const frame = (seq: number, more: object = {}) =>
  database.ingestOrbiterFrame({ ...scope, direction: 'rx', seq, semanticUpdates: [note(`rx ${seq}`)], ...more })

describe('frames', () => {
  test('each is applied once, in order and without a hole', () => {
    expect([frame(1), frame(2), frame(1)]).toEqual(['applied', 'applied', 'duplicate'])
    expect(() => frame(4)).toThrow('non-contiguous orbiter rx frame: expected 3, got 4')
    expect(() => frame(0)).toThrow('seq must be a positive safe integer')
    expect([notes(), watermarks()]).toEqual([['rx 1', 'rx 2'], { rx: 2, tx: 0, stderr: 0 }])
  })

  test('one whose effects fail leaves nothing behind', () => {
    const answer = { kind: 'response', requestDirection: 'tx', rpcId: id(1), responseJson: '{}', settledAt: now }
    const recovery = { version: 2, state: {}, updatedAt: now }
    expect(() => frame(1, { recovery, ledgerChanges: [answer] })).toThrow('orbiter response has no matching request')
    expect([notes(), watermarks().rx, database.getOrbiterSession(sessionId)?.recovery.version]).toEqual([[], 0, 1])
  })

  test('standard error may tell of a loss, exactly as large as the hole, and has no effects', () => {
    const stderr = (seq: number, gap?: { from: number; to: number }, more: object = {}) =>
      database.ingestOrbiterFrame({ ...scope, direction: 'stderr', seq, gap, ...more })
    stderr(7, { from: 1, to: 6 })
    expect(() => stderr(10, { from: 8, to: 8 })).toThrow('non-contiguous orbiter stderr gap: expected 8..9, got 8..8')
    expect(() => stderr(8, undefined, { semanticUpdates: [note('x')] })).toThrow(
      'stderr frames cannot carry semantic or ledger effects',
    )
    expect(stderr(10, { from: 8, to: 9 })).toBe('applied')
    expect(watermarks().stderr).toBe(10)
    expect(() => frame(2, { gap: { from: 1, to: 1 } })).toThrow('orbiter rx frames cannot declare a gap')
  })

  test('a run is stored whole or not at all', () => {
    const run = (...seqs: number[]) =>
      database.ingestOrbiterNotificationFrames({
        ...scope,
        direction: 'rx',
        frames: seqs.map((seq) => ({ seq, semanticUpdates: [note(`rx ${seq}`)] })),
      })
    expect([run(1, 2, 3), run(2, 3)]).toEqual(['applied', 'duplicate'])
    expect(() => run(3, 4)).toThrow('expected 4, got 3')
    expect(() => run(4, 6)).toThrow('non-contiguous orbiter rx run: expected 5, got 6')
    expect(() => run()).toThrow('an orbiter frame run must not be empty')
    expect([notes(), watermarks().rx]).toEqual([['rx 1', 'rx 2', 'rx 3'], 3])
  })
})

describe('requests and answers', () => {
  const request = (value: number, more: object = {}) =>
    database.persistOrbiterOutboundRequest({
      ...scope,
      rpcId: id(value),
      requestJson: `{"id":${value},"method":"session/prompt"}`,
      createdAt: now,
      semanticUpdates: [note(`tx ${value}`)],
      ...more,
    })

  test('a repeated request applies its effects once; other bytes under its id are refused', () => {
    request(1)
    request(1)
    expect(() => request(1, { requestJson: '{}' })).toThrow('orbiter request id collision with different bytes')
    expect(() => request(2, { recovery: { version: 0, state: {}, updatedAt: now } })).toThrow(
      'Invalid recovery version',
    )
    expect(notes()).toEqual(['tx 1'])
    expect(database.listOrbiterLedgerEntries(sessionId, incarnationId)).toHaveLength(1)
    expect(database.getOrbiterLedgerEntry(sessionId, incarnationId, 'tx', id('1'))).toBeUndefined()
  })

  test('the agent gets one answer', () => {
    const answer = (responseJson: string) =>
      database.decideOrbiterInboundRequest({
        ...scope,
        rpcId: id('q'),
        responseJson,
        settledAt: now,
        semanticUpdates: [note('answered')],
        pendingPrompts: [{ promptId: 'p', position: 0, text: 'next' }],
      })
    expect(() => answer('{}')).toThrow('orbiter response has no matching request')
    frame(1, {
      ledgerChanges: [{ kind: 'request', requestDirection: 'rx', rpcId: id('q'), requestJson: '{}', createdAt: now }],
    })
    answer('{"a":1}')
    answer('{"a":1}')
    expect(() => answer('{"a":2}')).toThrow('orbiter request already settled with different bytes')
    expect(notes()).toEqual(['rx 1', 'answered'])
    expect(database.getSessionPendingPrompts(sessionId)).toHaveLength(1)
    expect(database.getOrbiterLedgerEntry(sessionId, incarnationId, 'rx', id('q'))).toMatchObject({
      responseJson: '{"a":1}',
      settledAt: now,
    })
  })

  test('a proven delivery is remembered, and pruning keeps what may still be needed', () => {
    const prove = (seq: number, value: number, line = `{"id":${value},"method":"session/prompt"}`) =>
      database.recordOrbiterTxDelivery({
        ...scope,
        seq,
        line,
        delivery: { frameKind: 'request', requestDirection: 'tx', rpcId: id(value) },
      })
    const answer = (value: number) => ({
      kind: 'response',
      requestDirection: 'tx',
      rpcId: id(value),
      responseJson: '{}',
      settledAt: now,
    })
    const startup = '{"id":4,"method":"session/new"}'
    for (const value of [1, 2, 3]) request(value)
    request(4, { requestJson: startup })
    expect(() => prove(1, 1, '{}')).toThrow('orbiter delivery does not match a ledgered line')
    expect(() => prove(2, 1)).toThrow('expected 1, got 2')
    prove(1, 1)
    prove(1, 1)
    prove(2, 2)
    prove(3, 4, startup)
    database.persistOrbiterOutboundNotification({ ...scope, notificationId: 'n', exactJson: '{}', createdAt: now })
    const delivery = { frameKind: 'notification', notificationId: 'n' } as const
    database.recordOrbiterTxDelivery({ ...scope, seq: 4, line: '{}', delivery })
    // Answered: the first, the third (never proven delivered) and the one that started the session.
    frame(1, { ledgerChanges: [answer(1), answer(3), answer(4)] })

    expect(watermarks().tx).toBe(4)
    expect(database.pruneOrbiterLedger(scope)).toEqual({ requests: 1, notifications: 1, deliveryProofs: 4 })
    const left = database.listOrbiterLedgerEntries(sessionId, incarnationId)
    expect(left.map((entry) => [entry.rpcId.value, entry.requestDeliverySeq])).toEqual([
      ['2', 2],
      ['3', null],
      ['4', 3],
    ])
  })

  test('a notification keeps its bytes', () => {
    const persist = (exactJson: string) =>
      database.persistOrbiterOutboundNotification({ ...scope, notificationId: 'n', exactJson, createdAt: now })
    persist('{}')
    persist('{}')
    expect(() => persist('[]')).toThrow('orbiter notification id collision with different bytes')
    expect(database.getOrbiterOutboundNotifications(sessionId, incarnationId)).toHaveLength(1)
  })
})

describe('ownership', () => {
  const next: OrbiterOwner = { ...owner, token: 'next', pid: 11 }

  test('one back end holds the lease; the next takes it only from whom it expects', () => {
    const acquire = (expectedOwner?: OrbiterOwner) =>
      database.acquireOrbiterOwnerLease({ sessionId, incarnationId, owner: next, expectedOwner })
    expect([acquire(), acquire({ ...owner, pid: 99 }), acquire(owner), acquire(owner)]).toEqual([
      false,
      false,
      true,
      false,
    ])
    expect(database.getOrbiterSession(sessionId)?.owner).toEqual(next)
    expect(database.releaseOrbiterOwnerLease({ sessionId, incarnationId, owner })).toBe(false)
    expect(database.releaseOrbiterOwnerLease({ sessionId, incarnationId, owner: next })).toBe(true)
    expect(acquire()).toBe(true)
  })

  test('whoever lost the lease changes nothing', () => {
    database.acquireOrbiterOwnerLease({ sessionId, incarnationId, owner: next, expectedOwner: owner })
    const recovery = { version: 2, state: {}, updatedAt: now }
    const attempts = [
      () => frame(1),
      () => database.setOrbiterRecoveryState({ ...scope, ...recovery }),
      () => database.persistOrbiterSemanticState({ ...scope, updates: [note('x')], recovery }),
      () => database.pruneOrbiterLedger(scope),
    ]
    for (const attempt of attempts) expect(attempt).toThrow('is not owned by this back end')
    expect(database.setOrbiterRecoveryFields({ ...scope, fields: { a: 1 }, updatedAt: now })).toBe(false)
    expect([notes(), database.getOrbiterSession(sessionId)?.recovery.version]).toEqual([[], 1])
  })

  test('a new incarnation replaces only an unowned one that was expected, and starts over', () => {
    const replace = (expectedIncarnationId: string) =>
      database.replaceOrbiterSession({ ...orbiter, incarnationId: 'i2', expectedIncarnationId, now })
    frame(1)
    expect(replace('i1')).toBe(false)
    database.releaseOrbiterOwnerLease({ sessionId, incarnationId, owner })
    expect([replace('old'), replace('i1')]).toEqual([false, true])
    expect(database.getOrbiterSession(sessionId)).toMatchObject({ incarnationId: 'i2', owner: null, agent: null })
    expect(database.getOrbiterWatermarks(sessionId, 'i2')).toEqual({ rx: 0, tx: 0, stderr: 0 })
  })

  test("an incarnation's agent is recorded once", () => {
    const setAgent = (pid: number) =>
      database.setOrbiterAgentIdentity({ ...scope, agent: { pid, startIdentity: 'c' }, updatedAt: now })
    expect([setAgent(30), setAgent(30), setAgent(31)]).toEqual([true, true, false])
    expect(database.listOrbiterSessionOwnerPids()).toEqual([
      { sessionId, orbiterPid: 20, agentPid: 30, stopped: false },
    ])
  })
})

describe('recovery state', () => {
  test('members are merged into an object and nothing else', () => {
    const merge = () =>
      database.setOrbiterRecoveryFields({ ...scope, fields: { lifecycle: null, pane: { a: 1 } }, updatedAt: now })
    expect(merge()).toBe(true)
    expect(database.getOrbiterSession(sessionId)?.recovery.state).toEqual({ pane: { a: 1 } })
    database.setOrbiterRecoveryState({ ...scope, version: 2, state: [1], updatedAt: now })
    expect(merge()).toBe(false)
    expect(() => database.setOrbiterRecoveryState({ ...scope, version: 2, state: 1n, updatedAt: now })).toThrow(
      'recovery state must be JSON serializable',
    )
  })

  test('an unreadable host bridge counts as unscoped and is reported', () => {
    const hostBridge = { kind: 'scope', base: '', dir: '/d' } as const
    database.insertOrbiterSession({ ...orbiter, sessionId: 't', ownerKind: 'terminal', hostBridge, now })
    expect(database.getOrbiterSession('t')).toMatchObject({ ownerKind: 'terminal', hostBridge: { kind: 'unscoped' } })
    expect(warnings).toEqual(['Reading an unreadable keeper_sessions.host_bridge value as unscoped'])
    const state = { lifecycle: 'stopped' }
    const replaced = { ...orbiter, sessionId: 't', incarnationId: 'i2', recovery: { version: 1, state } }
    database.replaceOrbiterSession({ ...replaced, expectedIncarnationId: 'i1', now })
    expect(database.listTerminalOwnedOrbiterSessions()).toEqual([
      { terminalId: 't', installId: 'install', stopped: true },
    ])
  })
})

test('a session can be recovered unless it is archived or stopped for good, whatever else is damaged', () => {
  const folder = mkdtempSync(join(tmpdir(), 'orvane-ledger-'))
  const onDisk = openAppDatabase(join(folder, 'app.db'))
  const db = openSqliteConnection(join(folder, 'app.db'))
  for (const name of ['plain', 'damaged', 'archived', 'stopped', 'elsewhere']) {
    const recovery = { version: 1, state: name === 'stopped' ? { lifecycle: 'stopped' } : {} }
    const installId = name === 'elsewhere' ? name : 'install'
    onDisk.insertOrbiterSession({ ...orbiter, sessionId: name, installId, recovery, now })
    db.prepare(
      `INSERT INTO session_metadata (id, adapter_id, created_at, last_active_at, archived) VALUES (?, 'a', '', '', ?)`,
    ).run(name, name === 'archived' ? 1 : 0)
  }
  db.exec(`UPDATE keeper_sessions SET recovery_state_json = '{"lifecycle":' WHERE session_id = 'damaged'`)
  db.close()
  expect(onDisk.listRecoverableOrbiterSessionIds('install').sort()).toEqual(['damaged', 'plain'])
  expect(onDisk.listRecoverableOrbiterSessionIds()).toHaveLength(3)
  onDisk.close()
  rmSync(folder, { recursive: true })
})

test('a ledger transaction stands alone and is synchronous', () => {
  expect(() => database.transaction(() => frame(1))).toThrow('orbiter transactions must not nest')
  const { db, transaction } = openSqliteDatabase({
    path: ':memory:',
    migrations: [],
    enableForeignKeyConstraints: true,
  })
  db.exec('CREATE TABLE keeper_sessions (session_id, incarnation_id, owner_token)')
  const ledger = createLedgerTransaction({ db, transaction } as TableContext)
  expect(() => ledger.run(() => Promise.resolve())).toThrow('orbiter transactions must be synchronous')
  expect(db.isTransaction).toBe(false)
})

test('what was said to an agent goes once that has ended, unless somebody may still look into it', () => {
  const later = '2026-01-02T00:00:00.000Z'
  const chat = { kind: 'chat', lifecycle: 'stopped' }
  const states: Record<string, unknown> = {
    ended: chat,
    'at-work': { kind: 'chat' },
    'in-terminal': { ...chat, kind: 'pty', terminalId: 't' },
    'archived-in-terminal': { ...chat, kind: 'pty' },
    'cut-off': { ...chat, turn: { steered: [{}] } },
  }
  for (const [name, state] of Object.entries(states)) {
    const session = { ...orbiter, sessionId: name, recovery: { version: 1, state } }
    database.insertOrbiterSession({ ...session, now })
  }
  for (const id of ['in-terminal', 'archived-in-terminal'])
    database.saveSessionMetadata({ id, adapterId: 'a', createdAt: now, lastActiveAt: now, terminalId: `of ${id}` })
  database.setSessionArchived('archived-in-terminal', true)
  expect([database.forgetEndedOrbiterSessions(now), database.forgetEndedOrbiterSessions(later)]).toEqual([0, 2])
  expect(Object.keys(states).filter((name) => database.getOrbiterSession(name))).toEqual([
    'at-work',
    'in-terminal',
    'cut-off',
  ])
  // Nobody takes them for shells of the person.
  expect(database.listTerminalsOfAgents().toSorted()).toEqual(['of archived-in-terminal', 'of in-terminal', 't'])
})

test('an answered prompt leaves the ledger also while its agent stays', () => {
  const requestJson = '{"id":1,"method":"session/prompt"}'
  const settledAt = '2026-01-01T00:00:01.000Z'
  database.persistOrbiterOutboundRequest({ ...scope, rpcId: id(1), requestJson, createdAt: now })
  const delivery = { frameKind: 'request', requestDirection: 'tx', rpcId: id(1) } as const
  database.recordOrbiterTxDelivery({ ...scope, seq: 1, line: requestJson, delivery })
  const answer = {
    kind: 'response',
    requestDirection: 'tx',
    rpcId: id(1),
    responseJson: '{"id":1}',
    settledAt,
  } as const
  frame(1, { ledgerChanges: [answer] })
  expect(database.pruneSettledOrbiterRequests(now)).toBe(0)
  expect(database.pruneSettledOrbiterRequests('2026-01-02T00:00:00.000Z')).toBe(1)
})
