/*
 * Runs the real program with a real browser and checks how instances of several profiles live and
 * end together. Each test gets a temporary home, starts the default profile's instance with
 * `start`, and reaches the pages of any instance through `findPage`, which connects to the browser
 * of that instance's data folder. Requests go through the page's own bridge, by `call` or
 * `__ipc.invoke`, so they take the same way as those of the interface. Scripted agents that never
 * finish stand for work in progress, and their process ids show what outlives a window, an
 * instance or a profile.
 */
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium, type Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { ProfileRecord, ProfilesSnapshot } from '#contract/desktop-channels/profiles.ts'
import { findBrowser } from '#platform/chromium/find-browser.ts'
import { noWindows, openTestScreen } from '#platform/chromium/testing/test-screen.ts'
import { createLinuxDialogs } from '#platform/desktop/linux-dialogs.ts'
import { localOrigin } from '#platform/shell.ts'
import { isInstanceRunning } from '#platform/single-instance.ts'
import { attendPages } from '#test/kit/browser.ts'
import { temporaryFolder, type TemporaryFolder } from '#test/kit/folders.ts'
import { endProcessesNaming, isProcessAlive, startProgram, waitUntil } from '#test/kit/processes.ts'
import { welcomeProfile } from '#test/kit/welcomed-profile.ts'
import { scriptedAgent } from '#test/kit/scripted-agent.ts'
import { readProfilesState } from './state/profiles-state.ts'

/**
 * Three folders up from this one is the top of the sources, where `scripts/run.js` is found.
 */
const checkout = fileURLToPath(new URL('../../../', import.meta.url))
/** The first start after a change of the sources builds them. */
const buildMs = 120_000

// The limit for a test is well above `buildMs`, so a page that never appears fails with the name
// of what was awaited.
describe.skipIf(noWindows)('the profiles of a computer', { timeout: 300_000 }, () => {
  // Does nothing until the screen is open, so that `afterAll` can call it even when opening
  // failed.
  let closeScreen = () => {}
  beforeAll(async () => {
    closeScreen = await openTestScreen()
  })
  afterAll(() => closeScreen())

  // Set anew before each test; the helpers below read them when called, so they must not be used
  // outside a test.
  let home: TemporaryFolder
  let dataDir: string
  let root: string
  let browserFile: string
  // Profiles that a failed test leaves open would take part in the next one.
  beforeEach(() => {
    home = temporaryFolder()
    dataDir = join(home.path, 'data')
    root = join(dataDir, 'profiles')
    browserFile = join(home.path, 'browser')
    welcomeProfile(dataDir)
    // Stands in for the browser and adds a debugging port. Port 0 lets each browser pick a free
    // one, so several instances can run side by side; the browser writes its choice to
    // `DevToolsActivePort` in its own folder.
    writeFileSync(browserFile, `#!/bin/sh\nexec ${findBrowser()} --remote-debugging-port=0 "$@"\n`)
    chmodSync(browserFile, 0o755)
  })
  afterEach(() => {
    // Goes before the removal, as processes still running could write to the folder again. They
    // are found by the home's path, which their command lines contain.
    endProcessesNaming(home.path)
    home.remove()
  })

  const start = (...args: string[]) =>
    startProgram({
      command: process.execPath,
      args: ['scripts/run.js', 'start', `--user-data-dir=${dataDir}`, ...args],
      cwd: checkout,
      env: { HOME: home.path, ORVANE_BROWSER: browserFile },
    })
  /** A page of the instance that uses the folder, whose browser ends with its last window and may be a new one by now. */
  const findPage = async (folder: string, part = `${localOrigin}/index.html`): Promise<Page> => {
    const findBrowserOfPage = async () => {
      // The first line of the file is the port. It is read again on every attempt, because a new
      // browser in the same folder picks another one.
      const [port] = readFileSync(join(folder, 'browser/DevToolsActivePort'), 'utf8').split('\n')
      const address = `http://127.0.0.1:${port}`
      return (await (await fetch(`${address}/json`)).text()).includes(part) && address
    }
    // A missing file or a refused connection only means that the browser isn't up yet, so both
    // count as another failed attempt.
    const address = await waitUntil(() => findBrowserOfPage().catch(() => null), { what: part, timeoutMs: buildMs })
    const [context] = (await chromium.connectOverCDP(address)).contexts()
    attendPages(context!)
    // The browser listing the address doesn't mean that the connected context has the page
    // already.
    const page = await waitUntil(() => context!.pages().find((each) => each.url().includes(part)), { what: part })
    // Until the fallback is gone, the page's own content isn't there to be clicked.
    await page.waitForSelector('[data-slot="boot-fallback"]', { state: 'detached' })
    return page
  }
  // Arguments travel as JSON inside a script, so they have to be plain data; an undefined among
  // them arrives as null.
  const call = <Answer>(page: Page, member: string, ...args: unknown[]) =>
    page.evaluate(`__native.profiles.${member}(...${JSON.stringify(args)})`) as Promise<Answer>

  /** Answers the process of an agent that works on in the profile of the page. */
  const startWork = async (page: Page, agent: ReturnType<typeof scriptedAgent>): Promise<number> => {
    const invoke = (...args: unknown[]) => page.evaluate(`__ipc.invoke(...${JSON.stringify(args)})`)
    const agents = [{ id: 'a', name: 'Scripted', command: agent.command, args: agent.args, env: {}, kind: 'acp' }]
    // The setting's value is itself JSON text, hence the list is stringified here and once more by
    // `invoke`.
    await invoke('app.setSetting', customAgentsKey, JSON.stringify(agents))
    await invoke('app.addTrustedFolder', agent.folder)
    await invoke('agent.startSession', { adapterId: 'custom:a', worktreePath: agent.folder, initialPrompt: 'hang' })
    // Once the prompt has arrived the agent is surely at work, and the record of it names the
    // process.
    return (await waitUntil(() => agent.received('session/prompt')[0], { what: 'the agent to work' })).pid
  }

  // With a program for dialogs, the desktop itself would ask.
  test.skipIf(createLinuxDialogs())(
    'a copy opens in an instance of its own, and takes its agents along when it is deleted',
    async () => {
      await using program = await start()
      const page = await findPage(dataDir)
      const repo = join(home.path, 'repo')
      // An empty `.git` folder is all the repository that this test sets up.
      mkdirSync(join(repo, '.git'), { recursive: true })
      // One setting and one repository that the copy should take over, and an agent whose
      // environment holds a secret that it must not.
      await page.evaluate(
        `Promise.all([
        __ipc.invoke('app.setSetting', 'themeMode', 'dark'),
        __ipc.invoke('app.setSetting', '${customAgentsKey}', '[{"env":{"KEY":"secret"}}]'),
        __ipc.invoke('app.addRepo', { path: '${repo}', customName: 'Mine' }),
      ])`,
      )
      // Null names the default profile as the one to copy.
      const from = { kind: 'copy', profileId: null }
      await page.evaluate(`location.hash = '#/settings/profiles'`)
      await page.getByRole('button', { name: 'Add profile…' }).click()
      await page.getByRole('textbox', { name: 'Name' }).fill('Work')
      await page.getByRole('radio', { name: 'Blue' }).check({ force: true })
      await page.getByRole('button', { name: 'Create profile' }).click()
      await page.getByRole('button', { name: 'Change Work' }).waitFor()
      await page.screenshot({ path: '.cache/screenshots/profiles.png' })
      const [work] = (await call<ProfilesSnapshot>(page, 'state')).entries as [ProfileRecord]
      // Differs from "Work" only in case and a trailing space, and still counts as the same name.
      // "Default" is refused as well, though no entry of the list has it.
      await expect(call(page, 'create', { name: 'work ', color: null, from })).rejects.toThrow('Another profile has')
      await expect(call(page, 'create', { name: 'Default', color: null, from })).rejects.toThrow('Another profile has')
      // The two refused attempts have left no folders behind.
      expect(new Set(readdirSync(root))).toEqual(new Set(['profiles.json', work.id]))

      const folder = join(root, work.id)
      // Nothing here calls `open`: submitting the form was enough to start the new profile.
      const second = await findPage(folder)
      await second.getByRole('button', { name: 'Profile Work' }).click()
      await second.getByRole('menuitem', { name: 'Open Default' }).waitFor()
      await second.screenshot({ path: '.cache/screenshots/profiles-menu.png' })
      await second.keyboard.press('Escape')
      // The default profile runs too, yet `running` holds just the other one; the match would fail
      // on an extra element.
      expect(await call<ProfilesSnapshot>(second, 'state')).toMatchObject({ current: work.id, running: [work.id] })
      const settings = (await second.evaluate(`__ipc.invoke('app.getSettings')`)) as { key: string; value: string }[]
      // The theme is copied, while the tasks folder is the profile's own, with its name in the
      // path.
      expect(Object.fromEntries(settings.map(({ key, value }) => [key, value]))).toMatchObject({
        themeMode: 'dark',
        defaultTasksRoot: JSON.stringify(join(home.path, 'orvane-work/tasks')),
      })
      expect(JSON.stringify(settings)).not.toContain('secret')
      // Polled, since the repositories may turn up only after the page has loaded.
      await expect
        .poll(() => second.evaluate(`__ipc.invoke('app.getRepos')`))
        .toMatchObject([{ path: repo, customName: 'Mine' }])
      // The seed is gone once the new instance is done with it.
      await expect.poll(() => existsSync(join(folder, 'profile-seed.json'))).toBe(false)

      using agent = scriptedAgent({ prompts: { Work: [{ do: 'hang' }] } })
      const { command, args } = agent
      const agents = [{ id: 'a', name: 'Scripted', command, args, env: {}, kind: 'acp' }]
      const session = { adapterId: 'custom:a', worktreePath: agent.folder, initialPrompt: 'Work' }
      // Stringified twice: the inner call makes the text that is stored, the outer one turns that
      // text into a literal of the script.
      await second.evaluate(`__ipc.invoke('app.setSetting', '${customAgentsKey}', ${JSON.stringify(JSON.stringify(agents))})
      .then(() => __ipc.invoke('app.addTrustedFolder', ${JSON.stringify(agent.folder)}))
      .then(() => __ipc.invoke('agent.startSession', ${JSON.stringify(session)}))`)
      const { pid } = await waitUntil(() => agent.received('session/prompt')[0], { what: 'the prompt' })

      // Another start asks the profile to go, and its person wants to stay.
      await Promise.all([
        expect(call(page, 'delete', work.id, { deleteFolders: true })).rejects.toThrow('still running'),
        second.getByRole('alertdialog').getByRole('button', { name: 'Cancel' }).click(),
      ])
      // Declining leaves everything as it was, the agent included.
      expect([isInstanceRunning(folder), await isProcessAlive(pid)]).toEqual([true, true])

      // Agents outlive their profile's instance, and would outlive its data.
      await second.close()
      // With the window closed, the question comes in a page of its own, which may belong to a new
      // browser.
      const question = await findPage(folder, '//message-')
      // The click is put off by 50 ms so that `evaluate` can return first; a click at once could
      // close the page under it and make the call fail.
      await question
        .getByRole('button', { name: 'Quit Orvane' })
        .evaluate((it: HTMLElement) => void setTimeout(() => it.click(), 50))
      await waitUntil(() => !isInstanceRunning(folder), { what: 'the second instance to end' })
      expect(await isProcessAlive(pid)).toBe(true)
      // The first instance learns of the end a little later, from its watcher or its regular
      // check.
      await expect.poll(() => call<ProfilesSnapshot>(page, 'state')).toMatchObject({ running: [] })

      await call(page, 'delete', work.id, { deleteFolders: true })
      // Nobody else ends this agent, which has outlived its instance: the deletion has to.
      await waitUntil(async () => !(await isProcessAlive(pid)), { what: 'the agent to end' })
      // With `deleteFolders`, the tasks folder in the home goes as well as the data, and only the
      // state file stays.
      expect([readdirSync(root), existsSync(join(home.path, 'orvane-work'))]).toEqual([['profiles.json'], false])
      expect(readProfilesState(root).profiles).toEqual([])
      await program.kill()
    },
  )

  test('the default profile stays for the others, and ends after them', async () => {
    await using program = await start()
    const page = await findPage(dataDir)
    const from = { kind: 'empty' }
    // Created at the same time, so both have to survive in the one state file. The answers keep
    // the order of the names.
    const [side, gone] = await Promise.all(
      ['Side', 'Gone'].map((name) => call<ProfileRecord>(page, 'create', { name, color: null, from })),
    )
    await call(page, 'open', side!.id)
    const second = await findPage(join(root, side!.id))
    await page.close()
    await waitUntil(() => page.isClosed(), { what: 'the first window to close' })

    // Without a window, it still does what only it may do.
    await call(second, 'delete', gone!.id)
    // Needs no polling: `delete` answers only after the entry is gone and the snapshot refreshed.
    expect((await call<ProfilesSnapshot>(second, 'state')).entries).toMatchObject([{ id: side!.id }])
    // Null asks for the default profile, whose instance still runs but has no window.
    await call(second, 'open', null)
    const back = await findPage(dataDir)
    await back.waitForSelector('[data-app-shell]')
    // Matches "Error" and "error" alike.
    expect(program.output).not.toContain('rror')

    await back.close()
    await second.close()
    // The process started first is that of the default profile, and it ends properly once the last
    // window of either is closed.
    expect(await program.exited).toMatchObject({ code: 0 })
  })

  test('the last window of all asks about what works in the default profile, which has none any more', async () => {
    await using program = await start()
    const page = await findPage(dataDir)
    const other = await call<ProfileRecord>(page, 'create', { name: 'Other', color: null, from: { kind: 'empty' } })
    await call(page, 'open', other.id)
    const second = await findPage(join(root, other.id))
    using agent = scriptedAgent()
    // The work belongs to the default profile, while the question about it will have to appear in
    // the other one's window.
    const pid = await startWork(page, agent)
    await page.close()

    // Otherwise Playwright answers the browser's own question before Orvane does.
    second.on('dialog', () => {})
    // `dispatchEvent` answers false when a listener prevented the event, so true here means that
    // closing would be held up.
    const isHeld = () => second.evaluate(() => !dispatchEvent(new Event('beforeunload', { cancelable: true })))
    await waitUntil(isHeld, { what: 'the hold on the last window' })
    const question = second.getByRole('alertdialog', { name: 'Quit Orvane?' })
    // The first round shows that declining keeps the window, which the second round then closes
    // for good.
    for (const button of ['Cancel', 'Quit Orvane']) {
      // Without this option Playwright would close the page past its `beforeunload` listeners, and
      // nobody would be asked.
      await second.close({ runBeforeUnload: true })
      await question.getByText('1 session isn’t finished.').waitFor()
      await question
        .getByRole('button', { name: button })
        .evaluate((it: HTMLElement) => void setTimeout(() => it.click(), 50))
      // Otherwise the second round could find the question of the first one still on its way out.
      if (button === 'Cancel') await question.waitFor({ state: 'detached' })
    }
    // Quitting ends the instances but not the agent.
    expect([await program.exited, await isProcessAlive(pid)]).toMatchObject([{ code: 0 }, true])
    expect(isInstanceRunning(join(root, other.id))).toBe(false)
  })

  test('a start that asks for one thing does that and no more', async () => {
    // Nothing is running yet, so there is nothing to quit, and the start must end without becoming
    // an instance that stays.
    await using early = await start('--quit=self')
    expect(await early.exited).toMatchObject({ code: 0 })

    await using program = await start('--open-launcher')
    const launcher = await findPage(dataDir, '?mode=launcher')
    // The launcher is the only page: no main window came with it.
    expect(launcher.context().pages()).toHaveLength(1)
    // Now an instance is there, and both it and the start that asked for the quit end normally.
    await using late = await start('--quit=self')
    expect(await Promise.all([late.exited, program.exited])).toMatchObject([{ code: 0 }, { code: 0 }])
  })

  test('whoever quits the default profile is told that the others go with it', async () => {
    await using program = await start()
    const page = await findPage(dataDir)
    const other = await call<ProfileRecord>(page, 'create', { name: 'Other', color: null, from: { kind: 'empty' } })
    await call(page, 'open', other.id)
    // Waits until the other profile is really up, as the question names it only if it runs.
    await findPage(join(root, other.id))

    // This start can't end before the question is answered, so its exit is awaited further down.
    await using quit = await start('--quit=self')
    const question = page.getByRole('alertdialog')
    await question.getByText('This also quits the profile Other.').waitFor()
    await question
      .getByRole('button', { name: 'Quit all' })
      .evaluate((it: HTMLElement) => void setTimeout(() => it.click(), 50))
    expect(await Promise.all([quit.exited, program.exited])).toMatchObject([{ code: 0 }, { code: 0 }])
    expect(isInstanceRunning(join(root, other.id))).toBe(false)
  })

  test.each(['Ctrl+C', '--end'])('%s ends the other profiles too, which would start Orvane again', async (way) => {
    await using program = await start()
    const page = await findPage(dataDir)
    const other = await call<ProfileRecord>(page, 'create', { name: 'Other', color: null, from: { kind: 'empty' } })
    await call(page, 'open', other.id)
    const second = await findPage(join(root, other.id))
    using agent = scriptedAgent()
    // Whoever quits would be asked about it.
    await startWork(second, agent)

    // One way is a signal to the process itself, the other a second start that passes the wish on.
    if (way === 'Ctrl+C') program.signal('SIGINT')
    else await (await start(way)).exited
    expect(await program.exited).toMatchObject({ code: 0 })
    // The other profile is a process of its own and may end a little after the first.
    await waitUntil(() => !isInstanceRunning(join(root, other.id)), { what: 'the other profile to end' })
  })
})
