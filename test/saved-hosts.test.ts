import { chmodSync, existsSync, readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { defaultServerDirName } from '#common/remote/server-files.ts'
import { watchProgramWindows } from '#main/testing/program-windows.ts'
import { noWindows, openTestScreen } from '#platform/chromium/testing/test-screen.ts'
import { localOrigin } from '#platform/shell.ts'
import { temporaryFolder } from './kit/folders.ts'
import { startProgram } from './kit/processes.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { missingSshHost, startSshHost } from './kit/ssh-host.ts'
import { addAgent, startTask } from './kit/start-screen.ts'

const patiently = { timeout: 60_000 }
const findTaskWindows = (page: Page) =>
  page
    .context()
    .pages()
    .filter((each) => each.url().includes('#/task-detail/'))

const checkout = fileURLToPath(new URL('..', import.meta.url))

describe.skipIf(noWindows ?? missingSshHost())('the settings of other machines', { timeout: 400_000 }, () => {
  let closeScreen = () => {}
  beforeAll(async () => {
    closeScreen = await openTestScreen()
  })
  afterAll(() => closeScreen())

  test('a host is added with its fingerprint and a key, shown in a window, and removed without a trace', async () => {
    using folder = temporaryFolder()
    await using host = await startSshHost()
    using agent = scriptedAgent({ prompts: { 'Work on': [{ do: 'hang' }] } })
    chmodSync(agent.folder, 0o777)
    const { sshPort, sshUser } = host.config
    host.write('.ssh/authorized_keys', 'ssh-ed25519 AAAA someone@else\n')
    const dataDir = join(folder.path, 'data')
    const windows = watchProgramWindows(folder.path, dataDir)
    await using _program = await startProgram({
      command: process.execPath,
      args: ['scripts/run.js', 'start', `--user-data-dir=${dataDir}`],
      cwd: checkout,
      env: { HOME: host.clientHome, ...windows.env, ...host.clientEnv },
    })
    const page = await windows.findMain()
    const picture = (name: string) => page.screenshot({ path: `.cache/screenshots/hosts-${name}.png` })
    const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
    const type = (name: string, text: string) => page.getByRole('textbox', { name }).fill(text)
    await page.evaluate(`location.hash = '#/settings/remote-environments'`)
    await page.getByText('No machine yet.').waitFor()
    await picture('empty')

    await press('Add host')
    await type('Host', `${sshUser}@127.0.0.1:${sshPort}`)
    await picture('identity')
    await press('Continue')
    await page.getByRole('radio', { name: 'With a password' }).check()
    await page.getByLabel('Password', { exact: true }).fill('wrong')
    await picture('auth')
    await press('Continue')
    await page.getByText('SHA256:').waitFor()
    await picture('fingerprint')
    await press('It matches')
    await page.getByRole('alert').waitFor()
    await picture('error')
    await press('Change sign-in')
    await page.getByLabel('Password', { exact: true }).fill(host.password)
    await press('Continue')
    await page.getByText('Orvane makes a key for').waitFor()
    await picture('key')
    await press('Set up a key')
    await page.getByText('lets you in').waitFor()
    await picture('done')
    await press('Save and open window')
    await page.getByRole('heading', { name: 'Connection' }).waitFor()
    const remote = await windows.find('http://127.0.0.1:')
    await remote.waitForSelector('[data-slot="boot-fallback"]', { state: 'detached' })
    await remote.evaluate(`location.hash = '#/settings/remote-environments'`)
    await remote.getByRole('textbox', { name: 'Port on 127.0.0.1' }).fill(String(sshPort))
    await remote.getByRole('button', { name: 'Forward', exact: true }).click()
    await remote.getByRole('link', { name: 'Open localhost:' }).waitFor()
    await remote.screenshot({ path: '.cache/screenshots/hosts-window.png' })
    await remote.evaluate(`location.hash = '#/'`)
    await addAgent(remote, { name: 'Scripted', ...agent })
    await startTask(remote, { prompt: 'Work on' })
    await press('Show')
    await page.getByRole('list', { name: 'Agents on this host' }).getByRole('button').click()
    await picture('sessions')
    await expect.poll(() => findTaskWindows(remote).length, patiently).toBe(2)
    const keys = () => readdirSync(join(host.clientHome, '.ssh')).filter((name) => name.startsWith('id_'))
    expect(keys()).toHaveLength(2)

    await press('Remove 127.0.0.1')
    const dialog = page.getByRole('alertdialog')
    await dialog.getByText('Checking').waitFor({ state: 'detached' })
    await dialog.getByRole('checkbox', { name: 'Uninstall the server' }).check()
    await picture('removal')
    await dialog.getByRole('checkbox', { name: 'End what runs there' }).check()
    await dialog.getByRole('button', { name: 'Remove' }).click()
    await page.getByText('No machine yet.').waitFor({ timeout: 60_000 })
    await page.getByText('Windows on other machines').last().waitFor()
    await picture('removed')
    // Its window shows this computer again.
    await expect.poll(() => remote.url()).toContain(localOrigin)
    await expect.poll(() => host.listProcesses()).toEqual([])
    expect(readdirSync(host.home)).not.toContain(defaultServerDirName)
    expect(readFileSync(join(host.home, '.ssh/authorized_keys'), 'utf8')).toBe('ssh-ed25519 AAAA someone@else\n')
    expect(keys()).toEqual([])
    expect(existsSync(join(dataDir, 'known-hosts'))).toBe(true)
    expect(readdirSync(join(dataDir, 'known-hosts'))).toEqual([])
  })
})
