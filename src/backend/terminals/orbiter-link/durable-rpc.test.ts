/*
 * Runs `DurableOrbiterRpc` over an `OrbiterConnection` against a scripted Orbiter and a ledger on
 * disk, and compares what the ledger, the agent and the session's hooks get. Frames go in through
 * `orbiter.say`; lines for the agent come out through `takeSent`, which also plays the Orbiter's
 * part by reporting each line as delivered. A restart is a second link on the same database, whose
 * welcome must state the numbers that the Orbiter has reached by then. `takeSent` and `heardAck`
 * read the same stream of commands and drop what they don't look for, so the order in which a test
 * awaits them matters.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { AcpMessage } from '#common/agents/rpc-envelope.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { OrbiterReport } from '#common/orbiter/frames.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { OrbiterConnection } from './connection.ts'
import { DurableOrbiterRpc, type DurableRpcHooks } from './durable-rpc.ts'
import { loseTestLease, openTestLedger, scope } from './testing/ledger-fixture.ts'
import { scriptedOrbiter, welcome } from './testing/scripted-orbiter.ts'
import type { StagedBatch } from './staged-batch.ts'

function openLedger() {
  const folder = temporaryFolder()
  const db = openTestLedger(join(folder.path, 'app.db'))
  // The database is closed first, because its files lie in the folder that is removed next.
  onTestFinished(() => {
    db.close()
    folder.remove()
  })
  return { db, folder: folder.path }
}

/** A link to an Orbiter that follows the test. Its session turns each streamed text into an update. */
async function openLink(db: AppDatabase, hooks: Partial<DurableRpcHooks> = {}, seen = { rx: 0, tx: 0 }) {
  // `seen` is how far the Orbiter has counted in each direction before this link. After a restart
  // it must fit the frames that the test said and took earlier.
  const orbiter = await scriptedOrbiter({ ...welcome, rx: { hwm: seen.rx }, tx: { hwm: seen.tx } })
  const connection = await OrbiterConnection.open({ endpoint: orbiter.endpoint, token: 'token' })
  const shown: SessionUpdate[] = []
  // By default `serve` never completes, so a question of the agent stays open until the test
  // decides it.
  const spies = {
    stage: vi.fn<DurableRpcHooks['stage']>((message) => batchOf(message, shown)),
    serve: vi.fn<DurableRpcHooks['serve']>(() => new Promise(() => {})),
    stderr: vi.fn<DurableRpcHooks['stderr']>(),
    exited: vi.fn<DurableRpcHooks['exited']>(),
    stagedStateInvalidated: vi.fn<DurableRpcHooks['stagedStateInvalidated']>(),
    discardedFrame: vi.fn<DurableRpcHooks['discardedFrame']>(),
    ledgerPruneFailed: vi.fn<DurableRpcHooks['ledgerPruneFailed']>(),
    disconnected: vi.fn<DurableRpcHooks['disconnected']>(),
  }
  // A hook that a test passes replaces the spy of that name, and the returned spy then records no
  // calls.
  const rpc = new DurableOrbiterRpc(connection, db, scope, { ...spies, ...hooks })
  // Vitest runs these callbacks in reverse order of registration, so the link ends before
  // `openLedger` closes the database. That matters because an ending link still stores the
  // notifications it holds.
  onTestFinished(async () => {
    connection.close()
    await rpc.closed
    await orbiter[Symbol.asyncDispose]()
  })

  // Goes on from what the Orbiter had taken before: with `seen.tx` at 2, the next line is reported
  // as number 3.
  let tx = seen.tx
  return {
    ...spies,
    orbiter,
    connection,
    rpc,
    shown,
    /** The next line for the agent, after the Orbiter has taken it. */
    async takeSent() {
      for (;;) {
        const command = await orbiter.heard()
        // Acknowledgements arrive on the same stream and are dropped here.
        if (command.t !== 'send') continue
        orbiter.say({ t: 'frame', dir: 'tx', seq: (tx += 1), line: command.line })
        return JSON.parse(command.line) as Record<string, unknown>
      }
    },
    // Waits for an acknowledgement of exactly this number; lower ones are passed over. The link
    // reads the numbers it acknowledges from the ledger, so afterwards a test may check what was
    // stored.
    async heardAck(rx: number) {
      for (;;) {
        const command = await orbiter.heard()
        if (command.t === 'ack' && command.rx === rx) return
      }
    },
  }
}

/**
 * `live` ends the replay and must be said first, since `attach` completes only after it.
 */
async function attachLive(db: AppDatabase, hooks?: Partial<DurableRpcHooks>) {
  const link = await openLink(db, hooks)
  link.orbiter.say({ t: 'live' })
  await link.rpc.attach()
  return link
}

/**
 * Stages an update for streamed text and nothing for other messages. `publish` fills `shown` only
 * when the link calls it, which happens after the write, so `shown` never runs ahead of the
 * ledger.
 */
function batchOf(message: AcpMessage, shown: SessionUpdate[]): StagedBatch | undefined {
  if (message.method !== 'session/update') return undefined
  const { update } = message.params as { update: Extract<SessionUpdate, { type: 'session_update' }>['update'] }
  return { updates: [{ type: 'session_update', update }], publish: (stored) => void shown.push(...stored) }
}

/**
 * A string goes out as it is, which lets a test send a line that isn't JSON.
 */
const rx = (seq: number, message: object | string): OrbiterReport => {
  const line = typeof message === 'string' ? message : JSON.stringify({ jsonrpc: '2.0', ...message })
  return { t: 'frame', dir: 'rx', seq, line }
}
const says = (text: string) => ({
  method: 'session/update',
  params: { update: { sessionUpdate: 'agent_message_chunk', content: { type: 'text', text } } },
})
const asks = (id: number | string) => ({ id, method: 'session/request_permission', params: { id } })
const live: OrbiterReport = { t: 'live' }
const textsOf = (updates: SessionUpdate[]) =>
  updates.map((entry) => (entry as { update: { content: { text: string } } }).update.content.text)

test('a request is answered once its answer is stored, and refusals keep their code', async () => {
  const { db } = openLedger()
  const link = await attachLive(db)
  const prompt = link.rpc.request('session/prompt', { text: 'Hello' })
  expect(await link.takeSent()).toEqual({
    jsonrpc: '2.0',
    id: 1,
    method: 'session/prompt',
    params: { text: 'Hello' },
  })
  link.orbiter.say(rx(1, { id: 1, result: { stopReason: 'end_turn' } }))
  expect(await prompt).toEqual({ stopReason: 'end_turn' })

  const refused = link.rpc.request('session/load', {})
  await link.takeSent()
  link.orbiter.say(rx(2, { id: 2, error: { code: -32000, message: 'Sign in', data: { by: 'hand' } } }))
  await expect(refused).rejects.toMatchObject({ code: -32000, message: 'Sign in', data: { by: 'hand' } })
  // Pruning comes at the end of `attach`, so both answered requests are still in the ledger here.
  const stored = db.listOrbiterLedgerEntries('session', 'incarnation')
  expect(stored).toMatchObject([{ requestDeliverySeq: 1 }, { rpcId: { value: '2' } }])
})

test('a burst of streamed text becomes one stored row, shown as it is stored, and then acknowledged', async () => {
  const { db } = openLedger()
  const link = await attachLive(db)
  const changesNothing = { method: '_agent/beat' }
  const lines = [changesNothing, ...['One', ' two', ' three'].map(says)]
  // All four lines go out in one call, so that more is waiting while the link handles the first
  // ones and the notifications can gather.
  link.orbiter.say(...lines.map((line, index) => rx(index + 1, line)))
  await link.heardAck(4)
  const stored = db.getSessionUpdates('session').map(({ update }) => update)
  expect(textsOf(stored).join('')).toBe('One two three')
  // How many rows there are depends on how the frames arrive, so the test asks only for fewer rows
  // than the three texts.
  expect(stored.length).toBeLessThan(3)
  expect(link.shown).toEqual(stored)
})

test('what a back end stored and did not send reaches the agent through the next one, in the order it was meant', async () => {
  const { db } = openLedger()
  const at = (second: number) => new Date(second * 1000).toISOString()
  const number = (value: string) => ({ type: 'number', value }) as const
  const request = (id: number) => JSON.stringify({ jsonrpc: '2.0', id, method: 'm', params: {} })
  // Both requests are stored before the notifications, but the times put the notifications between
  // them. The expected order, `cancel` before request 2, therefore follows `createdAt` and not the
  // order of the writes.
  db.persistOrbiterOutboundRequest({ ...scope, rpcId: number('1'), requestJson: request(1), createdAt: at(1) })
  db.persistOrbiterOutboundRequest({ ...scope, rpcId: number('2'), requestJson: request(2), createdAt: at(3) })
  const exactJson = JSON.stringify({ jsonrpc: '2.0', method: 'cancel' })
  for (const notificationId of ['a', 'b']) {
    db.persistOrbiterOutboundNotification({ ...scope, notificationId, exactJson, createdAt: at(2) })
  }

  // The Orbiter had taken the first request and one of the equal notifications when the back end died.
  const link = await openLink(db, {}, { rx: 0, tx: 2 })
  link.orbiter.say({ t: 'frame', dir: 'tx', seq: 1, line: request(1) })
  // The two notifications have the same line, so this report can account for only one of them. The
  // other must still be sent.
  link.orbiter.say({ t: 'frame', dir: 'tx', seq: 2, line: exactJson }, live)
  // The waiter is registered before `attach`, so it is in place whenever the answer comes.
  const answer = link.rpc.waitForRecoveredRequest(number('1'))
  // Awaited only after both lines are taken, because `attach` drains the outbox before it
  // completes.
  const attached = link.rpc.attach()
  expect([await link.takeSent(), await link.takeSent()]).toMatchObject([{ method: 'cancel' }, { id: 2 }])
  await attached
  link.orbiter.say(rx(1, { id: 1, result: 'late' }))
  expect(await answer).toBe('late')
})

test('no id is used twice, though answered requests leave the ledger', async () => {
  const { db } = openLedger()
  const used = new Set<unknown>([1])
  // A sign-in that an earlier back end stored and never sent. What was typed is gone, so nobody sends it any more.
  const requestJson = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'authenticate', params: { _meta: null } })
  const rpcId = { type: 'number', value: '1' } as const
  db.persistOrbiterOutboundRequest({ ...scope, rpcId, requestJson, createdAt: new Date().toISOString() })
  let seen = { rx: 0, tx: 0 }
  // A new link starts from the delivered lines plus the requests that still wait. The first has 0
  // delivered and the sign-in waiting, so its ids are 2, 3 and 4. The second has 3 delivered and
  // the same one waiting, and goes on with 5.
  for (const requests of [3, 1, 2]) {
    const link = await openLink(db, {}, seen)
    link.orbiter.say(live)
    await link.rpc.attach()
    for (let sent = 0; sent < requests; sent += 1) {
      const answer = link.rpc.request('m', {})
      const { id } = await link.takeSent()
      expect(used).not.toContain(id)
      used.add(id)
      seen = { rx: seen.rx + 1, tx: seen.tx + 1 }
      link.orbiter.say(rx(seen.rx, { id, result: {} }))
      await answer
    }
    await link.heardAck(seen.rx)
    link.connection.close()
  }
  // Seven ids are in `used` by now. Fewer entries show that pruning took place, so the ids stayed
  // unique without the ledger remembering each one.
  expect(db.listOrbiterLedgerEntries('session', 'incarnation').length).toBeLessThan(used.size)
})

test('an open question comes back after a restart, and a decision under way finds the agent through the next link', async () => {
  const { db } = openLedger()
  const decision = Promise.withResolvers<unknown>()
  const first = await attachLive(db, { serve: () => decision.promise })
  first.orbiter.say(rx(1, asks('q')))
  // The question must be stored before the connection breaks, since the next link looks for open
  // questions in the ledger.
  await first.heardAck(1)
  first.orbiter.hangUp()
  await first.rpc.closed
  expect(first.rpc.peerDropped).toBe(true)

  const second = await openLink(db, {}, { rx: 1, tx: 0 })
  // Must come before `attach`, which serves each open question that nobody is answering yet.
  // Without the adoption, `serve` would be called again for `q`.
  second.rpc.adoptOpenAnswers(first.rpc)
  second.orbiter.say(live)
  await second.rpc.attach()
  expect(second.serve).not.toHaveBeenCalled()
  // Both links wait for this promise. The first has ended and drops the result, so only the second
  // stores and sends it.
  decision.resolve({ outcome: 'allowed' })
  expect(await second.takeSent()).toEqual({ jsonrpc: '2.0', id: 'q', result: { outcome: 'allowed' } })

  second.orbiter.say(rx(2, asks(7)))
  await second.heardAck(2)
  second.connection.close()
  // Nothing is adopted this time, so `attach` finds question 7 open in the ledger and serves it
  // again. The rejection becomes an error answer.
  const third = await openLink(db, { serve: () => Promise.reject(new Error('No')) }, { rx: 2, tx: 1 })
  third.orbiter.say(live)
  await third.rpc.attach()
  expect(await third.takeSent()).toEqual({ jsonrpc: '2.0', id: 7, error: { code: -32603, message: 'No' } })
})

test('a decision is stored with what it changes, and the handler that learns of it adds nothing', async () => {
  const { db } = openLedger()
  const link = await openLink(db)
  const isAskedAgain = Promise.withResolvers<void>()
  link.serve.mockImplementation(async ({ id }) => {
    const batch = batchOf({ jsonrpc: '2.0', ...says('Decided') }, link.shown)
    // Storing the answer here also frees the id, so the repeated question gets a handler of its
    // own. What this handler returns later no longer belongs to the promise kept under the id, and
    // is ignored.
    link.rpc.persistAnswer(id, JSON.stringify({ jsonrpc: '2.0', id, result: 'stored' }), batch)
    await isAskedAgain.promise
    return 'too late'
  })
  link.orbiter.say(live, rx(1, asks(1)))
  await link.rpc.attach()
  expect(await link.takeSent()).toMatchObject({ result: 'stored' })
  expect(textsOf(link.shown)).toEqual(['Decided'])
  // The agent asks again under the same id before the first handler is done.
  link.orbiter.say(rx(2, { ...asks(1), params: 'anew' }))
  expect(await link.takeSent()).toMatchObject({ result: 'stored' })
  isAskedAgain.resolve()
  expect(link.serve).toHaveBeenCalledTimes(2)
})

// `discarded` lists the frame numbers that `discardedFrame` must report, by default the first. For
// the second answer it is 2, because frame 1 properly answers request 1.
test.each([
  { name: 'noise', lines: ['Loading…'] },
  { name: 'an answer to nothing', lines: [{ id: 99, result: {} }] },
  {
    name: 'a second answer',
    lines: [
      { id: 1, result: 'once' },
      { id: 1, result: 'twice' },
    ],
    discarded: [2],
  },
  { name: 'an error about nothing', lines: [{ id: null, error: { code: -32700, message: 'What?' } }] },
  { name: 'a question under the id of an open one', lines: [asks(3), { ...asks(3), params: {} }], discarded: [2] },
])('$name from an agent ends no conversation, now or in a replay', async ({ lines, discarded = [1] }) => {
  const { db } = openLedger()
  const link = await attachLive(db)
  const request = link.rpc.request('m', {})
  // In most cases nobody answers this request, and it is rejected when the link closes. Without a
  // handler that would be an unhandled rejection.
  request.catch(() => {})
  await link.takeSent()
  const last = lines.length + 1
  link.orbiter.say(...lines.map((each, index) => rx(index + 1, each)), rx(last, says('On we go')))
  // The acknowledgement covers the last frame, so the unusable lines before it are counted as done
  // and don't hold up the rest.
  await link.heardAck(last)
  expect(link.discardedFrame.mock.calls.map(([seq]) => seq)).toEqual(discarded)
  expect(textsOf(link.shown)).toEqual(['On we go'])
})

test('an agent may use an id again once it was answered', async () => {
  const { db } = openLedger()
  const link = await attachLive(db, { serve: ({ params }) => Promise.resolve(params) })
  // The id is 0 on purpose of being falsy as well as repeated: each round must get its own `seq`
  // back, not an earlier stored answer.
  for (const seq of [1, 2, 3]) {
    link.orbiter.say(rx(seq, { id: 0, method: 'fs/read_text_file', params: { seq } }))
    expect(await link.takeSent()).toMatchObject({ id: 0, result: { seq } })
    await link.heardAck(seq)
  }
})

test('what a person types to sign in reaches the agent and no disk', async () => {
  const { db, folder } = openLedger()
  const link = await attachLive(db)
  const params = { methodId: 'key', _meta: { key: 'sk-very-secret' } }
  const signIn = link.rpc.request('authenticate', params)
  expect(await link.takeSent()).toMatchObject({ params })
  link.orbiter.say(rx(1, { id: 1, result: {} }))
  await signIn
  // Reads every file in the folder while the database is still open, so whatever it keeps beside
  // its main file is searched too.
  const files = readdirSync(folder).map((name) => readFileSync(join(folder, name)))
  // Proves that the stored request can be found in these bytes at all. Otherwise the next check
  // would also pass if nothing had been written.
  expect(files.some((bytes) => bytes.includes('"methodId'))).toBe(true)
  expect(files.some((bytes) => bytes.includes('sk-very-secret'))).toBe(false)
})

test('a request that is too large is refused before it is stored, and a too large answer becomes an error', async () => {
  const { db } = openLedger()
  // JSON escapes each quote, so 3,000,000 characters take 6,000,000 in the line.
  const quotes = '"'.repeat(3_000_000)
  const link = await attachLive(db, { serve: () => Promise.resolve(quotes) })
  expect(link.rpc.oversizeRequest('session/prompt', { quotes })).toBe(true)
  await expect(link.rpc.request('session/prompt', { quotes })).rejects.toThrow('exceeds frame limit')
  // The size is checked before an id is taken and before anything is stored, so the refusal leaves
  // no trace.
  expect(db.listOrbiterLedgerEntries('session', 'incarnation')).toEqual([])
  link.orbiter.say(rx(1, asks(1)))
  expect(await link.takeSent()).toMatchObject({ id: 1, error: { code: -32000 } })
})

test('an agent that exits fails who waits, and its Orbiter stays', async () => {
  const { db } = openLedger()
  const link = await attachLive(db)
  const prompt = link.rpc.request('session/prompt', {})
  await link.takeSent()
  // The text and the exit arrive together. The exit first commits the notifications that are held,
  // which is why `Bye` is still shown.
  link.orbiter.say(rx(1, says('Bye')), { t: 'exit', code: 1, signal: null })
  await expect(prompt).rejects.toThrow('Orbiter agent exited')
  expect(link.exited).toHaveBeenCalledWith({ t: 'exit', code: 1, signal: null }, { replayed: false })
  expect(textsOf(link.shown)).toEqual(['Bye'])
  await expect(link.rpc.request('session/prompt', {})).rejects.toThrow('Orbiter agent is not available')
  // An exit aborts the signal but doesn't end the link, which can still take frames from the
  // Orbiter.
  expect([link.rpc.ended, link.rpc.signal.aborted]).toEqual([false, true])
})

test('a write that the ledger refuses ends the link and takes back what was staged for it', async () => {
  const { db } = openLedger()
  const link = await attachLive(db)
  // From here on the ledger refuses writes, so the update is staged and then can't be stored.
  loseTestLease(db)
  link.orbiter.say(rx(1, says('Lost')))
  expect((await link.rpc.closed).message).toContain('is not owned by this back end')
  expect(link.stagedStateInvalidated).toHaveBeenCalled()
  expect(link.shown).toEqual([])
  // Closing the connection reports its end to the link as well, but `end` returns early the second
  // time.
  expect(link.disconnected).toHaveBeenCalledTimes(1)
})

test('a start-up request is sent once, whatever happened to its connection', async () => {
  const { db } = openLedger()
  const first = await attachLive(db)
  const initialize = first.rpc.resumeStartupRequest('initialize', {})
  await first.takeSent()
  first.orbiter.hangUp()
  await expect(initialize).rejects.toThrow('Orbiter socket ended')

  // The Orbiter has counted an answer that the first link never received, so it is replayed ahead
  // of `live`.
  const second = await openLink(db, {}, { rx: 1, tx: 1 })
  second.orbiter.say(rx(1, { id: 1, result: 'ready' }), live)
  await second.rpc.attach()
  // The ledger now holds the request with its answer, so this resolves from there and sends
  // nothing.
  expect(await second.rpc.resumeStartupRequest('initialize', {})).toBe('ready')
})
