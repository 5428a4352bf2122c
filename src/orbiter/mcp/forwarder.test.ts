/*
 * Puts the forwarder between an agent, played by plain HTTP requests, and test back ends that are
 * started, killed and replaced in turn. Each test opens its own forwarder, names a back end's port
 * with setUpstream if it needs one, and compares what the agent gets with what the back end noted
 * in its heard list. A call that no back end has heard must wait for the next one, while a call
 * that was heard and then lost must end in an error. The other tests look at who is let in and how
 * much is held.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { request, type IncomingMessage } from 'node:http'
import { expect, test } from 'vitest'
import { openMcpForwarder } from './forwarder.ts'
import { startTestBackEnd } from './testing/test-back-end.ts'

const tokens = { orbiterToken: 'orbiter', launchToken: () => 'right' }

/** An agent that opened a session with whatever back end is there. */
async function openSession(port: number) {
  const post = async (body: object, session?: string) => {
    const response = await fetch(`http://127.0.0.1:${port}/mcp`, {
      method: 'POST',
      headers: { authorization: 'Bearer right', ...(session && { 'mcp-session-id': session }) },
      body: JSON.stringify({ jsonrpc: '2.0', ...body }),
    })
    return { response, text: await response.text() }
  }
  const { response } = await post({ id: 0, method: 'initialize' })
  const session = response.headers.get('mcp-session-id')!
  return {
    async call(method: string) {
      const { text, response: answer } = await post({ id: 1, method }, session)
      // An answer may come as an event stream or as bare JSON. The greedy match cuts all up to the
      // last "data: ", so "event: message", "data: {...}" leaves "{...}", and bare JSON stays as
      // it is.
      const json = text.replace(/^.*data: /s, '')
      return {
        status: answer.status,
        ...(JSON.parse(json || '{}') as { result?: unknown; error?: { message: string } }),
      }
    },
  }
}

test('an agent keeps its MCP session while back ends are replaced', async () => {
  const forwarder = await openMcpForwarder(tokens)
  await using first = await startTestBackEnd('first')
  forwarder.setUpstream(first.port)
  const agent = await openSession(forwarder.port)
  expect(await agent.call('tools/list')).toMatchObject({ result: { by: 'first' } })

  // Parked, or killed without a word: either way a call waits for the next back end.
  forwarder.setUpstream(null)
  const parked = agent.call('tools/call')
  await using second = await startTestBackEnd('second')
  forwarder.setUpstream(second.port)
  expect(await parked).toMatchObject({ result: { by: 'second' } })
  // The agent initialized only once, with the first back end. The second knows no such session, so
  // the forwarder has to open one there before it passes the waiting call on.
  expect(second.heard).toEqual(['1 initialize', '1 notifications/initialized', '1 tools/call'])

  // Nobody calls setUpstream(null) this time: the forwarder still holds the dead port and has to
  // find out by itself that nobody listens there.
  await second.kill()
  const unheard = agent.call('tools/call')
  await using third = await startTestBackEnd('third')
  forwarder.setUpstream(third.port)
  expect(await unheard).toMatchObject({ result: { by: 'third' } })
})

test.each(['never', 'break'])(
  'a call that a back end left behind ("%s") is answered and never repeated',
  async (method) => {
    const forwarder = await openMcpForwarder(tokens)
    await using first = await startTestBackEnd('first')
    forwarder.setUpstream(first.port)
    const agent = await openSession(forwarder.port)
    const call = agent.call(method)
    // The kill must come after the back end has heard the call. Earlier, the call would count as
    // unheard and go to the second back end.
    await expect.poll(() => first.heard).toContain(`1 ${method}`)
    await first.kill()
    await using second = await startTestBackEnd('second')
    forwarder.setUpstream(second.port)
    expect(await call).toMatchObject({
      status: 200,
      error: { message: expect.stringContaining('restarted') as string },
    })
    // Not even an initialize may arrive, since nothing is left to be sent.
    expect(second.heard).toEqual([])
  },
)

test.each([
  { name: 'a web page under a name that leads here', headers: { host: 'evil.example' }, status: 403 },
  { name: 'a web page that sends straight here', headers: { origin: 'https://evil.example' }, status: 403 },
  { name: 'the agent', headers: { host: 'localhost:1', origin: 'http://localhost:1' }, status: 200 },
])('who may ask, though all have the token: $name', async ({ headers, status }) => {
  const forwarder = await openMcpForwarder(tokens)
  await using backEnd = await startTestBackEnd('first')
  forwarder.setUpstream(backEnd.port)
  const options = { port: forwarder.port, method: 'POST', headers: { authorization: 'Bearer right', ...headers } }
  const sent = request({ host: '127.0.0.1', path: '/mcp', ...options }).end('{"id":0,"method":"initialize"}')
  const [response] = (await once(sent, 'response')) as [IncomingMessage]
  response.resume()
  expect(response.statusCode).toBe(status)
})

test('without a back end, nothing is held for strangers, and only so much for the agent', async () => {
  const forwarder = await openMcpForwarder(tokens)
  const post = async (token: string, body: string) => {
    const headers = { authorization: `Bearer ${token}` }
    return (await fetch(`http://127.0.0.1:${forwarder.port}/mcp`, { method: 'POST', headers, body })).status
  }
  expect(await post('wrong', '{}')).toBe(401)
  // The Orbiter's own token doesn't open this door as it stands; the hash made from it below does.
  expect(await post('orbiter', '{}')).toBe(401)

  const chatToken = createHash('sha256').update('orvane-mcp-token:orbiter').digest('hex')
  const large = JSON.stringify({ method: 'initialize', id: 1, padding: 'x'.repeat(40 * 1024 * 1024) })
  // The forwarder may hang up in the middle of an upload, which makes fetch reject, so that counts
  // as a refusal too.
  const both = [post(chatToken, large), post('right', large)].map((status) => status.catch(() => 413))
  // Only the first outcome matters: with no back end, a request that was accepted would stay
  // parked, and waiting for both might never finish.
  expect(await Promise.race(both)).toBe(413)
})
