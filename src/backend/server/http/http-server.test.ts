/*
 * Tests the whole HTTP server from outside, through real requests to a server that each test
 * starts for itself. It covers signing in, settings, the rights of paired devices, the form of
 * refusals, the delivery of pages and the log. Where the effect isn't visible in an answer, a test
 * looks into the database, the events or the log lines of the same back end.
 */
import { once } from 'node:events'
import { request } from 'node:http'
import { expect, test, vi } from 'vitest'
import { errorMarker, readErrorAnswer } from '#common/server/coded-error.ts'
import { startTestServer, type ServedPage } from '../testing/test-backend.ts'

test('an address signs one browser in, and its token opens what the page without one may not see', async () => {
  const { server } = await startTestServer()
  const address = new URL(server.createSignInAddress())
  const exchange = (bootstrap: unknown) =>
    fetch(`${server.origin}/api/auth/exchange`, {
      method: 'POST',
      body: JSON.stringify({ bootstrap, label: 'Chrome' }),
    })

  // A wrong guess comes first on purpose: it must not use up the real code, which still works on
  // the next line and only once.
  expect((await exchange('guess')).status).toBe(401)
  const answer = await exchange(address.searchParams.get('bootstrap'))
  const { token } = (await answer.json()) as { token: string }
  expect((await exchange(address.searchParams.get('bootstrap'))).status).toBe(401)

  const read = (headers = {}) => fetch(`${server.origin}/api/settings`, { headers })
  expect((await read()).status).toBe(401)
  // One more character at the end is enough to make a valid token unknown.
  expect((await read({ Authorization: `Bearer ${token}x` })).status).toBe(401)
  expect((await read({ Authorization: `Bearer ${token}` })).status).toBe(200)
})

test('a setting is checked, stored and announced, and what agents are given stays sealed', async () => {
  const { root, signIn } = await startTestServer()
  const page = signIn()
  // Records each announcement, so the test can tell that refused values cause none.
  const announced = vi.fn<(...args: unknown[]) => void>()
  root.events.on('settings-changed', announced)
  const set = async (key: string, value: string) => {
    const answer = await page.request('/api/settings', { body: { key, value } })
    return answer.ok ? 'stored' : readErrorAnswer(answer.status, await answer.text()).message
  }

  // The refusal names the setting `appearance.mode`, although it was sent under the key
  // `themeMode`.
  expect(await set('themeMode', 'blue')).toBe('appearance.mode must be one of: system, light, dark')
  // The form depends on the key: `dark` is accepted below as a bare word, while this setting wants
  // JSON, and `big` without quotes is none.
  expect(await set('code.fontSize', 'big')).toBe('code.fontSize must be JSON text')
  expect(announced).not.toHaveBeenCalled()
  expect(await set('themeMode', 'dark')).toBe('stored')
  const agent = { id: 'a', name: 'Ada', command: 'ada', args: [], env: { KEY: 'hunter2' }, kind: 'acp' }
  expect(await set('agent.customServers', JSON.stringify([agent]))).toBe('stored')
  const everything = await (await page.request('/api/settings')).text()
  expect(everything).toContain('"themeMode"')
  expect(everything).not.toContain('hunter2')
  // The announcement equals what a page reads, so the agent's `KEY` is missing from it as well.
  expect(announced).toHaveBeenLastCalledWith(JSON.parse(everything))

  await page.request('/api/settings/clear', { body: { key: 'themeMode' } })
  expect(root.db.getSetting('themeMode')).toBeUndefined()
})

test('a paired device may read what it needs and not sign the owner’s agents in', async () => {
  const { signIn } = await startTestServer()
  const device = signIn('client')
  expect(await (await device.request('/api/auth/role')).json()).toBe('client')
  expect(await (await signIn().request('/api/auth/role')).json()).toBe('owner')
  // The role is checked before the arguments and the handler, so nothing is repaired here.
  expect((await device.request('/api/hooks/repair', { body: {} })).status).toBe(403)
})

// Each case sends one request as the owner. The expected answer may be a part of the real one, so
// further members don't matter.
test.each<{ name: string; send: (page: ServedPage) => Promise<Response>; expected: [status: number, answer: object] }>([
  {
    name: 'a body that is no JSON',
    // The text breaks off after the colon, so it fails while the arguments are decoded, before a
    // handler runs.
    send: (page) => page.request('/api/settings', { body: '{"key":' }),
    expected: [400, { error: 'request body is not valid JSON' }],
  },
  {
    name: 'a folder that is not there',
    send: (page) => page.request('/api/repos-onboarding-candidates', { body: { options: { folder: '/no/folder' } } }),
    expected: [400, { error: 'There is no folder at /no/folder.', [errorMarker]: true }],
  },
  {
    name: 'a path of no method',
    send: (page) => page.request('/api/nothing'),
    expected: [404, { code: 'method_not_found', error: 'This server does not offer /api/nothing.' }],
  },
  {
    name: 'a relative path of a file',
    send: (page) => page.request('/api/read-file', { body: { path: 'a.txt', range: { start: 0, maxBytes: 1 } } }),
    expected: [400, { error: 'readFile requires an absolute path, got: a.txt' }],
  },
  {
    name: 'a file that is not there',
    // The path is absolute and passes the check that the case above fails. The error of the file
    // system then becomes a 404 with its code.
    send: (page) => page.request('/api/read-file', { body: { path: '/no/file', range: { start: 0, maxBytes: 1 } } }),
    expected: [404, { code: 'ENOENT' }],
  },
])('$name is refused with a reason', async ({ send, expected: [status, answer] }) => {
  const { signIn } = await startTestServer()
  const response = await send(signIn())
  expect(response.status).toBe(status)
  expect(await response.json()).toMatchObject(answer)
})

test('pages come with their build and are asked for once; nothing else in their folder is served', async () => {
  const { server } = await startTestServer({
    'assets/start-a1b2c3d4.js': `script${' '.repeat(2000)}`,
    '.git/config': '[remote]',
    'notes/.env': 'KEY=1',
    '../secret.txt': 'secret',
  })
  const { hostname, port } = new URL(server.origin)
  /** `fetch` tidies paths; a hostile client does not. */
  const get = async (path: string, headers = {}) => {
    const sent = request({ hostname, port, path, headers }).end()
    const [response] = await once(sent, 'response')
    // Latin-1 maps each byte to one character, so a compressed body can be turned into text as
    // well.
    const body = Buffer.concat(await response.toArray()).toString('latin1')
    return { status: response.statusCode as number, headers: response.headers as Record<string, string>, body }
  }

  // No file has this path. It gets the start page, because the pages themselves make sense of such
  // addresses.
  const first = await get('/tasks/123')
  expect(first).toMatchObject({ status: 200, body: expect.stringContaining('content="build-1"') })
  expect(first.headers['content-security-policy']).toContain("script-src 'self' 'wasm-unsafe-eval';")
  // The tag came with `/tasks/123` and also fits `/`, since both are the same page.
  expect(await get('/', { 'if-none-match': first.headers.etag })).toMatchObject({ status: 304, body: '' })
  // The cache time is 365 days in seconds: 365 * 86400 = 31536000. Such a long time suits a name
  // that changes with the content.
  const asset = await get('/assets/start-a1b2c3d4.js', { 'accept-encoding': 'gzip' })
  expect(asset.headers).toMatchObject({
    'content-encoding': 'gzip',
    'cache-control': 'public, max-age=31536000, immutable',
  })
  // `%2e`, `%2f` and `%5c` stand for a dot, a slash and a backslash, so these paths hide their
  // target until they are decoded. The missing image must not get the start page, as `/tasks/123`
  // does.
  for (const path of [
    '/.git/config',
    '/%2egit/config',
    '/notes/.env',
    '/.git',
    '/../secret.txt',
    '/..%2fsecret.txt',
    '/assets/..%5c..%5csecret.txt',
    '/assets/missing.png',
    '/%ff',
  ]) {
    // The path is part of the compared value, so a failure shows which one it was.
    expect([path, await get(path)]).toMatchObject([path, { status: 404, body: 'Not Found' }])
  }
})

test('a request that fails for no known reason leaves a line in the log', async () => {
  const { root, lines, signIn } = await startTestServer()
  // `using` restores the real method when the test ends. Only reading the settings throws, so
  // signing in still works and the request gets as far as its handler.
  using _ = vi.spyOn(root.db, 'getSettings').mockImplementation(() => {
    throw new Error('unforeseen')
  })
  expect((await signIn().request('/api/settings')).status).toBe(500)
  // The caller sees just the status here. The cause must be in the log, together with the path.
  expect(lines).toContainEqual(
    expect.objectContaining({
      message: 'request failed',
      fields: { path: '/api/settings', err: new Error('unforeseen') },
    }),
  )
})
