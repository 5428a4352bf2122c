/*
 * Runs the program as a child process and checks what a person gets from it: an error in a dialog
 * or on the console, an address where no window can open, and windows that survive a killed
 * browser. The tests before the `describe` block use a fresh folder each. The block itself shares
 * one data folder, one window watcher and one screen. Its first test takes that profile through
 * the set-up, and the last one starts on the same profile without doing so again, so their order
 * matters.
 */
import { execFile } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { savedConnectionsKey } from '#common/settings/profile-seed.ts'
import { openAppDatabase } from '#backend/storage/app-database.ts'
import { noWindows, openTestScreen } from '#platform/chromium/testing/test-screen.ts'
import { createLinuxDialogs } from '#platform/desktop/linux-dialogs.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { endProcessesNaming, isProcessAlive, startProgram, waitUntil } from '#test/kit/processes.ts'
import { scriptedAgent } from '#test/kit/scripted-agent.ts'
import { passSetUp } from '#test/kit/set-up.ts'
import { welcomeProfile } from '#test/kit/welcomed-profile.ts'
import { watchProgramWindows } from './testing/program-windows.ts'

const root = fileURLToPath(new URL('../../', import.meta.url))
/** A start by an icon, whose dialogs somebody closes at once. */
async function startByIcon(folder: string, switches: readonly string[], env: NodeJS.ProcessEnv = {}) {
  const [bin, dialog] = [join(folder, 'bin'), join(folder, 'dialog')]
  mkdirSync(bin)
  // Stands in for the dialog program, as its folder comes first in `PATH`. It takes its third
  // argument, cuts off `--text=` and writes the rest to the file `dialog`: `--text=Hello` leaves
  // `Hello` and a newline.
  writeFileSync(join(bin, 'zenity'), '#!/bin/sh\necho "${3#--text=}" >"$HOME/dialog"\n', { mode: 0o755 })
  const args = ['src/main/entry.ts', `--user-data-dir=${join(folder, 'data')}`, ...switches]
  const options = { cwd: root, env: { ...process.env, HOME: folder, PATH: `${bin}:${process.env.PATH}`, ...env } }
  // `execFile` rejects when the program ends with a code other than 0, and the error carries
  // `code` and `stderr`. Returning it as the outcome lets the tests compare both.
  const outcome = await promisify(execFile)(process.execPath, args, options).catch((err: unknown) => err)
  // No file means that no dialog was opened, which the tests see as an empty string.
  return { outcome, dialog: existsSync(dialog) ? readFileSync(dialog, 'utf8') : '' }
}

test.runIf(process.platform === 'linux')('a start by an icon that finds no browser says so and ends', async () => {
  using folder = temporaryFolder()
  const { outcome, dialog } = await startByIcon(folder.path, [], { ORVANE_BROWSER: '/none', DISPLAY: ':none' })
  expect(outcome).toMatchObject({ code: 1 })
  expect(dialog).toContain('Install Chromium')
})

test.runIf(process.platform === 'linux')('where no window can open, each start says where to go on', async () => {
  using folder = temporaryFolder()
  const start = {
    command: process.execPath,
    args: ['src/main/entry.ts', `--user-data-dir=${join(folder.path, 'data')}`],
    cwd: root,
    env: { HOME: folder.path, DISPLAY: undefined, WAYLAND_DISPLAY: undefined, ORVANE_BROWSER: '/none' },
  }
  const address = /http:\/\/\S+bootstrap=\S+/
  await using first = await startProgram(start)
  const given = await first.waitForOutput(address)
  // The first program still runs here with the same data folder, so this start meets a running
  // instance and must still print an address of its own.
  await using second = await startProgram(start)
  const other = await second.waitForOutput(address)
  // Index 0 is the whole matched address. It has to differ from the first one and also answer, so
  // repeating the earlier address would not do.
  expect(other[0]).not.toBe(given[0])
  expect((await fetch(other[0])).status).toBe(200)
})

// Elsewhere a real dialog would wait for somebody.
test.runIf(process.platform === 'linux').for([
  ['cannot be made', { data: 'A file stands here.' }, [], /^Orvane can't write to \S+\. Make \S+data a folder.*\n$/],
  [
    'holds a damaged database',
    { 'data/app.db': 'No database. '.repeat(500) },
    ['--background'],
    /^\S+app\.db is damaged.*\n$/,
  ],
] as const)(
  'a data folder that %s ends the start with one sentence, which a person who sees no console gets in a dialog',
  async ([, files, switches, sentence]) => {
    // In the first case `data` is a file where a folder is needed. In the second, `app.db` holds
    // 6500 bytes of plain text (13 characters, 500 times), which SQLite can't take for a database.
    using folder = temporaryFolder(files)
    const { outcome, dialog } = await startByIcon(folder.path, switches)
    // The patterns are anchored at both ends and `.` matches no line break, so a stack trace or a
    // second line on `stderr` fails the test.
    expect(outcome).toMatchObject({ code: 1, stderr: expect.stringMatching(sentence) })
    // Nobody waits for a start in the background, which other profiles try again and again.
    expect(dialog).toMatch(switches.length > 0 ? /^$/ : sentence)
  },
)

describe.skipIf(noWindows)(`Orvane on the desktop${noWindows ? ` (skipped: ${noWindows})` : ''}`, () => {
  const folder = temporaryFolder()
  const dataDir = join(folder.path, 'data')
  // A second way in, so that the test sees what a person would.
  const windows = watchProgramWindows(folder.path, dataDir, { isNewcomer: true })
  // Does nothing until the screen is open, so that `afterAll` can call it even if `beforeAll`
  // failed.
  let closeScreen = () => {}

  beforeAll(async () => {
    closeScreen = await openTestScreen()
  })
  // The processes go first, as they still use the folder and the screen.
  afterAll(() => {
    endProcessesNaming(folder.path)
    folder.remove()
    closeScreen()
  })

  // Every call names the same data folder, so a call while another program runs meets that one,
  // and a later call finds what it stored.
  const start = () =>
    startProgram({
      command: process.execPath,
      args: ['scripts/run.js', 'start', `--user-data-dir=${dataDir}`],
      cwd: root,
      env: { HOME: folder.path, ...windows.env },
    })
  // Reads the database beside the running program: read-only, and waiting up to five seconds for a
  // lock. The connection closes after each read, and the result is undefined while there is no
  // such row.
  function readStoredWindows() {
    using db = new DatabaseSync(join(dataDir, 'app.db'), { readOnly: true, timeout: 5_000 })
    return db.prepare("SELECT value FROM settings WHERE key = 'window.openWindows'").get()?.value
  }
  const place = (page: Page) => page.evaluate(() => [screenX, screenY, outerWidth, outerHeight].join())

  test('a window outlives its browser, comes back where it was, and there is only one of it', async () => {
    await using first = await start()
    const page = await windows.findMain()
    await passSetUp(page)
    const window = await page.context().newCDPSession(page)
    const { windowId } = await window.send('Browser.getWindowForTarget')
    await window.send('Browser.setWindowBounds', { windowId, bounds: { left: 40, top: 50, width: 800, height: 600 } })
    await page.evaluate(() => (location.hash = '#/session/none'))
    // The record is written when the window has come to rest.
    await page.mouse.move(50, 50)
    // Two lookaheads from the same place let the session and the width stand in either order. The
    // test has to wait for this record, because the third start below can learn of the window only
    // from the data folder.
    await expect.poll(readStoredWindows).toMatch(/(?=.*session=none)(?=.*"width":800)/)

    await using second = await start()
    expect(await second.exited).toMatchObject({ code: 0 })
    expect(second.output).toContain('already running')

    const { processInfo } = await (
      await page.context().browser()!.newBrowserCDPSession()
    ).send('SystemInfo.getProcessInfo')
    // The entry of type `browser` is the main process, whose end takes all windows with it.
    // SIGKILL gives it no chance to save or to say goodbye.
    const browserPid = processInfo.find(({ type }) => type === 'browser')!.id
    // The old window is forgotten before the kill, since the next `findMain` has to find the one
    // opened in its place.
    windows.forget()
    process.kill(browserPid, 'SIGKILL')
    const revived = await windows.findMain()
    expect([await place(revived), new URL(revived.url()).hash]).toEqual(['40,50,800,600', '#/dashboard?session=none'])

    windows.forget()
    await first.kill()
    await waitUntil(async () => !(await isProcessAlive(browserPid)), { what: 'the browser to end' })
    await using third = await start()
    const restored = await windows.findMain()
    expect([await place(restored), new URL(restored.url()).hash]).toEqual(['40,50,800,600', '#/dashboard?session=none'])

    // The delay lets `evaluate` return before its own page goes away. As this is the last window,
    // closing it must also end the program.
    await restored.evaluate('setTimeout(() => __native.window.close(), 50)')
    expect(await third.exited).toMatchObject({ code: 0 })
  }, 300_000)

  test.skipIf(process.platform === 'win32')(
    "a window that opens on another machine signs in with the SSH agent that the person's shell names",
    async () => {
      // Some shells take their time.
      const startUp = 'sleep 3; export SSH_AUTH_SOCK=/own-agent PATH="$HOME/../bin:$PATH"\n'
      // `HOME` will be `home` in this folder, so `$HOME/../bin` is the `bin` beside it, and both
      // bash and zsh find a start-up file as login shells. The `ssh` made here notes the agent it
      // was given and exits with 255, the code by which ssh reports an error of its own.
      using own = temporaryFolder({
        'home/.bash_profile': startUp,
        'home/.zprofile': startUp,
        'bin/ssh': '#!/bin/sh\necho "agent: $SSH_AUTH_SOCK" >>"$HOME/asked"; exit 255\n',
      })
      const [home, data, bin] = ['home', 'data', 'bin'].map((name) => join(own.path, name)) as [string, string, string]
      // The system runs the script only if it is marked as executable.
      chmodSync(join(bin, 'ssh'), 0o755)
      welcomeProfile(data)
      // The connection is stored, and the database closed, before the program starts. Names under
      // `.invalid` are reserved and never resolve.
      const db = openAppDatabase(join(data, 'app.db'))
      db.setSetting(
        savedConnectionsKey,
        JSON.stringify([{ id: 'box', name: 'Box', type: 'ssh', sshHost: 'box.invalid' }]),
      )
      db.close()
      // `SSH_AUTH_SOCK` is taken out of the environment, so `/own-agent` can come only from the
      // shell's start-up file.
      await using _program = await startProgram({
        command: process.execPath,
        args: ['scripts/run.js', 'start', `--user-data-dir=${data}`],
        cwd: root,
        env: {
          ...windows.env,
          HOME: home,
          PATH: `${bin}:${process.env.PATH}`,
          SSH_AUTH_SOCK: undefined,
          ORVANE_DEV_REMOTE: 'box',
        },
      })
      const asked = join(home, 'asked')
      await waitUntil(() => existsSync(asked), { what: 'ssh to be started', timeoutMs: 120_000 })
      // The pattern is anchored at the start of the file, so the very first ssh must already have
      // had the agent. One started before the slow shell was done would have left an empty name
      // there.
      expect(readFileSync(asked, 'utf8')).toMatch(/^agent: \/own-agent\n/)
    },
    150_000,
  )

  // With a program for dialogs, the desktop itself would ask.
  test.skipIf(createLinuxDialogs() || process.platform !== 'linux')(
    'closing the last window asks while an agent works, and the agent runs on',
    async () => {
      // The agent hangs on the prompt `Work`, so its session stays unfinished for the whole test.
      using agent = scriptedAgent({ prompts: { Work: [{ do: 'hang' }] } })
      windows.forget()
      await using program = await start()
      const page = await windows.findMain()
      // Builds the call as source text for the page: `invoke('a', 1)` evaluates
      // `__ipc.invoke(...["a",1])`. The arguments must therefore survive JSON.
      const invoke = (...args: unknown[]) => page.evaluate(`__ipc.invoke(...${JSON.stringify(args)})`)
      const { command, args } = agent
      const agents = [{ id: 'a', name: 'Scripted', command, args, env: {}, kind: 'acp' }]
      // The agent has to be known and its folder trusted before the session starts. `custom:a`
      // below refers to the `id` given here.
      await invoke('app.setSetting', customAgentsKey, JSON.stringify(agents))
      await invoke('app.addTrustedFolder', agent.folder)
      await invoke('agent.startSession', { adapterId: 'custom:a', worktreePath: agent.folder, initialPrompt: 'Work' })
      const { pid } = await waitUntil(() => agent.received('session/prompt')[0], { what: 'the prompt' })

      // Otherwise Playwright answers the browser's own question before Orvane does.
      page.on('dialog', () => {})
      // The person's own close is asked about while the window is there, once the page knows of the work.
      const isHeld = () => page.evaluate(() => !dispatchEvent(new Event('beforeunload', { cancelable: true })))
      // `dispatchEvent` returns false once a listener has cancelled the event, so `isHeld` is true
      // when the page would stop a close.
      await waitUntil(isHeld, { what: 'the hold on the window' })
      // The wait for `load` is set up along with the reload, so the event can't be missed, and the
      // timeout lets `evaluate` return before the page is replaced.
      await Promise.all([page.waitForEvent('load'), page.evaluate(() => void setTimeout(() => location.reload()))])
      await waitUntil(isHeld, { what: 'the hold on the page that was loaded anew' })
      // A page that is only starting leaves the question to the desktop.
      await page.waitForSelector('[data-app-shell]')
      const inWindow = page.getByRole('alertdialog', { name: 'Quit Orvane?' })
      // The second close comes while the question is already open. It must neither close the
      // window nor remove the question.
      for (const _press of ['once', 'again']) {
        await page.close({ runBeforeUnload: true })
        await inWindow.getByText('1 session isn’t finished.').waitFor()
      }
      await inWindow.getByRole('button', { name: 'Cancel' }).click()
      await inWindow.waitFor({ state: 'detached' })

      const closeAndAnswer = async (button: string) => {
        // Without `runBeforeUnload` the page is closed without being asked, so the question has to
        // come in a window of its own. Its button is clicked with a delay, because the click
        // closes the page that `evaluate` runs in.
        await (await windows.find('/index.html')).close()
        const question = await windows.find('//message-')
        await question.getByText('1 session isn’t finished.').waitFor()
        await question
          .getByRole('button', { name: button })
          .evaluate((it: HTMLElement) => void setTimeout(() => it.click(), 50))
      }
      // After `Cancel` there must be a main window again, as the second call looks for one to
      // close.
      await closeAndAnswer('Cancel')
      await closeAndAnswer('Quit Orvane')
      // The program has ended with code 0, yet the agent's process is still alive.
      expect([await program.exited, await isProcessAlive(pid)]).toMatchObject([{ code: 0 }, true])
    },
    300_000,
  )
})
