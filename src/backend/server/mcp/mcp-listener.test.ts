/*
 * Drives a real listener on a loopback port with plain HTTP requests and judges it by status codes
 * alone. Two tokens are opened to show that they share one port, then the first is stopped to show
 * that its requests are refused from then on.
 */
import { once } from 'node:events'
import { request, type IncomingMessage } from 'node:http'
import { expect, onTestFinished, test } from 'vitest'
import { createMcpListener } from './mcp-listener.ts'

test('workspace tools answer the agent that brings its token, for as long as it may', async () => {
  const mcpListener = createMcpListener()
  onTestFinished(() => mcpListener.close())
  const { port, stop } = await mcpListener.open('token-1', (_request, response) => response.end('tools'))
  expect((await mcpListener.open('token-2', () => {})).port).toBe(port)
  const ask = async (token: string, path = '/mcp', page: { host?: string; origin?: string } = {}) => {
    const headers = { ...page, authorization: `Bearer ${token}` }
    const sent = request({ port, host: '127.0.0.1', path, headers }).end()
    const [response] = (await once(sent, 'response')) as [IncomingMessage]
    response.resume()
    return response.statusCode
  }
  expect([await ask('token-1'), await ask('guess'), await ask('')]).toEqual([200, 401, 401])
  expect(await ask('token-1', '/')).toBe(404)
  // The token is valid here, so the 403 comes from the Host header alone.
  expect(await ask('token-1', '/mcp', { host: 'evil.example:80' })).toBe(403)
  expect(await ask('token-1', '/mcp', { origin: 'http://evil.example' })).toBe(403)
  stop()
  expect(await ask('token-1')).toBe(401)
})
