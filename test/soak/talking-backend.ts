/*
 * Runs as a process of its own that gets its options as JSON in the first argument, and holds a
 * talk of three prompts that can span several runs. The database carries the state between them: a
 * run takes the database lock and the owner lease, opens the connection, and passes the state of
 * the talk along with each staged batch. Requests that an earlier run left open are waited for
 * before new prompts go out. Exit code 0 means that the talk is finished.
 */
import { randomUUID } from 'node:crypto'
import { durableAcpClient } from '#backend/agents/sessions/acp/acp-client.ts'
import type { AcpMessage } from '#common/agents/rpc-envelope.ts'
import { acquireBackendDatabaseLock, openAppDatabase, type AppDatabase } from '#backend/storage/app-database.ts'
import { OrbiterConnection } from '#backend/terminals/orbiter-link/connection.ts'
import { DurableOrbiterRpc } from '#backend/terminals/orbiter-link/durable-rpc.ts'
import type { StagedBatch } from '#backend/terminals/orbiter-link/staged-batch.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { promptOf } from '#test/kit/agent/script.ts'

/**
 * A back end that has a short conversation with an agent in an Orbiter, and takes it up wherever the last back end was
 * killed. It kills itself at the step that it is told.
 */

export const sessionId = 'session'
export const incarnationId = 'incarnation'
export const prompts = 3

export interface TalkOptions {
  databasePath: string
  agent: string[]
  cwd: string
  /** Counts what is written to the ledger and to the Orbiter, before and after each write. 0: never. */
  killAtStep: number
}

export const answerTo = (prompt: number) => `Here is the answer to question ${prompt}, in a few words. `

/** What the session needs to know after a restart. */
interface Talk {
  /** The ids of the prompts that were sent, in order. */
  sent: number[]
  answered: number[]
}

async function run({ databasePath, agent, cwd, killAtStep }: TalkOptions) {
  let steps = 0
  const step = () => {
    // A write takes one step before and one after. If writes don't overlap, 3 kills just before
    // the second write and 4 just after it; counting starts at 1, so 0 never matches.
    if (++steps === killAtStep) process.kill(process.pid, 'SIGKILL')
  }
  const counted =
    <Args extends never[], Result>(operation: (...args: Args) => Result) =>
    (...args: Args) => {
      step()
      const result = operation(...args)
      // A promise takes its second step only once it has resolved, and none if it rejects. The
      // caller gets the promise itself and sees the failure there.
      if (result instanceof Promise) void result.then(step, () => {})
      else step()
      return result
    }

  acquireBackendDatabaseLock(databasePath, { waitMs: 5000 })
  const database = openAppDatabase(databasePath)
  // The session must be in the database already, as nothing here creates it.
  const record = database.getOrbiterSession(sessionId)!
  const now = new Date().toISOString()
  const owner = {
    token: randomUUID(),
    pid: process.pid,
    startIdentity: String(process.hrtime.bigint()),
    acquiredAt: now,
  }
  // A killed run is still on record as the owner, so it is named as the one expected there.
  const expectedOwner = record.owner ?? undefined
  if (!database.acquireOrbiterOwnerLease({ sessionId, incarnationId, owner, expectedOwner })) {
    throw new Error('The lease of the killed back end could not be taken over')
  }
  const isWrite = (name: string) => /^(persist|decide|record|ingest|prune)Orbiter/.test(name)
  // Reads stay as they are and take no step. Only own properties are copied, so the operations
  // must not rely on a prototype.
  const db = Object.fromEntries(
    Object.entries(database).map(([name, operation]) => [name, isWrite(name) ? counted(operation) : operation]),
  ) as AppDatabase

  const connection = await OrbiterConnection.open({ endpoint: record.endpoint, token: record.bearerToken })
  connection.send = counted(connection.send.bind(connection))
  connection.ack = counted(connection.ack.bind(connection))
  if (connection.welcome.agentPid === null) {
    await connection.spawn({ argv: agent, cwd, env: process.env as Record<string, string> })
  }

  // The callbacks below change this very object before they build a batch with it, so a batch
  // already carries the prompt or answer that it is about.
  const talk = record.recovery.state as Talk
  const batchOf = (updates: SessionUpdate[] = []): StagedBatch => ({
    updates,
    recovery: { version: 1, state: talk },
    publish() {},
  })
  const rpc = new DurableOrbiterRpc(
    connection,
    db,
    { sessionId, incarnationId, ownerToken: owner.token },
    {
      stageOutgoing({ id, method }) {
        if (method === 'session/prompt') talk.sent.push(id as number)
        return batchOf()
      },
      stage(message: AcpMessage) {
        // A message without a method is an answer. Those to initialize and session/new aren't in
        // talk.sent and are passed over.
        if (message.method === undefined && talk.sent.includes(message.id as number)) {
          talk.answered.push(message.id as number)
        }
        if (message.method !== 'session/update') return batchOf()
        const { update } = message.params as Pick<Extract<SessionUpdate, { type: 'session_update' }>, 'update'>
        return batchOf([{ type: 'session_update', update }])
      },
      serve: () => Promise.resolve({ outcome: { outcome: 'selected', optionId: 'allow' } }),
      stderr: (bytes) => void process.stderr.write(bytes),
      exited: () => fail(new Error('The agent exited')),
      stagedStateInvalidated: fail,
      discardedFrame: (_seq, error) => fail(error),
      ledgerPruneFailed: fail,
      disconnected: fail,
    },
  )

  const open = talk.sent.filter((id) => !talk.answered.includes(id))
  // With 3 and 4 sent and 3 answered, only 4 is waited for. The waits are set up before attach(),
  // so that an answer arriving with it finds them.
  const recovered = open.map((id) => rpc.waitForRecoveredRequest({ type: 'number', value: String(id) }))
  await rpc.attach()
  const agentClient = durableAcpClient(rpc)
  await rpc.resumeStartupRequest('initialize', { protocolVersion: 1, clientCapabilities: {} })
  const session = (await rpc.resumeStartupRequest('session/new', { cwd, mcpServers: [] })) as { sessionId: string }
  await Promise.all(recovered)
  // The count grows in stageOutgoing() while a prompt is sent, which ends the loop. A run that
  // takes over with two sent has one left to send.
  while (talk.sent.length < prompts) {
    const text = promptOf(
      { do: 'tool', call: { title: 'Look' }, permission: {} },
      { do: 'say', text: answerTo(talk.sent.length) },
    )
    await agentClient.prompt({ sessionId: session.sessionId, prompt: [{ type: 'text', text }] })
  }
  console.log(`done after ${steps} steps`)
  process.exit()
}

function fail(error: Error): never {
  console.error(error)
  process.exit(1)
}

// Starts only as the main program, so that the constants and answerTo() can be imported without
// running a back end.
if (process.argv[1] === import.meta.filename) await run(JSON.parse(process.argv[2] ?? '') as TalkOptions)
