/*
 * Runs the real server program in child processes and reads what it prints, so start, refusal and
 * exit are tested as a person meets them. The first test starts the program again and again over
 * one temporary data folder, and each step relies on what the one before left there. The second
 * needs a single start, which fails.
 */
import { once } from 'node:events'
import { createServer } from 'node:net'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#test/kit/folders.ts'
import { startProgram } from '#test/kit/processes.ts'

const program = fileURLToPath(new URL('server.ts', import.meta.url))

test('a killed server comes back with its settings and the browsers that were signed in', async () => {
  using folder = temporaryFolder()
  const start = (...args: string[]) =>
    startProgram({
      command: process.execPath,
      args: [program, '--data-dir', `${folder.path}/data`, ...args],
      env: { ORVANE_ORBITER_RUNTIME_ROOT: `${folder.path}/runtimes` },
    })
  const findAddress = async (server: Awaited<ReturnType<typeof start>>) => {
    const [address] = await server.waitForOutput(/http:\S+/, 30_000)
    return new URL(address)
  }
  await using first = await start()
  // The printed address carries the bootstrap in its query. Its origin and port are kept, because
  // later starts are compared with them.
  const { origin, port, searchParams } = await findAddress(first)

  const exchange = await fetch(`${origin}/api/auth/exchange`, {
    method: 'POST',
    body: JSON.stringify({ bootstrap: searchParams.get('bootstrap') }),
  })
  const { token } = (await exchange.json()) as { token: string }
  await first.waitForOutput(/For another browser:\nhttp:\S+/, 30_000)
  const headers = { Authorization: `Bearer ${token}` }
  const body = JSON.stringify({ key: 'themeMode', value: 'dark' })
  expect((await fetch(`${origin}/api/settings`, { method: 'POST', headers, body })).status).toBe(200)

  // With port 0 the system picks a free port, so the refusal comes from the shared data folder and
  // not from a port that is taken.
  await using rival = await start('--port', '0')
  await rival.waitForOutput(/Another Orvane back end is using .*Close it and try again\./, 30_000)
  expect(await rival.exited).toMatchObject({ code: 1 })

  await first.kill()
  // Browsers keep what was written, and their sign-in, under the address.
  await using second = await start()
  expect((await findAddress(second)).origin).toBe(origin)
  const settings = await fetch(`${origin}/api/settings`, { headers })
  expect(await settings.json()).toContainEqual({ key: 'themeMode', value: 'dark' })

  second.signal('SIGTERM')
  expect(await second.exited).toMatchObject({ code: 0 })

  // Holds the remembered port on the default host, so the next start has to move to another.
  const stranger = createServer().listen(Number(port), '127.0.0.1')
  await once(stranger, 'listening')
  await using moved = await start()
  expect((await findAddress(moved)).port).not.toBe(port)
  await moved.kill()
  stranger.close()
  // The port that served for a while must not have replaced the first one.
  await using back = await start()
  expect((await findAddress(back)).port).toBe(port)
}, 120_000)

test('a server that can’t have its address says which setting to change', async () => {
  using folder = temporaryFolder()
  // This address is reserved for documentation, so listening on it fails with EADDRNOTAVAIL.
  const args = [program, '--data-dir', folder.path, '--host', '192.0.2.1']
  await using server = await startProgram({ command: process.execPath, args })
  await server.exited
  expect(server.output).toBe('This machine has no such address. Name one of its own with --host.\n')
}, 60_000)
