/*
 * Checks which hosts count as private, when a refused request to one is sent again, and how those
 * retries share a pausable time-out. The tests run against a real local server behind a fetch that
 * fails a set number of times before it lets requests through. The bodies that the server records
 * prove how often a request arrived.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { isPrivateNetworkAddress, privateNetworkFetch } from './private-network.ts'
import { createTimeoutController, type Fetch } from './timeout-controller.ts'

test.each([
  ['10.1.2.3', true],
  ['172.31.0.1', true],
  ['172.32.0.1', false],
  ['192.168.0.1', true],
  ['169.254.9.9', true],
  ['127.0.0.1', false],
  ['8.8.8.8', false],
  ['fe80::1%en0', true],
  ['fd00::1', true],
  ['2001:db8::1', false],
  ['::ffff:192.168.0.1', true],
  ['::ffff:808:808', false],
  ['printer.local', false],
  ['', false],
])('%s is private: %s', (host, expected) => {
  expect(isPrivateNetworkAddress(host)).toBe(expected)
})

const privateHost = '192.168.77.7'

/**
 * A server in the private network as macOS shows it: the first connections find no way, later ones reach a real server.
 */
async function startServer(answer: (request: IncomingMessage, response: ServerResponse, body: string) => void) {
  const bodies: string[] = []
  const server = createServer(async (request, response) => {
    const body = await text(request)
    bodies.push(body)
    answer(request, response, body)
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  // Closing alone would leave open the connections of requests that a test never answers.
  onTestFinished(() => server.close().closeAllConnections())
  const { port } = server.address() as AddressInfo

  const fetchAfter =
    (refusals: number): Fetch =>
    async (input, init) => {
      // The count belongs to one `fetchAfter` call, so successive attempts through the same fetch
      // use it up.
      if (refusals-- > 0) {
        // A retry needs all three: an unreachable code, the `connect` call and the address of the
        // requested host. They sit in `cause`, where `fetch` puts network errors.
        const cause = { code: 'EHOSTUNREACH', syscall: 'connect', address: privateHost }
        throw new TypeError('fetch failed', { cause: Object.assign(new Error('connect EHOSTUNREACH'), cause) })
      }
      // The server listens on loopback only, so the private host is swapped after the code under
      // test has judged it.
      const url = (input instanceof Request ? input.url : String(input)).replace(privateHost, '127.0.0.1')
      return fetch(input instanceof Request ? new Request(url, input) : url, init)
    }
  return { url: `http://${privateHost}:${port}/`, bodies, fetchAfter }
}

test('a request that found no way is sent again, whole and once', async () => {
  const { url, bodies, fetchAfter } = await startServer((_request, response, body) => response.end(`got ${body}`))
  const form = new URLSearchParams({ a: '1' })
  const answer = privateNetworkFetch(fetchAfter(2), 'darwin')(url, { method: 'POST', body: form })
  // The form was already copied before the call returned, so both retries still send `a=1`.
  form.set('a', 'changed meanwhile')
  expect(await (await answer).text()).toBe('got a=1')

  const request = new Request(url, { method: 'POST', body: 'b' })
  expect(await (await privateNetworkFetch(fetchAfter(1), 'darwin')(request)).text()).toBe('got b')
  expect(bodies).toEqual(['a=1', 'b'])
})

test('a request that may have reached the server is never sent again', async () => {
  const { url, bodies, fetchAfter } = await startServer((request) => request.socket.destroy())
  // The first attempt is refused and the second reaches the server, which cuts the connection.
  // That error is not an unreachable host, so it goes to the caller.
  await expect(privateNetworkFetch(fetchAfter(1), 'darwin')(url, { method: 'POST', body: 'pay' })).rejects.toThrow(
    'fetch failed',
  )
  expect(bodies).toEqual(['pay'])
})

test('only macOS, private hosts and bodies that can be read twice are tried again', async () => {
  const { url, fetchAfter } = await startServer((_request, response) => response.end())
  const { body } = new Response('stream')
  const streamed = { method: 'POST', body, duplex: 'half' } as RequestInit
  await expect(privateNetworkFetch(fetchAfter(1), 'linux')(url)).rejects.toThrow('fetch failed')
  await expect(privateNetworkFetch(fetchAfter(1), 'darwin')(url.replace(privateHost, 'localhost'))).rejects.toThrow(
    'fetch failed',
  )
  // One refusal is enough to fail here, because the stream may already have been read.
  await expect(privateNetworkFetch(fetchAfter(1), 'darwin')(url, streamed)).rejects.toThrow('fetch failed')
})

test('a caller that gives up is obeyed at once', async () => {
  const { url, fetchAfter } = await startServer((_request, response) => response.end())
  const request = privateNetworkFetch(fetchAfter(99), 'darwin')
  await expect(request(url, { signal: AbortSignal.abort(new Error('before')) })).rejects.toThrow('before')
  const caller = new AbortController()
  // After 50 ms the first wait of 250 ms is still running, so the abort has to cut it short.
  setTimeout(() => caller.abort(new Error('meanwhile')), 50)
  await expect(request(url, { signal: caller.signal })).rejects.toThrow('meanwhile')
})

test('waiting for the way does not spend the time-out, waiting for the server does', async () => {
  const { url, fetchAfter } = await startServer((request, response) => {
    if (request.url === '/') response.end('in time')
  })
  // Shorter than the first wait of 250 ms: without the pause, the time-out would fire before the
  // second attempt.
  const timeoutMs = 200
  const patient = createTimeoutController(privateNetworkFetch(fetchAfter(1), 'darwin'), timeoutMs)
  expect(await (await patient.fetch(url)).text()).toBe('in time')
  patient.dispose()

  const silent = createTimeoutController(privateNetworkFetch(fetchAfter(0), 'darwin'), timeoutMs)
  await expect(silent.fetch(`${url}silence`)).rejects.toMatchObject({ name: 'TimeoutError', message: 'Timed out' })
  silent.dispose()
})

test('the request keeps its own signal, and a time-out that is disposed of never fires', async () => {
  const { url, fetchAfter } = await startServer((_request, response) => setTimeout(() => response.end('late'), 150))
  const timeout = createTimeoutController(fetchAfter(0), 50)
  // The controller joins this signal with its own, so passing a new signal in `init` must not hide
  // it.
  const request = new Request(url, { signal: AbortSignal.abort(new Error('own')) })
  await expect(timeout.fetch(request)).rejects.toThrow('own')
  const answer = timeout.fetch(url)
  // The answer takes 150 ms, well past the 50 ms time-out, and arrives only because the timer is
  // cleared here.
  timeout.dispose()
  expect(await (await answer).text()).toBe('late')
})
