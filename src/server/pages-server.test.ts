/*
 * Starts a real pages server on a temporary folder and sends it raw HTTP requests, to check who
 * gets in and which paths are answered. The first test trades the sign-in code for a cookie and
 * keeps it in a shared variable. The path tests after it send that cookie, so they depend on the
 * first one having run.
 */
import { mkdtempSync, mkdirSync, writeFileSync } from 'node:fs'
import { request } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startPagesServer, type PagesServer } from './pages-server.ts'

let server: PagesServer
let cookie: string

beforeAll(async () => {
  const parent = mkdtempSync(join(tmpdir(), 'orvane-pages-'))
  const folder = join(parent, 'pages')
  mkdirSync(join(folder, 'assets'), { recursive: true })
  // Lies beside the served folder, so that a path which climbs out would find a real file and not
  // get its 404 merely because nothing is there.
  writeFileSync(join(parent, 'secret.txt'), 'secret')
  writeFileSync(join(folder, 'index.html'), 'the page')
  writeFileSync(join(folder, 'assets/a.js'), 'the script')
  server = await startPagesServer({ folder, port: 0 })
})

afterAll(() => server.close())

/** `fetch` tidies paths and follows redirects; a hostile client does neither. */
function get(path: string, headers: Record<string, string> = {}) {
  const { hostname, port } = new URL(server.signInAddress)
  return new Promise<{ status?: number; body: string; cookie?: string }>((resolve, reject) => {
    request({ hostname, port, path, headers }, async (response) => {
      const body = (await response.toArray()).join('')
      // Keeps only `name=value` of the first cookie: `a=b; HttpOnly; Path=/` becomes `a=b`, which
      // can go back as a `Cookie` header.
      resolve({ status: response.statusCode, body, cookie: response.headers['set-cookie']?.[0]?.split(';')[0] })
    })
      .on('error', reject)
      .end()
  })
}

test('nothing is served before the code has been exchanged, and the code works once', async () => {
  const { pathname, search } = new URL(server.signInAddress)
  expect(await get('/')).toMatchObject({ status: 401 })
  expect(await get('/assets/a.js')).toMatchObject({ status: 401 })
  expect(await get('/?bootstrap=wrong')).toMatchObject({ status: 401 })
  const signedIn = await get(pathname + search)
  expect(signedIn.status).toBe(303)
  cookie = signedIn.cookie ?? ''
  expect(await get('/', { cookie })).toMatchObject({ status: 200, body: 'the page' })
  // Sent without the cookie on purpose, since with it the session alone would let the request in.
  expect(await get(pathname + search)).toMatchObject({ status: 401 })
})

// URL parsing turns `/../secret.txt` into `/secret.txt` but leaves `%2e%2e%2f` encoded, so the two
// ways out reach the file lookup differently. `//` does not parse at all, and gets its 400 before
// the cookie is looked at.
test.each([
  { name: 'a built file', path: '/assets/a.js', expected: { status: 200, body: 'the script' } },
  { name: 'an address inside the pages', path: '/tasks/7', expected: { status: 200, body: 'the page' } },
  { name: 'a missing file', path: '/assets/b.js', expected: { status: 404 } },
  { name: 'a way out of the folder', path: '/../secret.txt', expected: { status: 404 } },
  { name: 'an encoded way out of the folder', path: '/%2e%2e%2fsecret.txt', expected: { status: 404 } },
  { name: 'an address that is none', path: '//', expected: { status: 400 } },
  { name: 'a broken encoding', path: '/%ff', expected: { status: 200, body: 'the page' } },
])('$name', async ({ path, expected }) => {
  expect(await get(path, { cookie })).toMatchObject(expected)
})
