/*
 * Checks two ways in which content from elsewhere reaches a browser: files that agents made, and
 * pages passed on from a development server. Both tests put small real servers on this machine, so
 * that headers, paths and sockets take their true course through `serveCapabilityFile`,
 * `proxyDevServer` and `proxyUpgrade`.
 */
import { once } from 'node:events'
import { renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer, type RequestListener } from 'node:http'
import { connect, type AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { resolveArtifactFile } from '#backend/agents/sessions/artifacts/artifact-files.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { serveCapabilityFile, type CapabilityFile } from './capability-files.ts'
import { proxyDevServer, proxyUpgrade, type ProxyFailure } from './dev-proxy.ts'

/**
 * Port 0 lets the system choose a free port. At the end the connections that `fetch` keeps alive
 * are cut, so that closing needn't wait for them.
 */
async function serve(listener: RequestListener) {
  const server = createServer(listener)
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  return { server, origin: new URL(`http://127.0.0.1:${(server.address() as AddressInfo).port}`) }
}

test('an agent’s page is served to whoever has its address, on no origin, and only while it is the same file', async () => {
  using folder = temporaryFolder({ 'page.html': '<script>1</script>', 'secret.txt': 'secret' })
  const path = `${folder.path}/page.html`
  const page = await resolveArtifactFile({ entryPath: path, assetDirectory: null }, '')
  const file: CapabilityFile = { ...page!, policy: 'static' }
  const resolver = {
    // The name has a real space while the requests say `%20`, so a match shows that the path is
    // decoded before the resolver gets it.
    resolveRequest: async (capability: string, name: string) =>
      capability === 'cap1' && name === 'a page.html' ? file : null,
  }
  const { origin } = await serve((request, response) => serveCapabilityFile(resolver, request.url!, request, response))
  const get = (name: string, method = 'GET') => fetch(new URL(`/artifact-preview/${name}`, origin), { method })

  const answer = await get('cap1/a%20page.html')
  expect(await answer.text()).toBe('<script>1</script>')
  expect(answer.headers.get('content-security-policy')).toMatch(/^sandbox;/)
  // `<script>1</script>` has 8 + 1 + 9 = 18 bytes. HEAD announces them without sending them.
  expect((await get('cap1/a%20page.html', 'HEAD')).headers.get('content-length')).toBe('18')
  expect((await get('cap1/a%20page.html', 'POST')).status).toBe(404)
  expect((await get('guess/a%20page.html')).status).toBe(404)
  // `%ff` is no valid UTF-8, so decoding throws, and that counts as not found too.
  expect((await get('cap1/%ff')).status).toBe(404)

  // The known path now leads to another file through a link, which neither policy may follow.
  renameSync(path, `${path}.old`)
  symlinkSync(`${folder.path}/secret.txt`, path)
  const statusAs = async (policy: CapabilityFile['policy']) => {
    // The resolver hands out this same object, so the next request sees the changed policy.
    file.policy = policy
    return (await get('cap1/a%20page.html')).status
  }
  expect([await statusAs('static'), await statusAs('scripted')]).toEqual([404, 404])
  // What runs may be written anew while somebody looks at it.
  rmSync(path)
  // Now a regular file is back at the path, but with other content. The static policy still
  // refuses it, the scripted one serves it.
  writeFileSync(path, 'new')
  expect([await statusAs('static'), await statusAs('scripted')]).toEqual([404, 200])
})

test('pages in the making come from their own server, and from no other', async () => {
  const { server: pages, origin } = await serve((request, response) => {
    if (request.url === '/broken') response.writeHead(500)
    // Echoes what arrived, so the expectations can tell which path and host the proxy really sent.
    response.end(`${request.method} ${request.url} for ${request.headers.host}`)
  })
  pages.on('upgrade', (request, socket) => {
    socket.write(`HTTP/1.1 101 ${request.headers.upgrade}\r\n\r\n`)
    socket.pipe(socket)
  })
  const failures: ProxyFailure[] = []
  // Can be changed, because the last step points the same proxy at a port where nobody listens.
  let target = origin
  const front = await serve((request, response) =>
    proxyDevServer(target, request, response, (failure) => {
      failures.push(failure)
      // The answers below must arrive although each report throws.
      throw new Error('an observer must not matter')
    }),
  )
  front.server.on('upgrade', (request, socket, head) => proxyUpgrade(target, request, socket, head))
  const get = async (path: string) => {
    const answer = await fetch(front.origin.origin + path)
    return [answer.status, await answer.text()]
  }

  expect(await get('/start.tsx?v=1')).toEqual([200, `GET /start.tsx?v=1 for ${origin.host}`])
  expect(await get('//elsewhere.example/')).toEqual([200, `GET //elsewhere.example/ for ${origin.host}`])
  expect((await get('/broken'))[0]).toBe(500)

  // A plain socket, since `fetch` can't ask for an upgrade. The `ping` must come back through both
  // servers, which shows that bytes flow in both directions.
  const socket = connect(Number(front.origin.port), '127.0.0.1')
  socket.write('GET /hot HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: hot\r\n\r\n')
  expect(String((await once(socket, 'data'))[0])).toBe('HTTP/1.1 101 hot\r\n\r\n')
  socket.write('ping')
  expect(String((await once(socket, 'data'))[0])).toBe('ping')
  socket.destroy()

  target = new URL('http://127.0.0.1:1')
  expect(await get('/')).toEqual([502, 'Dev server unavailable'])
  // The list must match in length, so the two successful requests have reported nothing.
  expect(failures).toMatchObject([
    { path: '/broken', phase: 'response', status: 500 },
    { path: '/', phase: 'request', code: 'ECONNREFUSED' },
  ])
})
