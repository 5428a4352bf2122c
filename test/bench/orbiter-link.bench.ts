/*
 * Measures how fast the messages of a spawned agent pass through an Orbiter into the ledger,
 * against writing equal updates straight into another ledger. The bare loop runs first. The linked
 * run then starts the Orbiter, connects, spawns the agent and attaches an RPC layer that stages
 * and publishes what arrives, until the published count reaches the number of frames. Both times
 * are turned into rates, so higher is better.
 */
import { join } from 'node:path'
import { entryFile } from '#backend/foundation/entries.ts'
import { OrbiterConnection } from '#backend/terminals/orbiter-link/connection.ts'
import { DurableOrbiterRpc } from '#backend/terminals/orbiter-link/durable-rpc.ts'
import { openTestLedger, scope } from '#backend/terminals/orbiter-link/ledger-fixture.ts'
import { orbiterReadyLine, type OrbiterSettings } from '#common/orbiter/settings.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { startProgram } from '#test/kit/processes.ts'
import type { Bench } from './bench.ts'

const frames = 40_000

type AgentUpdate = Extract<SessionUpdate, { type: 'session_update' }>['update']

/** Each stands for itself: streamed text would be joined, and the comparison would flatter us. */
const updateText = `{ sessionUpdate: 'tool_call_update', toolCallId: 'call', title: 'Frame ' + seq + ' of a tool' }`
/**
 * The frame count is filled in here, while `seq` is evaluated by the agent itself. The doubled
 * backslash leaves `\n` for the script's own string, which ends each message with a line break.
 * The interval keeps the agent alive after its last frame, since an exit before everything is
 * shown would fail the run.
 */
const agent = `
  for (let seq = 1; seq <= ${frames}; seq += 1) {
    const message = { jsonrpc: '2.0', method: 'session/update', params: { sessionId: 'a', update: ${updateText} } }
    process.stdout.write(JSON.stringify(message) + '\\n')
  }
  setInterval(() => {}, 1000)`
/**
 * Has to match what the agent's script builds, field for field, or the two ledgers would be given
 * different work.
 */
const updateOf = (seq: number): SessionUpdate => ({
  type: 'session_update',
  update: { sessionUpdate: 'tool_call_update', toolCallId: 'call', title: `Frame ${seq} of a tool` },
})

const bench: Bench = async () => {
  using folder = temporaryFolder()
  const bare = openTestLedger(join(folder.path, 'bare.db'))
  const started = performance.now()
  for (let seq = 1; seq <= frames; seq += 1) {
    bare.ingestOrbiterFrame({ ...scope, direction: 'rx', seq, semanticUpdates: [updateOf(seq)] })
  }
  const bareMs = performance.now() - started
  bare.close()

  const linkMs = await timeLink(folder.path)
  // 40,000 frames in 2,000 ms make 20,000 updates/s. The linked run may take up to twice as long
  // as the bare one.
  return [
    {
      what: 'updates of an agent through its Orbiter into the ledger, against bare ledger transactions',
      ours: (frames * 1000) / linkMs,
      yardstick: (frames * 1000) / bareMs,
      unit: 'updates/s',
      wanted: { atLeast: 0.5 },
    },
  ]
}

export default bench

/** From the moment in which the agent is started until its last update is stored and shown. */
async function timeLink(folder: string): Promise<number> {
  const settings: OrbiterSettings = { endpoint: join(folder, 's'), token: 'secret', folder }
  await using orbiter = await startProgram({ command: process.execPath, args: [entryFile('orbiter')] })
  orbiter.stdin.end(JSON.stringify(settings))
  await orbiter.waitForOutput(new RegExp(orbiterReadyLine))
  const db = openTestLedger(join(folder, 'ours.db'))
  const connection = await OrbiterConnection.open(settings)
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  let shown = 0

  const started = performance.now()
  await connection.spawn({ argv: [process.execPath, '-e', agent], cwd: folder, env: {} })
  const rpc = new DurableOrbiterRpc(connection, db, scope, {
    stage: (message) => ({
      updates: [{ type: 'session_update', update: (message as { params: { update: AgentUpdate } }).params.update }],
      publish(stored) {
        // Updates may come in batches, so the count grows by their length. It must hit the total
        // exactly, which relies on each frame yielding one stored update.
        shown += stored.length
        if (shown === frames) resolve()
      },
    }),
    serve: () => Promise.reject(new Error('The agent asks nothing')),
    stderr: (bytes) => void process.stderr.write(bytes),
    // This and the handlers below turn an early end into a failure instead of an endless wait.
    // Once the promise has resolved they change nothing, so stopping the agent afterwards does no
    // harm.
    exited: () => reject(new Error('The agent exited')),
    stagedStateInvalidated: reject,
    discardedFrame: (_seq, error) => reject(error),
    ledgerPruneFailed: reject,
    disconnected: reject,
  })
  await Promise.all([rpc.attach(), promise])
  const spent = performance.now() - started
  // The clock has stopped by now. The ledger is closed last, after the RPC layer has reported that
  // it is closed.
  await connection.stop()
  connection.close()
  await rpc.closed
  db.close()
  return spent
}
