import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test } from 'vitest'
import { hookHealthNoticeKey } from '#common/settings/hook-health-notice.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { openHookGround } from '../testing/test-hook-server.ts'
import { HookRegistrar } from './hook-registrar.ts'
import { McpCliInstaller } from './mcp-cli-installer.ts'

/**
 * A script in place of the tool. It writes down its arguments, prints the file `output`, and fails while the file
 * `fails` is there.
 */
const standIn = `#!/bin/sh
cd "$(dirname "$0")"; echo "$*" >> calls
[ -f output ] && cat output
[ -f fails ] && { echo "$*" >&2; exit 1; }
[ "$2" = register ] && mkdir -p agents && echo "{\\"address\\":\\"\${10}\\"}" > "agents/$6.json"
exit 0`

function open() {
  const ground = openHookGround({ hooks: { qmClientId: 'client' } })
  const file = (name: string) => join(ground.folder, name)
  writeFileSync(file('qm'), standIn, { mode: 0o755 })
  const calls = () => (existsSync(file('calls')) ? readFileSync(file('calls'), 'utf8').trim().split('\n') : [])
  const logged = (message: string) => ground.lines.filter((line) => line.message === message)
  return { ...ground, qm: { path: file('qm'), alpha: false, env: {} }, file, calls, logged }
}

test('without the tool silent hooks are told too, and a repair puts the relay back for the next launch', async () => {
  const { start, db, dataDir } = open()
  const { server } = await start()
  await server.reportHooksSilent('session', 'agent')
  expect(db.getSettingParsed(hookHealthNoticeKey)).toMatchObject({ acknowledged: false, adapterIds: ['agent'] })
  expect(await server.repair('agent')).toEqual({ registered: false, hooksInstalled: true })
  expect(existsSync(join(dataDir, 'hooks/relay/package.json'))).toBe(true)
  await expect(server.repair('nobody')).rejects.toMatchObject({ name: 'HookAdapterUnknownError' })
})

describe.skipIf(process.platform === 'win32')('with the tool', () => {
  test('a start registers and installs; silence first mends a lost registration, and only then tells the person', async () => {
    const { start, qm, calls, file, db, lines } = open()
    const { server, token, port } = await start({ qm })
    expect(calls()).toEqual([
      `agents register --client orvane --id orvane-hooks --token ${token} --address http://127.0.0.1:${port}`,
      'ai hook install client',
    ])
    rmSync(file('agents'), { recursive: true })
    await server.reportHooksSilent('session', 'agent')
    expect(db.getSetting(hookHealthNoticeKey)).toBeUndefined()
    for (const adapterId of ['agent', 'agent', 'other']) await server.reportHooksSilent('session', adapterId)
    expect(db.getSettingParsed(hookHealthNoticeKey)).toMatchObject({
      acknowledged: false,
      adapterIds: ['agent', 'other'],
    })

    expect(await server.repair('agent')).toEqual({ registered: true, hooksInstalled: true })
    expect(calls()).toContain('ai hook install client --force')
    writeFileSync(file('fails'), '')
    expect(await server.repair()).toEqual({ registered: false, hooksInstalled: false })
    expect(JSON.stringify(lines)).not.toContain(token)
  })

  function openRegistrar() {
    const ground = open()
    const endpoint = () => ({ serverUrl: 'http://127.0.0.1:1', token: 'secret' })
    return {
      ...ground,
      registrar: new HookRegistrar({ ...ground, endpoint, defaultClients: () => [], dataFolderTargets: () => [] }),
    }
  }

  test.each([
    ['{"a":"installed","b":"not-installed"}', true],
    ['{"a":"installed"}', false],
    ['usage: qm', 'unreadable'],
  ])('a batch install that prints %s answers %s', async (output, answer) => {
    const { registrar, file } = openRegistrar()
    writeFileSync(file('output'), output)
    writeFileSync(file('fails'), '')
    expect(await registrar.installForClients(['a', 'b'])).toBe(answer)
  })

  test('a check right after a failed registration does not run the tool again', async () => {
    const { registrar, file, calls } = openRegistrar()
    writeFileSync(file('fails'), '')
    expect([await registrar.checkDiscovery(), await registrar.checkDiscovery()]).toEqual(['failed', 'failed'])
    expect(calls()).toHaveLength(1)
  })

  test('the MCP install is tried by its table, again with a change of settings, and again after off and on', async () => {
    const { qm, events, db, logger, file, logged } = open()
    const installer = new McpCliInstaller({ qm, events, settings: db, logger, retryDelaysMs: [1] })
    const reach = (message: string, count: number) =>
      waitUntil(() => logged(message).length === count, { what: message })
    const set = (isOn: boolean) => (
      db.setSetting('qmMcp.installEnabled', String(isOn)),
      events.emit('settings-changed', [])
    )
    onTestFinished(() => installer.shutdown())
    writeFileSync(file('fails'), '')
    installer.start()
    await reach('qm MCP install failed', 2)
    rmSync(file('fails'))
    set(true)
    // Switched off and on while it runs: that result is dropped, and another install follows.
    set(false)
    set(true)
    await reach('qm MCP install complete', 2)
    expect(logged('qm MCP install failed')).toHaveLength(2)
  })
})
