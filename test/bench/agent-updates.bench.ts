/*
 * Measures how fast the updates of an agent reach a page, against writing equally many to a ledger
 * and nothing else. The yardstick runs first, in this process. Then a real backend starts the
 * agent as a program, and a second program plays the page and counts what arrives. Both programs
 * are kept as source text and run by Node with `-e`. Their start is left out of the time, which
 * runs from the prompt to the count that the page prints.
 */
import { join } from 'node:path'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { confirmAfter, writeSocketQuery } from '#common/server/socket.ts'
import type { SessionUpdate } from '#common/session/updates.ts'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { startBackendServer } from '#backend/server/http/http-server.ts'
import { issueRemoteSessionToken } from '#backend/server/http/remote-session-token.ts'
import { openTestLedger, scope } from '#backend/terminals/orbiter-link/testing/ledger-fixture.ts'
import { openScratchBackend } from '#test/kit/backend.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { startProgram, waitUntil } from '#test/kit/processes.ts'
import type { Bench } from './bench.ts'

/**
 * Used by the bare loop, by the source of the agent and by the check at the end, so all three
 * agree on the number.
 */
const frames = 40_000

/**
 * Has the same content as the updates that the agent writes, so both sides store the same thing.
 */
const updateOf = (seq: number): SessionUpdate => ({
  type: 'session_update',
  update: { sessionUpdate: 'tool_call_update', toolCallId: 'call', title: `Frame ${seq} of a tool` },
})

/**
 * An agent that sends many updates. Each stands for itself: streamed text would be joined, and the comparison would
 * flatter us.
 */
const agent = `
  const send = (message) => process.stdout.write(JSON.stringify({ jsonrpc: '2.0', ...message }) + '\\n')
  const answers = { initialize: { protocolVersion: 1 }, 'session/new': { sessionId: 'a' } }
  require('node:readline').createInterface(process.stdin).on('line', (line) => {
    const { id, method } = JSON.parse(line)
    if (method === 'session/prompt') {
      for (let seq = 1; seq <= ${frames}; seq++) {
        const update = { sessionUpdate: 'tool_call_update', toolCallId: 'call', title: 'Frame ' + seq + ' of a tool' }
        send({ method: 'session/update', params: { sessionId: 'a', update } })
      }
    }
    if (id !== undefined) send({ id, result: answers[method] ?? { stopReason: 'end_turn' } })
  })`

/** A page of a process of its own. It must not miss any: a page that falls behind is sent no more. */
const client = `
  const { WebSocket } = await import('ws')
  const socket = new WebSocket(process.argv[1])
  let handled = 0
  let confirmed = 0
  let updates = 0
  socket.on('message', (content) => {
    const text = content.toString()
    handled += text.length
    const { type, data } = JSON.parse(text)
    if (type === 'server.hello') console.log('connected')
    if (handled - confirmed >= ${confirmAfter}) {
      confirmed = handled
      socket.send(JSON.stringify({ type: 'delivery.confirm', data: { handled } }))
    }
    if (data?.update?.update?.toolCallId === 'call') updates++
    if (data?.update?.type === 'turn_complete' || type === 'delivery.gap') console.log('updates', updates)
  })`

const bench: Bench = async () => {
  using folder = temporaryFolder()
  const bare = openTestLedger(join(folder.path, 'bare.db'))
  const started = performance.now()
  // One update per call, never a batch, counted from 1 like the frames of the agent.
  for (let seq = 1; seq <= frames; seq += 1) {
    bare.ingestOrbiterFrame({ ...scope, direction: 'rx', seq, semanticUpdates: [updateOf(seq)] })
  }
  const bareMs = performance.now() - started
  bare.close()
  const oursMs = await timeRoad(folder.path)
  // Milliseconds become a rate: 40,000 frames in 8,000 ms are 40,000 × 1000 / 8,000 = 5,000
  // updates/s. More is better here, so `atLeast: 0.5` lets the whole road take up to twice the
  // time of the bare ledger.
  return [
    {
      what: 'updates of an agent through its Orbiter, the ledger and the log to a page, against bare ledger transactions',
      ours: (frames * 1000) / oursMs,
      yardstick: (frames * 1000) / bareMs,
      unit: 'updates/s',
      wanted: { atLeast: 0.5 },
    },
  ]
}

export default bench

/** The time from the prompt until a page has the last update. */
async function timeRoad(folder: string): Promise<number> {
  const root = openScratchBackend(folder, createRecordingLogger().logger)
  const server = await startBackendServer({ root, pagesFolder: folder, port: 0, version: {} })
  try {
    // The agent is Node itself with the script as its argument, so nothing has to be installed.
    const agents = [{ id: 'a', name: 'A', command: process.execPath, args: ['-e', agent], env: {}, kind: 'acp' }]
    root.settingsWriter.set(customAgentsKey, JSON.stringify(agents))
    const { token } = issueRemoteSessionToken(root.db, { role: 'owner' })
    const wishes = { scopesSessionStreams: false, offersViewRequests: false, legacyOutputScoped: false }
    const query = writeSocketQuery({ token, clientId: 'page', deliveryGeneration: 1, countsEvents: true, ...wishes })
    const address = `ws://127.0.0.1:${server.port}/ws?${query}`
    // In a process of its own, the page parses its messages without taking time from the event
    // loop of the server. The script awaits an import at its top level, hence the module type.
    // Node puts the address right after its own path, so the script finds it in `process.argv[1]`.
    await using page = await startProgram({
      command: process.execPath,
      args: ['--input-type=module', '-e', client, address],
    })
    // The page has to be connected before the session starts, or it could miss updates and the
    // count would fall short.
    await page.waitForOutput(/connected/)
    root.db.addTrustedFolder(folder, null)
    const { sessionId } = await root.agent.startSession({ adapterId: 'custom:a', worktreePath: folder })
    const state = () => root.agent.findSessionRecord(sessionId)?.state
    // The agent's start would otherwise count as part of the road.
    await waitUntil(() => state() === 'initialized', { what: 'the agent' })

    const started = performance.now()
    await root.agent.sendPrompt(sessionId, { text: 'Go' })
    const [, updates] = await page.waitForOutput(/updates (\d+)/, 120_000)
    const spent = performance.now() - started
    // The page prints its count after a gap in the delivery too, not just at the end of the turn.
    // Without this check, a run that lost updates would pass for a fast one.
    if (Number(updates) !== frames) throw new Error(`The page got ${updates} of ${frames} updates.`)
    return spent
  } finally {
    // The server goes first, as it was started on this backend and would otherwise go on taking
    // requests for one that is shut down.
    await server.close()
    await root.shutdown({ endSessions: true })
  }
}
