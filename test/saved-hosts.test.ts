/*
 * Drives the whole program through its settings for other machines, against an SSH host started
 * for the test. A failed connection and a wrong password come first, then a sign-in that sets up a
 * key, work in the host's own window, and the removal. Every step starts from the screen the one
 * before has left, so the order can't be changed. Two windows are in play: `page` is the main one,
 * `remote` the one that shows the host. What the test puts on the host beforehand is what the last
 * checks compare with.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, readFileSync, readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { defaultServerDirName } from '#common/remote/server-files.ts'
import { watchProgramWindows } from '#main/testing/program-windows.ts'
import { noWindows, openTestScreen } from '#platform/chromium/testing/test-screen.ts'
import { localOrigin } from '#platform/shell.ts'
import { temporaryFolder, writeFiles } from './kit/folders.ts'
import { startProgram } from './kit/processes.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { missingSshHost, startSshHost } from './kit/ssh-host.ts'
import { addAgent, startTask } from './kit/start-screen.ts'

const patiently = { timeout: 120_000 }
/**
 * Looks through the pages of the whole browser context, so it also counts windows that the given
 * page didn't open.
 */
const findTaskWindows = (page: Page) =>
  page
    .context()
    .pages()
    .filter((each) => each.url().includes('#/task-detail/'))

/**
 * The folder above this one. The program is started from there, since `scripts/run.js` is a
 * relative path.
 */
const checkout = fileURLToPath(new URL('..', import.meta.url))

describe.skipIf(noWindows ?? missingSshHost())('the settings of other machines', { timeout: 1_200_000 }, () => {
  // Does nothing until the screen is open, so that `afterAll` has something to call even if
  // `beforeAll` fails.
  let closeScreen = () => {}
  beforeAll(async () => {
    closeScreen = await openTestScreen()
  })
  afterAll(() => closeScreen())

  test('a host is added with its fingerprint and a key, shown in a window, and removed without a trace', async () => {
    using folder = temporaryFolder()
    await using host = await startSshHost()
    // The agent hangs on this prompt, so its session is still there when the sessions are listed
    // and when the host is removed.
    using agent = scriptedAgent({ prompts: { 'Work on': [{ do: 'hang' }] } })
    // The agent is started on the host, whose user need not be the one who runs the test.
    chmodSync(agent.folder, 0o777)
    const { sshPort, sshUser } = host.config
    // Somebody else's key is there first. The end compares the whole file, so a removal that took
    // more than its own line would fail.
    host.write('.ssh/authorized_keys', 'ssh-ed25519 AAAA someone@else\n')
    const repo = join(host.home, 'repo')
    const { uid } = statSync(host.home)
    // Git runs as the owner of the host's home, so that the repository belongs to the user who
    // signs in. The environment holds nothing but HOME, and the group is taken to have the same
    // number as the user.
    const git = (...args: string[]) =>
      execFileSync('git', args, { cwd: host.home, uid, gid: uid, env: { HOME: host.home } })
    git('init', '-q', repo)
    git('-C', repo, '-c', 'user.name=A', '-c', 'user.email=a@b.c', 'commit', '-q', '--allow-empty', '-m', 'x')
    // It stands in for an editor that people have.
    writeFiles(folder.path, { 'bin/code': `#!/bin/sh\necho "$@" >'${folder.path}/opened'\n` })
    chmodSync(join(folder.path, 'bin/code'), 0o755)
    const dataDir = join(folder.path, 'data')
    const windows = watchProgramWindows(folder.path, dataDir)
    await using _program = await startProgram({
      command: process.execPath,
      args: ['scripts/run.js', 'start', `--user-data-dir=${dataDir}`],
      cwd: checkout,
      env: {
        ...host.clientEnv,
        ...windows.env,
        HOME: host.clientHome,
        PATH: `${folder.path}/bin:${process.env.PATH}`,
      },
    })
    const page = await windows.findMain()
    page.setDefaultTimeout(patiently.timeout)
    const picture = (name: string) => page.screenshot({ path: `.cache/screenshots/hosts-${name}.png` })
    const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
    const type = (name: string, text: string) => page.getByRole('textbox', { name }).fill(text)
    await page.evaluate(`location.hash = '#/settings/remote-environments'`)
    await page.getByText('No machine yet.').waitFor()
    await picture('empty')

    await press('Add machine')
    // Port 1 is one where no SSH server is expected, which leads to the failure page. Two steps
    // forward led there, so it takes two steps back to reach the host field again.
    await type('Host', 'ada@127.0.0.1:1')
    await press('Continue')
    await press('Continue')
    await page.getByRole('heading', { name: 'It didn’t work' }).waitFor()
    await picture('unreachable')
    await press('Back')
    await press('Back')
    await type('Host', `${sshUser}@127.0.0.1:${sshPort}`)
    await picture('identity')
    await press('Continue')
    await page.getByRole('radio', { name: 'With a password' }).check()
    // The fingerprint is confirmed before the password is tried, so the wrong one only shows as an
    // alert after "It matches".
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
    // No fingerprint is confirmed this time: the one accepted in the first attempt still holds.
    await press('Continue')
    await page.getByText('Orvane makes a key for').waitFor()
    await picture('key')
    await press('Set up a key')
    await page.getByText('lets you in').waitFor()
    await picture('done')
    await press('Save and open window')
    await page.getByRole('heading', { name: 'Connection' }).waitFor()
    const remote = await windows.find('http://127.0.0.1:')
    remote.setDefaultTimeout(patiently.timeout)
    // The address is only changed once the window has finished booting.
    await remote.waitForSelector('[data-slot="boot-fallback"]', { state: 'detached' })
    await remote.evaluate(`location.hash = '#/settings/remote-environments'`)
    // The host's SSH port serves as the port to forward, as it is certain that something listens
    // there.
    await remote.getByRole('textbox', { name: 'Port on 127.0.0.1' }).fill(String(sshPort))
    await remote.getByRole('button', { name: 'Forward', exact: true }).click()
    await remote.getByRole('link', { name: 'Open localhost:' }).waitFor()
    await remote.screenshot({ path: '.cache/screenshots/hosts-window.png' })
    await remote.evaluate(`location.hash = '#/'`)
    await addAgent(remote, { name: 'Scripted', ...agent })
    await startTask(remote, { prompt: 'Work on', folder: repo, inPlace: true })
    await remote.getByText('repo').first().click()
    await remote.getByRole('button', { name: 'Open in' }).click()
    await remote.getByRole('menuitem', { name: 'Visual Studio Code' }).click()
    const opened = join(folder.path, 'opened')
    await expect
      .poll(() => existsSync(opened) && readFileSync(opened, 'utf8'))
      .toMatch(/^--remote ssh-remote\+\S+ \S+repo$/m)
    await press('Show')
    await page.getByRole('list', { name: 'Agents on this host' }).getByRole('button').click()
    await picture('sessions')
    // One is the window in which the task was started, the other the one that the click on the
    // session opens.
    await expect.poll(() => findTaskWindows(remote).length, patiently).toBe(2)
    // Reads the folder anew at each call, to compare before and after. A key is two files, the
    // private one and its `.pub`, hence 2 first and none in the end.
    const keys = () => readdirSync(join(host.clientHome, '.ssh')).filter((name) => name.startsWith('id_'))
    expect(keys()).toHaveLength(2)

    await press('Remove 127.0.0.1')
    const dialog = page.getByRole('alertdialog')
    await dialog.getByText('Checking').waitFor({ state: 'detached' })
    await dialog.getByRole('checkbox', { name: 'Uninstall the server' }).check()
    await picture('removal')
    await dialog.getByRole('checkbox', { name: 'End what runs there' }).check()
    await dialog.getByRole('button', { name: 'Remove' }).click()
    await page.getByText('No machine yet.').waitFor()
    await page.getByText('Windows on other machines').last().waitFor()
    await picture('removed')
    // Its window shows this computer again.
    await expect.poll(() => remote.url(), patiently).toContain(localOrigin)
    // Processes take a moment to end, so this is polled. The files are only looked at afterwards.
    await expect.poll(() => host.listProcesses(), patiently).toEqual([])
    expect(readdirSync(host.home)).not.toContain(defaultServerDirName)
    expect(readFileSync(join(host.home, '.ssh/authorized_keys'), 'utf8')).toBe('ssh-ed25519 AAAA someone@else\n')
    expect(keys()).toEqual([])
    // The folder itself stays. That it exists and is empty shows that a fingerprint was kept there
    // and went with the host.
    expect(existsSync(join(dataDir, 'known-hosts'))).toBe(true)
    expect(readdirSync(join(dataDir, 'known-hosts'))).toEqual([])
  })
})
