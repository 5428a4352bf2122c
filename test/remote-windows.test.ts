/*
 * Starts the desktop program with a home and data folder of its own, and drives its windows
 * against an SSH host that is started for the test. A scripted agent on that host pauses until the
 * test writes a file into the host's home, which lets its next words come while a connection or a
 * server is gone. Windows of the host are recognised by the origin of its first page, which has to
 * stay the same to the end. Each step relies on what earlier ones left behind: the theme, drafts,
 * conversation, branch and saved windows.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { WindowConnectionState } from '#common/remote/window-connection-state.ts'
import { noWindows, openTestScreen } from '#platform/chromium/testing/test-screen.ts'
import { watchProgramWindows } from '#main/testing/program-windows.ts'
import { temporaryFolder, writeFiles } from './kit/folders.ts'
import { endProcessesNaming, isProcessAlive, startProgram, waitUntil } from './kit/processes.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { missingSshHost, startSshHost, type SshHost } from './kit/ssh-host.ts'
import { addAgent, startTask } from './kit/start-screen.ts'

const root = fileURLToPath(new URL('..', import.meta.url))
const patiently = { timeout: 120_000 }
const pictures = process.env.ORVANE_PICTURES

/** A page that gives way to another answers nothing. */
const readState = (page: Page) =>
  page
    .evaluate<Partial<WindowConnectionState>>('__native.remote.getState()')
    .catch((): Partial<WindowConnectionState> => ({ serverAction: { kind: 'update', startedHere: true } }))

/** The browser opens windows of its own for questions that no page may answer. */
const findAsking = (page: Page, button: string) =>
  waitUntil(
    async () => {
      for (const each of page.context().pages()) {
        // A window can close between being listed and being looked at. Such an error counts as not
        // visible, and the next round lists the pages anew.
        const found = each.getByRole('button', { name: button, exact: true })
        if (await found.isVisible().catch(() => false)) return { page: each, button: found }
      }
      return undefined
    },
    { what: button, timeoutMs: patiently.timeout },
  )

const themeText = (canvas: string) =>
  JSON.stringify({
    schemaVersion: 2,
    name: 'Harbor',
    themes: [{ id: 'harbor', name: 'Harbor', extends: 'dark', colors: { 'surface-canvas': canvas } }],
  })

/** For whoever looks at what the story shows. */
const picture = async (page: Page, name: string) => {
  if (pictures) await page.screenshot({ path: join(pictures, `${name}.png`) })
}

/** A repository in the host's home, with the remote that it was cloned from. Answers git, as the account runs it there. */
function cloneOnHost(host: SshHost): (...args: string[]) => string {
  const { home } = host
  // Git runs as the owner of the home, so that the files belong to the host's account. Git refuses
  // to work in a repository that belongs to someone else.
  const { uid, gid } = statSync(home)
  const git = (...args: string[]) =>
    execFileSync('git', args, { cwd: home, uid, gid, env: { PATH: process.env.PATH, HOME: home }, encoding: 'utf8' })
  // With HOME set to the host's home, git takes the author from here. The log of the published
  // branch is later expected to name Tester.
  host.write('.gitconfig', '[user]\n\tname = Tester\n\temail = tester@example.com\n')
  git('init', '--quiet', '--bare', '--initial-branch=main', 'remote.git')
  git('clone', '--quiet', 'remote.git', 'shop')
  host.write('shop/cart.js', 'export const total = 1\n', 0o644)
  git('-C', 'shop', 'add', '.')
  git('-C', 'shop', 'commit', '--quiet', '-m', 'First commit')
  // Without this push there would be no `origin/main` for the review to count from when it says
  // that one commit is ahead.
  git('-C', 'shop', 'push', '--quiet', 'origin', 'main')
  return git
}

/** What a person does with the change of an agent, from reading it to its remote. */
async function commitAndPublish(page: Page): Promise<void> {
  // The agent's edit turned `total = 1` into `total = 2`, and the review has to show that line
  // before anything is committed.
  await page.getByRole('treeitem', { name: /^cart\.js/ }).click()
  const review = page.getByRole('dialog')
  await review.locator('[data-line]', { hasText: 'total = 2' }).waitFor()
  await review.getByRole('button', { name: 'Commit…' }).click()
  await review.getByLabel('Commit message').fill('Count to two')
  // The agent only wrote the file and staged nothing, so the commit needs this box to have any
  // content.
  await review.getByRole('checkbox', { name: 'Stage all changes' }).click()
  await review.getByLabel('Commit message').press('Control+Enter')
  await review.getByText('1 commit ahead of origin/main').waitFor()
  await picture(page, 'committed')
  await review.getByRole('button', { name: 'Close', exact: true }).click()
  const branch = page.getByRole('region', { name: 'Branch status' })
  await branch.getByRole('button', { name: 'Publish', exact: true }).click()
  // The branch has its name from the task's prompt: `first the line` became `first-the-line`.
  await branch.getByText('origin/first-the-line').waitFor()
  await picture(page, 'published')
}

// The SSH host is looked for only if `noWindows` is null or undefined. Any other value decides by
// itself, since `??` doesn't go on after `false`.
describe.skipIf(noWindows ?? missingSshHost())('windows on another machine', () => {
  const folder = temporaryFolder()
  const dataDir = join(folder.path, 'data')
  const windows = watchProgramWindows(folder.path, dataDir)
  // Does nothing until the screen is open, so that the clean-up can call it even if opening
  // failed.
  let closeScreen = () => {}
  beforeAll(async () => {
    closeScreen = await openTestScreen()
  })
  afterAll(() => {
    // Processes are found by the folder's path in their command, and have to end before the folder
    // in which they work is removed.
    endProcessesNaming(folder.path)
    folder.remove()
    closeScreen()
  })

  test(
    'two windows follow their host through a lost connection and a new server, and come back at the next start',
    { timeout: 1_200_000 },
    async () => {
      // The space in the home's name goes into every path below it, so a command that forgets to
      // quote one fails here.
      await using host = await startSshHost({ homeName: 'a tester' })
      const goesOn = (name: string) => join(host.home, name)
      // The steps of a prompt run in order. In the first, nothing is edited before the permission
      // is given, and after `Before,` the agent stands still until the file `line` exists.
      using agent = scriptedAgent({
        prompts: {
          'first the line': [
            { do: 'tool', call: { title: 'npm test', kind: 'execute' }, permission: {} },
            { do: 'edit', path: 'cart.js', text: 'export const total = 2\n' },
            { do: 'say', text: 'Before,' },
            { do: 'wait-for-file', path: goesOn('line') },
            { do: 'say', text: ' and after the line.' },
          ],
          'then the server': [
            { do: 'say', text: 'Still here,' },
            { do: 'wait-for-file', path: goesOn('server') },
            { do: 'say', text: ' whoever serves me.' },
          ],
        },
      })
      // The host's account runs the agent, and it need not be the one that runs the tests and owns
      // this folder.
      chmodSync(agent.folder, 0o777)
      const { LD_PRELOAD, NSS_WRAPPER_PASSWD, NSS_WRAPPER_GROUP } = host.clientEnv
      const login = '{"tokens":"mine"}'
      // The program gets this folder as its HOME, so this is the person's own login there. The
      // same text must later be found in the host's home.
      writeFiles(folder.path, { '.codex/auth.json': login })
      // Called twice with the same home and data folder, so the second start finds the windows
      // that the first one left.
      const start = () =>
        startProgram({
          command: process.execPath,
          args: ['scripts/run.js', 'start', `--user-data-dir=${dataDir}`],
          cwd: root,
          env: { HOME: folder.path, LD_PRELOAD, NSS_WRAPPER_PASSWD, NSS_WRAPPER_GROUP, ...windows.env },
        })
      await using program = await start()
      const local = await windows.findMain()
      local.setDefaultTimeout(patiently.timeout)
      await local.evaluate(`__native.remote.save(${JSON.stringify(host.config)})`)

      // The first install packs the server, and asks for the password once.
      const opening = local.evaluate(`__native.remote.openTargetWindow(${JSON.stringify(host.config)})`)
      const password = local.getByRole('textbox', { name: 'Password' })
      await password.waitFor()
      await picture(local, 'password')
      await password.fill(host.password)
      await local.keyboard.press('Enter')
      await local.waitForTimeout(1500)
      await picture(local, 'connecting')
      // Awaited only here, because the call is still pending while the password is asked for.
      // Waiting for it any earlier would block the very step that lets it finish.
      await opening
      const page = await windows.find('http://127.0.0.1:')
      page.setDefaultTimeout(patiently.timeout)
      await page.waitForSelector('[data-app-shell]')
      await picture(page, 'host')
      // Kept to tell the host's windows from others, and to check that a new server and even a new
      // start of the program come back at the same address.
      const { origin } = new URL(page.url())

      // The host gets the person's login once they agree, and this computer the host's themes, which it follows.
      await page.evaluate('void (window.sharing = __native.remote.importCodexLogin())')
      const question = await findAsking(page, 'Share sign-in')
      await picture(question.page, 'share-login')
      await question.button.click()
      // The call was parked on `window` with `void`, so that the test could answer the question in
      // between. Its end is awaited here, before the copied file is read.
      await page.evaluate('window.sharing')
      expect(readFileSync(join(host.home, '.codex/auth.json'), 'utf8')).toBe(login)
      const copiedTheme = () => readFileSync(join(dataDir, 'themes/harbor.json'), 'utf8')
      await page.evaluate('location.hash = "/settings/appearance"')
      await page.getByText('Put a theme file into').waitFor()
      host.write('.orvane-server/data/themes/harbor.json', themeText('#0b2239'))
      await page.getByRole('region', { name: 'Test host' }).getByRole('button', { name: 'Install' }).click()
      await expect.poll(copiedTheme, patiently).toBe(themeText('#0b2239'))
      await picture(page, 'themes')
      // Nobody presses Install again. The new colour has to arrive on this computer by itself,
      // which is what following means here.
      host.write('.orvane-server/data/themes/harbor.json', themeText('#2a0b39'))
      await expect.poll(copiedTheme, patiently).toBe(themeText('#2a0b39'))
      await page.evaluate('location.hash = "/dashboard"')

      await addAgent(page, { name: 'Scripted', ...agent })
      const git = cloneOnHost(host)
      await startTask(page, { folder: join(host.home, 'shop'), prompt: 'first the line' })
      await page.getByRole('button', { name: 'Allow', exact: true }).first().click()
      const talk = (each: Page) => each.getByRole('region', { name: 'Conversation' })
      await talk(page).getByText('Before,', { exact: true }).waitFor()

      // A link that names the host leads there from a window of this computer.
      const taskRoute = new URL(page.url()).hash
      const taskLink = `orvane://task/${/task-detail\/([^?/]+)/.exec(taskRoute)![1]}?host=ssh-remote%2B${host.user}%40127.0.0.1`
      const followLink = (from: Page) => from.evaluate(`__native.protocol.openLink('${taskLink}')`)
      // The window leaves the task first, so that seeing the conversation again can only come from
      // the link.
      await page.evaluate(`location.hash = '#/dashboard'`)
      await followLink(local)
      await talk(page).getByText('Before,', { exact: true }).waitFor()

      await page.evaluate(
        `__native.remote.openTaskWindow({ taskId: location.hash.match(/task-detail\\/([^?/]+)/)[1] })`,
      )
      const pages = page.context().pages()
      // The new window is the one that isn't `page` but has the host's origin. The program's local
      // window shares the browser context and must not be taken for it.
      const other = await waitUntil(
        () =>
          page
            .context()
            .pages()
            .find((each) => each !== page && each.url().startsWith(origin)),
        {
          what: `a second window (${pages.length})`,
        },
      )
      other.setDefaultTimeout(patiently.timeout)
      await talk(other).getByText('Before,', { exact: true }).waitFor()
      // The second window came without another password, and no sign-in was tried in vain.
      expect(host.signIns()).toMatchObject({ failed: 0 })
      const draft = other.getByRole('textbox', { name: 'Prompt' })
      // Typed but never sent. The text has to outlive both the lost connection and the restart of
      // the server.
      await draft.fill('A thought that is not sent yet')
      await picture(other, 'second')

      await host.drop()
      await waitUntil(async () => (await readState(page)).phase === 'reconnecting', {
        what: 'the lost connection',
        timeoutMs: patiently.timeout,
      })
      await picture(page, 'lost')
      await page.getByText('The connection to Test host is lost.').waitFor()
      // The agent speaks on while no window can hear it. Both windows must show the whole sentence
      // after the host is back, so nothing said in between may be lost.
      writeFileSync(goesOn('line'), '')
      await host.restart()
      for (const each of [page, other]) await talk(each).getByText('Before, and after the line.').waitFor()
      await picture(page, 'back')
      expect(await draft.textContent()).toBe('A thought that is not sent yet')

      // Once they are back, the server can be restarted at once.
      const findServer = () => host.listProcesses().find(({ command }) => command.includes('server/index.js'))
      const lost = findServer()!.pid
      // The mark lives in the page's memory and disappears when the page is loaded anew. Once it
      // is gone from both windows, the old pages can't be mistaken for ones that came back.
      for (const each of [page, other]) await each.evaluate('void (globalThis.isOld = true)')
      await local.evaluate(`__native.remote.restartServer(${JSON.stringify(host.config)})`)
      expect(findServer()?.pid).not.toBe(lost)
      for (const each of [page, other]) {
        await expect.poll(() => each.evaluate('!globalThis.isOld'), patiently).toBe(true)
        await talk(each).getByText('Before, and after the line.').waitFor()
      }
      expect(await draft.textContent()).toBe('A thought that is not sent yet')

      const prompt = page.getByRole('textbox', { name: 'Prompt' })
      await prompt.fill('then the server')
      await page.keyboard.press('Enter')
      await talk(page).getByText('Still here,', { exact: true }).waitFor()
      await draft.fill('Another thought')
      const { pid } = findServer()!
      // SIGKILL gives the server no chance to save or to take leave. The file follows at once, so
      // the agent can finish its sentence without a server, and the next one has to pick that up.
      process.kill(pid, 'SIGKILL')
      writeFileSync(goesOn('server'), '')
      for (const each of [page, other]) {
        await talk(each).getByText('Still here, whoever serves me.').waitFor()
        expect(new URL(each.url()).origin).toBe(origin)
      }
      expect(findServer()?.pid).not.toBe(pid)
      // The new server brought a new page, which reads its drafts and the conversation apart from each other.
      await expect.poll(() => draft.textContent(), patiently).toBe('Another thought')
      await picture(other, 'new-server')

      // The agent runs on while its server is replaced, and the windows follow once more.
      const { pid: agentPid } = agent.received('session/prompt').at(-1)!
      const replaced = findServer()!.pid
      // The call isn't waited for, since the update may replace the page that made it.
      await page.evaluate('void __native.remote.updateServer({}, { replaceWithThisBuild: true })')
      // Between two servers there is none to find. The old number then stands in, so that the gap
      // isn't taken for a new server.
      await expect.poll(() => findServer()?.pid ?? replaced, patiently).not.toBe(replaced)
      await waitUntil(async () => (await readState(other)).phase === 'connected', {
        what: 'the second window to follow the update',
        timeoutMs: patiently.timeout,
      })
      // Still the same process that received the last prompt, and not a new agent that took up its
      // conversation.
      expect(await isProcessAlive(agentPid)).toBe(true)
      await talk(other).getByText('Still here, whoever serves me.').waitFor()
      // While a page gives way to another, `readState` reports an update under way. So this passes
      // only on an answer from a page that is really there.
      await expect.poll(async () => (await readState(page)).serverAction, patiently).toBeUndefined()
      await picture(page, 'updated')
      await commitAndPublish(page)
      expect(git('-C', 'remote.git', 'log', '--format=%an: %s', '-1', 'first-the-line')).toBe('Tester: Count to two\n')

      windows.forget()
      program.signal('SIGTERM')
      // The second start uses the same data folder, so the first program has to be gone
      // completely. It also must not leave a connection to the host behind.
      await program.exited
      expect(host.listClients()).toEqual([])
      await using again = await start()
      const askedIn = async (each: Page) => each.getByRole('textbox', { name: 'Password' }).isVisible()
      // Several windows may come back, and it isn't settled which of them asks. Every round looks
      // through all pages and takes the first that shows a password field.
      const { page: waiting } = await waitUntil(
        async () => {
          const splashes = (await windows.find('mode=restoring')).context().pages()
          const asked = await Promise.all(splashes.map(async (each) => ({ page: each, isAsked: await askedIn(each) })))
          return asked.find(({ isAsked }) => isAsked)
        },
        { what: 'a window that asks', timeoutMs: patiently.timeout },
      )
      await waiting.getByRole('textbox', { name: 'Password' }).fill(host.password)
      await picture(waiting, 'waiting')
      // Another window may have the keyboard.
      await waiting.getByRole('button', { name: 'Continue' }).click()
      // The host's server ran on while the program was closed, and the window returns to the same
      // origin with its conversation.
      const restored = await windows.find(origin)
      restored.setDefaultTimeout(patiently.timeout)
      await talk(restored).getByText('Still here, whoever serves me.').waitFor()
      await picture(restored, 'restored')

      await restored.getByTestId('remote-indicator').click()
      await restored.getByRole('button', { name: 'Stop the server on Test host' }).click()
      await picture(restored, 'stop')
      await restored.getByRole('alertdialog').getByRole('button', { name: 'Stop server' }).click()
      // An empty list means that the agent has ended along with the server.
      await expect.poll(() => host.listProcesses(), patiently).toEqual([])
      const left = await windows.find('mode=recovery')
      await left.getByRole('heading', { name: 'The server on Test host was stopped' }).waitFor(patiently)
      await picture(left, 'stopped')
      await left.getByRole('button', { name: 'Work on this computer' }).click()
      await left.getByRole('textbox', { name: 'What is to be done' }).waitFor(patiently)

      // Without a window there, the link opens one, and the server starts again for it.
      await followLink(left)
      // The address up to `task-detail/` is awaited, so that a window which merely opens the
      // host's start page doesn't count.
      const linked = await windows.find(`${origin}/#/task-detail/`)
      await talk(linked).getByText('Still here, whoever serves me.').waitFor(patiently)
      await picture(linked, 'linked')
      again.signal('SIGTERM')
      await again.exited
    },
  )
})
