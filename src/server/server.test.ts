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
  await using first = await start('--port', '0')
  const [address] = await first.waitForOutput(/http:\S+/, 30_000)
  const { origin, port, searchParams } = new URL(address)

  const exchange = await fetch(`${origin}/api/auth/exchange`, {
    method: 'POST',
    body: JSON.stringify({ bootstrap: searchParams.get('bootstrap') }),
  })
  const { token } = (await exchange.json()) as { token: string }
  const headers = { Authorization: `Bearer ${token}` }
  const body = JSON.stringify({ key: 'themeMode', value: 'dark' })
  expect((await fetch(`${origin}/api/settings`, { method: 'POST', headers, body })).status).toBe(200)

  await using rival = await start('--port', '0')
  await rival.waitForOutput(/Another Orvane back end is using .*Close it and try again\./, 30_000)
  expect(await rival.exited).toMatchObject({ code: 1 })

  await first.kill()
  await using second = await start('--port', port)
  await second.waitForOutput(/http:\S+/, 30_000)
  const settings = await fetch(`${origin}/api/settings`, { headers })
  expect(await settings.json()).toContainEqual({ key: 'themeMode', value: 'dark' })

  second.signal('SIGTERM')
  expect(await second.exited).toMatchObject({ code: 0 })
}, 120_000)

test('a server that can’t have its address says which setting to change', async () => {
  using folder = temporaryFolder()
  const args = [program, '--data-dir', folder.path, '--host', '192.0.2.1']
  await using server = await startProgram({ command: process.execPath, args })
  await server.exited
  expect(server.output).toBe('This machine has no such address. Name one of its own with --host.\n')
}, 60_000)
