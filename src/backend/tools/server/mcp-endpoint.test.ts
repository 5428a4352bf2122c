/*
 * Runs the endpoint behind a real HTTP server and calls it with a real MCP client, so that
 * sessions, streams and restarts are tested over the wire. `serve` builds the set-up for one test,
 * and its `restart` swaps the endpoint while the address, the client and the drain stay. The
 * sample tools each stand for one behaviour: answering at once, waiting for the abort signal,
 * seeming to take long, or depending on a setting.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { z } from 'zod'
import { createRecordingLogger } from '#backend/foundation/logging/testing/recording-logger.ts'
import { connectMcpClient } from '#test/kit/mcp-client.ts'
import { recordAnswer } from './answers.ts'
import { createMcpEndpoint } from './mcp-endpoint.ts'
import { probeMcpServer } from './probe.ts'
import { createRestartDrain } from './restart-drain.ts'
import { defineTool, type ToolCaller } from './tool.ts'
import { createWorkspaceMcpServer } from './workspace-server.ts'

/**
 * Counts over the whole file and is not set back, so the ids that a test expects hold only while
 * no earlier test calls task_create.
 */
let createdTasks = 0

const tools = [
  defineTool({
    name: 'task_get',
    description: 'Tells who called.',
    inputSchema: { places: z.array(z.object({ repo: z.string() })).optional() },
    // The null field is there to be dropped by `recordAnswer`, so the expected answer holds
    // callerSessionId alone.
    handler: (_args, { callerSessionId }) => recordAnswer({ callerSessionId, nothing: null }),
  }),
  defineTool({
    name: 'inbox_read',
    description: 'Waits until it is told to stop.',
    inputSchema: {},
    // Resolves only on abort, so an answer with `gaveUp` proves that the signal reached the call.
    handler: (_args, { signal }) =>
      new Promise((resolve) => signal.addEventListener('abort', () => resolve(recordAnswer({ gaveUp: true })))),
  }),
  defineTool({
    name: 'task_create',
    description: 'Takes so long.',
    inputSchema: { seconds: z.number() },
    handler({ seconds }) {
      // Moves the faked clock on instead of waiting, so the call seems to have lasted that many
      // seconds.
      vi.setSystemTime(Date.now() + seconds * 1000)
      return recordAnswer({ id: ++createdTasks })
    },
  }),
  defineTool({ name: 'repo_get', feature: 'sync', description: '', inputSchema: {}, handler: () => recordAnswer({}) }),
]

const connectTo = (url: string) => connectMcpClient({ type: 'http', name: 'orvane', url, headers: [] })

async function serve(caller: Partial<ToolCaller> = {}) {
  const { drain, coordinator } = createRestartDrain({ forwarders: { park: async () => [], resume: async () => {} } })
  const track = vi.fn<(event: string, data: object) => void>()
  const serverFor = createWorkspaceMcpServer({
    db: { getSettingParsed: () => true, getSessionMetadata: () => undefined },
    logger: createRecordingLogger().logger,
    version: '1',
    tools,
    restartDrainCoordinator: coordinator,
    telemetry: { track },
    sessionModelId: () => 'quick',
  })
  const open = () =>
    createMcpEndpoint(() => serverFor({ callerSessionId: 's', worktreePath: '', callerScope: undefined, ...caller }))
  let endpoint = open()
  // Reads `endpoint` anew for each request, so after a restart the same address leads to the new
  // one.
  const http = createServer((request, response) => void endpoint.handle(request, response))
  await new Promise<void>((resolve) => http.listen(0, '127.0.0.1', resolve))
  const url = `http://127.0.0.1:${(http.address() as AddressInfo).port}/mcp`
  const client = await connectTo(url)
  onTestFinished(async () => {
    await client.close()
    // Standing streams would keep the server open, so their connections are closed by force.
    http.close().closeAllConnections()
  })
  // A refused call comes back as text too, so tests compare errors and answers in the same way.
  const call = async (name: string, args = {}) =>
    ((await client.callTool({ name, arguments: args })).content as { text: string }[])[0]!.text
  const restart = () => {
    endpoint.close()
    endpoint = open()
  }
  return { client, call, restart, drain, coordinator, track, url }
}

test('a session of the protocol that an earlier back end began goes on', async () => {
  const { call, restart } = await serve()
  restart()
  // The new endpoint knows no sessions, so the id that the client still sends has to be taken up
  // again. Two calls at once check that they can share one take-up.
  expect(await Promise.all([call('task_get'), call('task_get')])).toEqual(Array(2).fill('{"callerSessionId":"s"}'))
})

test('a call that its back end leaves behind breaks off, and does not end like one that was answered', async () => {
  const { client, restart, coordinator, url } = await serve()
  // A plain fetch shows how the stream itself ends. It resolves while the tool still waits,
  // because the endpoint flushes the head before there is an answer.
  const answer = await fetch(url, {
    method: 'POST',
    headers: {
      'content-type': 'application/json',
      accept: 'application/json, text/event-stream',
      'mcp-session-id': (client.transport as { sessionId?: string }).sessionId!,
    },
    body: JSON.stringify({ jsonrpc: '2.0', id: 'left', method: 'tools/call', params: { name: 'inbox_read' } }),
  })
  await vi.waitFor(() => expect(coordinator.activeCount).toBe(1))
  restart()
  await expect(answer.text()).rejects.toThrow('terminated')
})

test('a call goes on, however many sessions sub-agents begin meanwhile', async () => {
  const { call, drain, coordinator, url } = await serve()
  const waiting = call('inbox_read')
  await vi.waitFor(() => expect(coordinator.activeCount).toBe(1))
  // Forty sessions are more than the 32 that are kept. The waiting call's session is the one
  // unused for longest, and is spared because its answer is still open.
  for (let count = 0; count < 40; count++) await (await connectTo(url)).close()
  await drain.begin()
  expect(await waiting).toBe('{"gaveUp":true}')
})

test('a change that took so long that its agent gave it up is not made again when the agent repeats it', async () => {
  // Only Date is faked; with faked timers as well, waits on the network could hang.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const { call } = await serve()
  const create = (seconds: number) => call('task_create', { seconds })
  expect([await create(1), await create(1)]).toEqual(['{"id":1}', '{"id":2}'])
  // The repeat of a 55 second call gets the first answer again. Had the handler run twice, the
  // second id would be 4.
  expect([await create(55), await create(55)]).toEqual(['{"id":3}', '{"id":3}'])
})

// The issue's path is places, 0, repo. The agent reads all of it, while the report names only the
// argument it starts from.
test('a wrong argument is named by its whole path, and reported without its value', async () => {
  const { call, track } = await serve()
  expect(await call('task_get', { places: [{ repo: 7 }] })).toBe(
    'Invalid arguments for tool task_get: places[0].repo must be of type string, but got type number. Pass places[0].repo as type string.',
  )
  expect(track.mock.lastCall).toMatchObject([
    'workspaceToolCalled',
    {
      ok: false,
      errorCode: 'badType',
      argNames: ['places'],
      expectedType: 'string',
      receivedType: 'number',
      modelId: 'quick',
    },
  ])
})

test('the docked assistant gets no tool that a setting switches on', async () => {
  const names = async (caller: Partial<ToolCaller>) =>
    (await (await serve(caller)).client.listTools()).tools.map(({ name }) => name)
  // The stubbed settings answer true to everything, so repo_get can be missing only because of the
  // scope.
  expect(await names({})).toContain('repo_get')
  expect(await names({ callerScope: 'panel' })).not.toContain('repo_get')
})

test('a restart ends the calls that only wait, and they still answer', async () => {
  const { call, drain, coordinator } = await serve()
  const waiting = call('inbox_read')
  await vi.waitFor(() => expect(coordinator.activeCount).toBe(1))
  // A count of 0 shows that the drain ended the waiting call before it reported.
  expect(await drain.begin()).toMatchObject({ outcome: 'drained', activeToolCalls: 0 })
  expect(await waiting).toBe('{"gaveUp":true}')
})

test('a handshake without a result fails the probe', async () => {
  // The status is 200, so the probe has to look into the body to fail.
  const handleRequest = async () => new Response('data: {"error":{}}\n')
  await expect(probeMcpServer({ handleRequest }, '2025-06-18')).rejects.toThrow(
    'initialize answered 200: data: {"error":{}}',
  )
})
