/*
 * Runs the proxy as a real process against a test server, first while that answers and then after
 * it is killed.
 */
import { expect, test } from 'vitest'
import { entryFile } from '#backend/foundation/entries.ts'
import { startTestBackEnd } from '#orbiter/mcp/testing/test-back-end.ts'
import { startProgram } from '#test/kit/processes.ts'

test('an agent on standard input and output talks to the server as one over HTTP would', async () => {
  await using server = await startTestBackEnd('server')
  await using proxy = await startProgram({
    command: process.execPath,
    args: [entryFile('mcp-proxy')],
    env: { MCP_URL: `http://127.0.0.1:${server.port}/mcp`, MCP_TOKEN: 'right' },
  })
  const say = (message: object) => proxy.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
  say({ id: 1, method: 'initialize' })
  say({ method: 'notifications/initialized' })
  // Stays open until the server is killed; the answer to request 3 shows that it holds up no
  // other.
  say({ id: 2, method: 'never' })
  say({ id: 3, method: 'tools/call', params: { name: 'ü' } })
  await proxy.waitForOutput(/"id":3,"result":{"by":"server","params":{"name":"ü"}}}\n/)
  await proxy.waitForOutput(/{"jsonrpc":"2.0","method":"news"}\n/)
  // Only the first two have a fixed order, as the proxy waits for each of them. The greeting has
  // no version yet, which the proxy learns from its answer.
  expect(server.heard.slice(0, 2)).toEqual(['1 initialize', '1 notifications/initialized (2025-06-18)'])

  // Whatever waits for an answer gets one, also when there is nobody to give it.
  await server.kill()
  await proxy.waitForOutput(/"id":2,"error"/)
  say({ id: 4, method: 'tools/list' })
  await proxy.waitForOutput(/"id":4,"error"/)
  // The end of input lets the proxy finish, with code 0 even though the server is gone.
  proxy.stdin.end()
  expect(await proxy.exited).toEqual({ code: 0, signal: null })
})
