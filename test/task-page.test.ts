/*
 * Plays through the task page in a real browser, with a started server and a scripted agent, to
 * check what a person finds after reloads, switches, resizes, failed starts and deletions
 * elsewhere. The tests share openTask, which sets up the task Cart with two sessions and hands
 * back the page together with a client that talks to the server past the window. That client plays
 * another window or tells what the back end holds. Where a short moment matters, a request is held
 * behind a promise, or an agent behind a file, until the test lets it go.
 */
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import type { AgentScript } from './kit/agent/script.ts'
import { loadAnew, startBrowser } from './kit/browser.ts'
import { temporaryFolder } from './kit/folders.ts'
import { createRepository } from './kit/repositories.ts'
import { pageClient } from './kit/requests.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'

/** The tabs of each strip, and each pane with its place, as they can be seen. */
const drawn = (page: Page) =>
  page.evaluate(() => {
    // Elements that are in the document but hidden are left out, so that two readings compare what
    // a person sees.
    const seen = (selector: string) =>
      [...document.querySelectorAll<HTMLElement>(selector)].filter((each) => each.checkVisibility())
    // A pane named a at 300.4, 40 with a size of 489.6 by 760 becomes "a 300 40 490 760". Rounding
    // keeps fractions of a pixel from making equal layouts differ.
    const panes = seen('[data-tab-content]').map((pane) => {
      const { x, y, width, height } = pane.getBoundingClientRect()
      return [pane.dataset.tabContent, ...[x, y, width, height].map(Math.round)].join(' ')
    })
    // A pinned tab Prompt that is also selected reads "Prompt pinned selected".
    const tabs = seen('[role="tab"]').map((tab) => {
      const isPinned = tab.querySelector('.lucide-pin') !== null
      return `${tab.innerText.trim()}${isPinned ? ' pinned' : ''}${tab.ariaSelected === 'true' ? ' selected' : ''}`
    })
    // Panes are sorted, because their order in the document says nothing about the picture; tabs
    // keep theirs, because it can be seen.
    return { panes: panes.toSorted(), tabs }
  })

/** Holds back what the back end tells of the task until it is let go, its sessions and terminals before its resources. */
async function slowDown(page: Page) {
  // Two gates that stay shut until the caller resolves them, so the test decides which kind of
  // news comes first.
  const [events, resources] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()]
  await page.routeWebSocket(/\/ws\?/, (route) => {
    // Messages from the page still flow to the server by themselves, but listening on the server's
    // side ends the automatic forwarding to the page, so they are sent on by hand. Those that pile
    // up before the gate opens go out in the order they came, as callbacks of one promise run in
    // the order they were added.
    const server = route.connectToServer()
    server.onMessage((message) => void events.promise.then(() => route.send(message)))
  })
  await page.route('**/api/task-resources?*', async (route) => {
    await resources.promise
    await route.continue()
  })
  return { events, resources }
}

/** A server with a task of two sessions, and a window that shows it. */
async function openTask(script: AgentScript = {}) {
  // Owns what is started below until the move further down: if a step in between throws, what
  // already exists is disposed of in reverse order.
  await using stack = new AsyncDisposableStack()
  const repository = stack.use(await createRepository({ 'README.md': '# Shop\n' }))
  const scripted = stack.use(scriptedAgent(script))
  const server = stack.use(await startServer())
  const browser = stack.use(await startBrowser())
  const page = await browser.signIn(server)
  await page.setViewportSize({ width: 1280, height: 800 })
  // The client borrows the token that the signed-in page has stored, so it needs no sign-in of its
  // own.
  const token = await page.evaluate(() => localStorage.getItem('orvane.sessionToken'))
  const requests = pageClient(server.origin, token!)
  const { app, agent } = requests
  await app.setSetting(customAgentsKey, JSON.stringify([{ id: 'a', name: 'A', ...scripted, env: {}, kind: 'acp' }]))
  const { id: repoId, path: repoPath } = await app.addRepo({ path: repository.path })
  await app.updateRepo(repoId, { trusted: true })
  const adapterId = 'custom:a'
  const { task, worktrees } = await app.launchTask({
    taskName: 'Cart',
    prompt: 'write 200 lines',
    adapterId,
    repos: [{ repoId, repoPath, strategy: 'new-branch', branchName: 'cart' }],
  })
  const { worktreePath, worktreeId } = worktrees[0]!
  // Started in the worktree of the first session, so both sessions work on the one branch cart.
  const { sessionId: secondId } = await agent.startSession({
    adapterId,
    taskId: task.id,
    repoId,
    worktreeId,
    worktreePath,
    initialPrompt: 'say Here is the second',
  })
  const rail = page.getByRole('navigation', { name: 'What the task holds' })
  // The move empties the first stack, so returning disposes of nothing. From here on the caller
  // owns it all, through the dispose method of the returned object.
  const owned = stack.move()
  const path = `/task-detail/${task.id}`
  return {
    page,
    path,
    repo: { repoId, repoPath },
    rail,
    requests,
    secondId,
    // If the window is at this origin already and just the part after # differs, the document
    // stays loaded. A test that needs a fresh load has to ask for a reload.
    show: () => page.goto(`${server.origin}/#${path}`),
    screenshot: (name: string) => page.screenshot({ path: join('.cache/screenshots', `task-page-${name}.png`) }),
    [Symbol.asyncDispose]: () => owned.disposeAsync(),
  }
}

/**
 * Exact, because a loose search for Terminal would find New terminal as well.
 */
const rowOf = (rail: Locator, name: string) => rail.getByText(name, { exact: true })

async function openBeside(page: Page, row: Locator): Promise<void> {
  await row.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open to the side' }).click()
}

/** Opens a terminal, which takes the focus once it is there. */
async function openTerminal(page: Page, rail: Locator): Promise<void> {
  await rowOf(rail, 'New terminal').click()
  await page.getByRole('menuitem', { name: 'cart' }).click()
  // Keys reach the shell through this hidden text field of xterm, so callers may type as soon as
  // this returns. It is waited for as attached, since it is not meant to be seen.
  await page.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' })
}

test('what is open of a task comes back after a reload, however slow the back end is', async () => {
  await using opened = await openTask()
  const { page, rail, requests, screenshot } = opened
  // Holds the list of sessions back, so that the heading is drawn before the page can know whether
  // the task has any.
  const sessions = Promise.withResolvers<void>()
  await page.route('**/agent/sessions', (route) => sessions.promise.then(() => route.continue()))
  await loadAnew(page, new URL(`/#${opened.path}`, page.url()).href)
  await page.getByRole('heading', { name: 'Cart' }).waitFor()
  // Whoever believed it would start another one.
  expect(await page.getByText('No session yet').count()).toBe(0)
  sessions.resolve()
  for (const layout of ['slots', 'tabs']) {
    await requests.app.setSetting('taskDetail.tabsEnabled', JSON.stringify(layout === 'tabs'))
    // Else what is opened now can still go into the layout before it.
    await page.reload()
    await rowOf(rail, 'Prompt').dblclick()
    await page.getByText('write 200 lines').last().waitFor()
    if (layout === 'slots') {
      await openTerminal(page, rail)
    } else {
      // The terminal of the first round still exists, so this round opens it again instead of
      // starting another.
      await rowOf(rail, 'Terminal').dblclick()
      await page.getByRole('tab', { name: 'Prompt' }).click({ button: 'right' })
      await page.getByRole('menuitem', { name: 'Pin tab' }).click()
    }
    await openBeside(page, rowOf(rail, 'Say Here is the second'))
    await page.getByText('Here is the second', { exact: true }).waitFor()
    await screenshot(layout)
    const before = await drawn(page)
    // Guards the comparison below, since a nearly empty page would come back equal too. With tabs
    // fewer panes are asked for, as those behind an unselected tab are not counted.
    expect(before.panes.length).toBeGreaterThan(layout === 'slots' ? 3 : 1)

    // Set before the reload, because a socket that is already open is not caught by a new route.
    const { events, resources } = await slowDown(page)
    await page.reload()
    await page.getByRole('heading', { name: 'Cart' }).waitFor()
    events.resolve()
    await rowOf(rail, 'Say Here is the second').waitFor()
    // Let go once the session's row is there, so the page has to live through a moment in which it
    // knows the sessions but not the resources. If it dropped panes then, the picture would differ
    // from the one before.
    resources.resolve()
    await expect.poll(() => drawn(page), { timeout: 60_000 }).toEqual(before)
    // Also takes off the route for the sessions from the start of the test, so the next round
    // begins with nothing intercepted.
    await page.unrouteAll()
  }
}, 400_000)

test('an address is followed whenever somebody goes there, and a reload shows what they have left open', async () => {
  await using opened = await openTask()
  const { page, path, rail, secondId } = opened
  await opened.show()
  const second = rowOf(rail, 'Say Here is the second')
  const answer = page.getByText('Here is the second', { exact: true })
  const draft = page.getByRole('textbox', { name: 'First message' })
  // Changes the hash from inside the page, as following a link would, without loading the document
  // again.
  const goTo = (search: string) => page.evaluate((hash) => void (location.hash = hash), `${path}?${search}`)
  // The path ends in the id of the task, so /task-detail/7 gives draft:7.
  const draftId = `draft:${path.split('/').at(-1)}`
  // The same address twice, with the second session looked at in between: having been followed
  // once must not keep it from being followed again.
  for (const search of [`draft=${draftId}`, `draft=${draftId}`]) {
    await second.click()
    await answer.waitFor()
    await goTo(search)
    await draft.waitFor()
  }
  await goTo(`session=${secondId}`)
  await answer.waitFor()
  // The address followed last named the second session, but the person has opened a draft by hand
  // since. After the reload the draft has to win.
  await rowOf(rail, 'New session').click()
  await draft.waitFor()
  await page.reload()
  // Without this wait the missing answer below would prove little, as the sessions might not have
  // been loaded yet.
  await second.waitFor()
  await draft.waitFor()
  expect(await answer.count()).toBe(0)
}, 300_000)

test('whoever leaves a session or terminal for another finds it as it was, and what came meanwhile is still unread', async () => {
  await using opened = await openTask()
  const { page, rail, requests, secondId } = opened
  const { agent, app } = requests
  // Rows show the prompt with a capital first letter: "write 200 lines" is found as "Write 200
  // lines".
  const [first, second] = ['Write 200 lines', 'Say Here is the second']
  // Without a graphics card, terminals are drawn with elements, whose text can be read.
  await page.addInitScript('HTMLCanvasElement.prototype.getContext = () => null')
  await opened.show()
  // An init script takes effect with the next load of a document, which show alone may not cause.
  await page.reload()
  const composer = page.getByRole('textbox', { name: 'Prompt' })
  for (const hasTabs of [false, true]) {
    await app.setSetting('taskDetail.tabsEnabled', JSON.stringify(hasTabs))
    await rowOf(rail, first!).dblclick()
    await composer.fill('half a thought')
    // Waits until the long answer is complete, and leaves the mouse over the conversation, because
    // the wheel acts on what lies under it.
    await page.getByText('Line 200 of 200').hover({ timeout: 120_000 })
    // A line that is not drawn counts as 0, which makes scrollUp go on.
    const place = async () => (await page.getByText('Line 120 of 200').boundingBox())?.y ?? 0
    let at = Number.NaN
    // Takes one step for each poll and is done when two readings in a row agree, so a scroll still
    // under way is not taken for the end. From 150 it scrolls and reports false; if the next
    // reading is 450 it differs from 150, and the one after that, again 450, ends the poll. NaN
    // equals nothing, so the first reading cannot end it.
    const scrollUp = async () => {
      const before = at
      at = await place()
      if (at < 200) await page.mouse.wheel(0, -300)
      return at >= 200 && at === before
    }
    await expect.poll(scrollUp, { timeout: 60_000 }).toBe(true)
    // The window is 800 high, so below 600 the line is well in view and its place means something
    // to a person.
    expect(at).toBeLessThan(600)

    await rowOf(rail, second!).click()
    await page.getByText('Here is the second', { exact: true }).waitFor()
    await rowOf(rail, first!).click()
    await expect.poll(place).toBe(at)
    expect(await composer.innerText()).toBe('half a thought')

    // What an agent says in a session that nobody sees is news.
    await agent.sendPrompt(secondId, 'say Some news')
    // Asks the back end, so that the stored state is checked as well as the mark in the rail.
    const isUnseen = async () => (await agent.listSessions()).some(({ id, unseen }) => id === secondId && unseen)
    await expect.poll(isUnseen).toBe(true)
    await rail.getByRole('img', { name: 'Unread' }).waitFor()
    await rowOf(rail, second!).click()
    await expect.poll(isUnseen).toBe(false)
  }

  await openTerminal(page, rail)
  await page.keyboard.type('echo some "output"\n')
  // Gives an empty list when no terminal is in the document, which is how the step further down
  // sees that it has gone.
  const screen = async () => (await page.locator('.xterm-rows > div').allTextContents()).map((row) => row.trim())
  // The typed command keeps its quotes, so a row that reads just this can only be the output.
  await expect.poll(screen).toContain('some output')
  const before = await screen()
  await rowOf(rail, first!).click()
  await composer.waitFor()
  await expect.poll(screen).toEqual([])
  await rowOf(rail, 'Terminal').click()
  await expect.poll(screen).toEqual(before)
}, 400_000)

test('a started draft becomes its session wherever the person is, and a discarded one leaves no agent at work', async () => {
  // Declared before the task, so the folder outlasts the server and its agents. The file is there
  // from the beginning, which lets the two sessions of openTask start without waiting.
  using gates = temporaryFolder({ open: '' })
  const gate = join(gates.path, 'open')
  const close = () => rmSync(gate)
  const open = () => writeFileSync(gate, '')
  // The agent waits for the gate file when it starts: close removes it and holds back the next
  // start, open writes it and lets the agent go on.
  await using opened = await openTask({ start: [{ do: 'wait-for-file', path: gate }] })
  const { page, rail, requests, screenshot } = opened
  const { agent, app } = requests
  await app.setSetting('taskDetail.tabsEnabled', 'true')
  await opened.show()
  const message = page.getByRole('textbox', { name: 'First message' })
  const next = page.getByRole('textbox', { name: 'Prompt' })
  const start = page.getByRole('button', { name: 'Start session' })
  const starting = page.getByRole('status').filter({ hasText: 'Starting A' })
  const newSession = () => rowOf(rail, 'New session').click()
  // Sorted, as the comparisons are about which sessions there are and not about their order.
  const labels = async () => (await agent.listSessions()).map(({ label }) => label).toSorted()
  const goTo = (path: string) => page.evaluate((hash) => void (location.hash = hash), path)
  const leave = async () => {
    await goTo('/dashboard')
    // Until its address names the tab, the dashboard still changes it.
    await expect.poll(() => page.evaluate('location.hash')).toMatch(/dashboard\?.*tab=/)
    await page.getByRole('button', { name: 'Start task' }).waitFor()
  }

  close()
  await newSession()
  await message.fill('say Hello from afar')
  await start.click()
  await starting.waitFor()
  await expect.poll(() => next.evaluate((field) => field === document.activeElement)).toBe(true)
  await page.keyboard.type('say Moe')
  // The caret now stands between o and e. The r pressed after the session has landed turns "say
  // Moe" into "say More", which holds only if both text and caret outlive the change from draft to
  // session.
  await page.keyboard.press('ArrowLeft')
  await screenshot('starting')
  await leave()
  // The start is completed while the dashboard is shown, so the task page has to catch up when the
  // person returns.
  open()
  await expect.poll(labels).toContain('Say Hello from afar')
  // A session is listed while it still starts, so its label alone does not say that it is ready.
  await expect.poll(async () => (await agent.listSessions()).every(({ state }) => state !== 'spawning')).toBe(true)
  await goTo(opened.path)
  await page.getByText('Hello from afar', { exact: true }).waitFor()
  await screenshot('landed')
  expect(await message.count()).toBe(0)
  await next.press('r')
  expect(await next.innerText()).toBe('say More')
  // What the list must look like again after the discards below.
  const before = await labels()

  // Works on the selected tab, which therefore has to be that of the draft. The hidden message
  // field shows that the draft has gone.
  const discard = async () => {
    await page.getByRole('tab', { selected: true }).hover()
    await page.getByRole('tab', { selected: true }).press('Delete')
    await page.getByRole('alertdialog').getByRole('button', { name: 'Discard' }).click()
    await message.waitFor({ state: 'hidden' })
  }
  // Nobody stands before the draft when its start fails.
  const refusal = Promise.withResolvers<void>()
  await page.route('**/agent/sessions', async (route) => {
    // Just the start of a session is refused; other requests to this address go their usual way.
    if (route.request().method() !== 'POST') return route.fallback()
    await refusal.promise
    await route.fulfill({ status: 500, json: { error: 'The disk is full.' } })
  })
  await newSession()
  await message.fill('say Once more')
  await start.click()
  await next.fill('and again')
  await leave()
  // The failure comes after the person has left, so the dashboard has to tell of it and offer the
  // way back.
  refusal.resolve()
  await page.getByText('The disk is full.').waitFor()
  await screenshot('start-failed')
  await page.getByRole('button', { name: 'Open task' }).click()
  await message.getByText('say Once more').waitFor()
  await screenshot('set-aside')
  // The first message returned to the draft, while what was written after it waits in a list. Edit
  // joins the two, the first message in front.
  await page.getByRole('listitem').filter({ hasText: 'and again' }).getByRole('button', { name: 'Edit' }).click()
  await expect.poll(() => message.innerText()).toMatch(/^say Once more\s+and again$/)
  await page.unroute('**/agent/sessions')
  await discard()

  // While its agent starts.
  close()
  await newSession()
  await message.fill('say Never')
  await start.click()
  await next.fill('say it twice')
  // The new session is in the list although the gate holds its agent back, so there is something
  // for the discard to remove.
  await expect.poll(labels).toHaveLength(before.length + 1)
  // A reload in the middle of a start must lose neither the start nor the words written to follow
  // it.
  await page.reload()
  await starting.waitFor()
  await expect.poll(() => next.innerText()).toBe('say it twice')
  await discard()
  // The agent may go on only now that its draft is gone; a session that outlived the discard would
  // stay in the list.
  open()
  await expect.poll(labels).toEqual(before)

  // While its file is on the way.
  const upload = Promise.withResolvers<void>()
  await page.route('**/api/attachments/upload*', async (route) => {
    await upload.promise
    await route.continue()
  })
  await newSession()
  await message.fill('say Never again')
  // Listens before the click, since the event could otherwise pass unheard. The same holds for the
  // response waited for further down.
  const choosing = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Attach files' }).click()
  await (await choosing).setFiles({ name: 'notes.txt', mimeType: 'text/plain', buffer: Buffer.from('notes') })
  await start.click()
  await starting.waitFor()
  await discard()
  const answered = page.waitForResponse('**/api/attachments/upload*')
  // The file arrives after the draft was discarded, and must neither start the session after all
  // nor bring its text into the next draft.
  upload.resolve()
  await answered
  await newSession()
  await message.waitFor()
  expect(await message.innerText()).not.toContain('Never')
  expect(await labels()).toEqual(before)

  // The archived session goes on in its tab.
  const { id } = (await agent.listSessions()).find(({ label }) => label === 'Say Hello from afar')!
  // Closed through the client, which stands for another window.
  await agent.closeSession(id)
  await rail.getByText('Say Hello from afar').waitFor({ state: 'detached' })
  // Somebody else has done it, and half a message stood in its composer.
  await page.getByText('Session archived').waitFor()
  // A session that could not be restored is not shown when it comes back later.
  await page.route('**/agent/restore', (route) => route.fulfill({ status: 500, json: { error: 'No room.' } }))
  await page.getByRole('button', { name: 'Undo' }).click()
  await page.getByText('No room.').waitFor()
  await page.getByText('Session archived').waitFor({ state: 'detached' })
  await agent.restoreSession(id)
  await rail.getByText('Say Hello from afar').waitFor()
  const selected = page.getByRole('tab', { selected: true })
  expect(await selected.innerText()).not.toContain('Say Hello from afar')
  await page.unroute('**/agent/restore')
  await agent.closeSession(id)
  await page.getByText('Session archived').waitFor()
  await goTo(`${opened.path}?session=${id}`)
  await page.getByText('Set aside').waitFor()
  // This is the notice already waited for above: going to the archived session by its address must
  // not add a second.
  expect(await page.getByText('Session archived').count()).toBe(1)
  await page.getByRole('button', { name: 'Resume' }).click()
  // The unsent words from before the archiving are in the composer again.
  await next.getByText('say More').waitFor()
  await page.getByText('Hello from afar', { exact: true }).waitFor()
  expect(await selected.innerText()).toContain('Say Hello from afar')
}, 400_000)

test('whoever writes for a session or task that is deleted elsewhere can still copy their words', async () => {
  await using opened = await openTask()
  const { page, path, rail, requests, secondId } = opened
  await opened.show()
  await rowOf(rail, 'Say Here is the second').click()
  await page.getByRole('textbox', { name: 'Prompt' }).fill('For the second session')
  // Deleted past the window, while the composer still holds words that were not sent.
  await requests.agent.deleteSession(secondId)
  const ofSession = page.getByRole('listitem').filter({ hasText: '“Say Here is the second” was deleted' })
  expect(await ofSession.innerText()).toContain('For the second session')

  await rowOf(rail, 'Write 200 lines').click()
  await page.getByRole('textbox', { name: 'Prompt' }).fill('For the first session')
  await rowOf(rail, 'New session').click()
  await page.getByRole('textbox', { name: 'First message' }).fill('For another one')
  await requests.app.deleteTasks([path.split('/').at(-1)!], {})
  await page.getByText('This task is not here').waitFor()
  // One notice gathers the words of the open session, of the session deleted earlier and of the
  // draft, so nobody has to look for them in several places.
  const notice = page.getByRole('listitem').filter({ hasText: '“Cart” was deleted' })
  expect(await notice.innerText()).toMatch(/For the first session\s+For the second session\s+For another one/)
}, 200_000)

test('a window that becomes narrow and wide again leaves the person where they write', async () => {
  await using opened = await openTask()
  const { page, rail } = opened
  await opened.show()
  const composer = page.getByRole('textbox', { name: 'Prompt' })
  await composer.waitFor()
  // At a width of 390 the rail leaves the document, at 1280 it is back. Waiting for that shows
  // that the layout has changed before the focus is looked at; the locator must then match exactly
  // one element.
  const resize = async (focused: Locator) => {
    for (const width of [390, 1280]) {
      await page.setViewportSize({ width, height: 800 })
      await rail.waitFor({ state: width === 390 ? 'detached' : 'visible' })
      await expect.poll(() => focused.count(), { timeout: 30_000 }).toBe(1)
    }
  }
  await page.getByRole('button', { name: 'Actions of the task' }).click()
  await page.getByRole('menuitem', { name: 'Archive task' }).click()
  await resize(page.getByRole('dialog', { name: /^Archive/ }))
  // The dialog was opened just to be resized; Escape leaves the task as it is.
  await page.keyboard.press('Escape')
  await composer.click()
  await resize(page.locator('[role="textbox"][contenteditable]:focus'))
  // What somebody types at once is a command for the shell as well, and no prompt.
  const typed = Promise.withResolvers<void>()
  // Holds back the start of the terminal, so that the typing comes before there is a shell to take
  // it.
  await page.route('**/terminal/start', (route) => typed.promise.then(() => route.continue()))
  await rowOf(rail, 'New terminal').click()
  await page.getByRole('menuitem', { name: 'cart' }).click()
  await page.keyboard.type('touch early.txt\n')
  typed.resolve()
  // Exact, so the typed line "touch early.txt" does not match. The name by itself comes from the
  // file that the shell has made.
  await page.getByText('early.txt', { exact: true }).waitFor()
  // Whoever goes back to another terminal types into it.
  await openTerminal(page, rail)
  await rowOf(rail, 'Terminal').last().click()
  await page.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' })
  // The shell goes a letter ahead; the conversation beside it has the same key.
  await page.keyboard.press('Control+f')
  await page.keyboard.type('echo typed\n')
  await resize(page.locator('.xterm-helper-textarea:focus'))
  await page.getByRole('button', { name: 'Hide terminals' }).click()
  await page.locator('[role="textbox"][contenteditable]:focus').waitFor()
  // Whoever brings them back by a command types into the shell, and not to the agent.
  await page.keyboard.press('F1')
  await page.keyboard.type('show or hide the terminal')
  // Waits for the selection, as Enter runs whichever option is selected at that moment.
  await page.getByRole('option', { name: 'Show or hide the terminal', selected: true }).waitFor()
  // As long as a person holds it: the palette gives the focus back before the key is up.
  await page.keyboard.press('Enter', { delay: 100 })
  await page.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' })
}, 300_000)

test('who wrote in a terminal when they left a task goes on there, and no command becomes a prompt', async () => {
  await using opened = await openTask()
  const { page, rail, requests, repo } = opened
  const { task: other } = await requests.app.launchTask({
    taskName: 'Other',
    prompt: 'say Hi',
    adapterId: 'custom:a',
    repos: [{ ...repo, strategy: 'new-branch', branchName: 'other' }],
  })
  await opened.show()
  await page.getByRole('textbox', { name: 'Prompt' }).waitFor()
  await openTerminal(page, rail)
  await page.keyboard.type('touch ')
  // The command is typed in three pieces with a visit to the Tasks tab before the second and the
  // third: "touch ", "went" and "-on.txt". Only if all of them reach the same shell in this order
  // does it make went-on.txt.
  for (const words of ['went', '-on.txt\n']) {
    await page.getByRole('tab', { name: /^Tasks/ }).click()
    await rail.waitFor({ state: 'detached' })
    await page.goBack()
    await rail.waitFor()
    await page.keyboard.type(words)
  }
  await page.evaluate((id) => (location.hash = `/task-detail/${id}`), other.id)
  await page.getByRole('heading', { name: 'Other', level: 1 }).waitFor()
  // No terminal was opened in this task, so the focus belongs to its composer.
  await page.locator('[role="textbox"][contenteditable]:focus').waitFor()
  await page.goBack()
  await page.getByRole('heading', { name: 'Cart', level: 1 }).waitFor()
  // Typed as soon as the heading is back, without waiting for the focus, so early keys have to
  // find the shell too.
  await page.keyboard.type('touch from-other.txt\n')
  await page.getByText('from-other.txt', { exact: true }).waitFor()
  await page.getByText('went-on.txt', { exact: true }).waitFor()
  await page.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' })
  expect(await page.getByRole('region', { name: 'Conversation' }).getByText('went-on').count()).toBe(0)

  // Some are led on before the shell is there again.
  await page.goForward()
  await page.getByRole('heading', { name: 'Other', level: 1 }).waitFor()
  // Runs inside the page, because a round trip between the steps would give the shell time to be
  // ready, and the moment before that is the one in question.
  await page.evaluate(async () => {
    // Hidden headings are passed over, as another page's may be in the document too.
    const title = () => [...document.querySelectorAll('h1')].find((each) => each.checkVisibility())?.textContent
    const isBack = new Promise<void>((resolve) => {
      const look = () => title() === 'Cart' && resolve()
      new MutationObserver(look).observe(document.body, { subtree: true, childList: true, attributes: true })
    })
    // Comes after the observer is set, so the return of the title cannot be missed.
    history.back()
    await isBack
    // Sends t, o, u, c, h and the space. Events made by a script insert no text by themselves, so
    // what reaches the shell must have been kept by a listener of the page.
    for (const key of 'touch ') window.dispatchEvent(new KeyboardEvent('keydown', { key }))
    history.forward()
  })
  await page.getByRole('heading', { name: 'Other', level: 1 }).waitFor()
  await page.locator('[role="textbox"][contenteditable]:focus').waitFor()
  await page.keyboard.type('for the agent')
  // The six letters were meant for the shell of Cart and must not turn up here.
  expect(await page.getByRole('textbox', { name: 'Prompt' }).innerText()).toBe('for the agent')
  await page.goBack()
  await page.getByRole('heading', { name: 'Cart', level: 1 }).waitFor()
  // Completes the letters caught before the detour to "touch passed.txt"; without them no such
  // file would be made.
  await page.keyboard.type('passed.txt\n')
  await page.getByText('passed.txt', { exact: true }).waitFor()
}, 300_000)

test('whoever goes from one task to another and back goes on where they were, and neither reaches into the other', async () => {
  await using opened = await openTask()
  const { page, path, rail, repo, requests, screenshot, secondId } = opened
  const { agent, app } = requests
  const launch = (taskName: string) =>
    app.launchTask({
      taskName,
      prompt: `say Hello from the ${taskName}`,
      adapterId: 'custom:a',
      repos: [{ ...repo, strategy: 'new-branch', branchName: taskName.toLowerCase() }],
    })
  const others = [await launch('Sale'), await launch('Till')]
  const working = async () =>
    (await agent.listSessions()).filter(({ state }) => state === 'running' || state === 'spawning').length
  // Waits until no agent is at work, so that later changes come from the steps of this test.
  await expect.poll(working).toBe(0)
  const shownTitle = page.getByRole('heading', { level: 1 })
  // The list must hold the one title and nothing else. Hidden headings do not count by role, so
  // this fails while two pages are shown at once.
  const goTo = async (place: string, title: string) => {
    await page.evaluate((hash) => void (location.hash = hash), place)
    await expect.poll(() => shownTitle.allInnerTexts()).toEqual([title])
  }
  // Both lists go by the same index: 0 is Sale and 1 is Till.
  const goToOther = (at: number) => goTo(`/task-detail/${others[at]!.task.id}`, ['Sale', 'Till'][at]!)
  const goBack = () => goTo(path, 'Cart')
  const composer = page.getByRole('textbox', { name: 'Prompt' })
  const isWriting = () => composer.evaluate((field) => field === document.activeElement)
  // Sets a property on the element itself, which is lost when the page builds a new one. So
  // isAsItWas tells a composer that was kept from one that merely has the same text.
  const mark = () => composer.evaluate((field) => void Object.assign(field, { marked: true }))
  const isAsItWas = () => composer.evaluate((field) => 'marked' in field)

  await opened.show()
  await rowOf(rail, 'Say Here is the second').click()
  await composer.fill('half a thought')
  await mark()
  const choose = async (name: string) => {
    await page.keyboard.press('Control+Shift+p')
    await page.keyboard.type(name)
    // Enter must not be pressed before the wanted task is the selected option.
    await page.getByRole('option', { name, selected: true }).waitFor()
    await page.keyboard.press('Enter')
    await expect.poll(() => shownTitle.allInnerTexts()).toEqual([name])
  }
  await choose('Sale')
  await expect.poll(isWriting).toBe(true)
  await page.keyboard.type('for the sale')
  expect(await composer.innerText()).toBe('for the sale')
  // Hidden elements count here as well, so the rail of the task just left may not linger in the
  // document.
  expect(await page.locator('#task-detail-rail').count()).toBe(1)
  expect(await rail.innerText()).not.toContain('Here is the second')
  await choose('Cart')
  await expect.poll(isWriting).toBe(true)
  // Typed without a click, so the focus has to be back in the composer and the caret at the end of
  // the old text.
  await page.keyboard.type(' more')
  expect(await composer.innerText()).toBe('half a thought more')
  expect(await isAsItWas()).toBe(true)
  // A command is for what is seen.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur())
  await page.keyboard.press('Control+f')
  await page.getByRole('search').waitFor()
  await page.keyboard.press('Escape')

  // What came meanwhile is there, and was unread until then.
  await goToOther(0)
  await agent.sendPrompt(secondId, 'say Some news')
  const isUnseen = async () => (await agent.listSessions()).some(({ id, unseen }) => id === secondId && unseen)
  await expect.poll(isUnseen).toBe(true)
  // Coming back is enough to read the news, because the second session was the one shown when the
  // person left.
  await goBack()
  await page.getByText('Some news', { exact: true }).waitFor()
  await expect.poll(isUnseen).toBe(false)

  // What was open over a page stays with it.
  await mark()
  await rowOf(rail, 'Write 200 lines').click({ button: 'right' })
  await page.getByRole('menu').waitFor()
  await goToOther(1)
  await page.getByRole('menu').waitFor({ state: 'detached' })
  await goBack()
  expect(await page.getByRole('menu').count()).toBe(0)
  // How wide the rail is, or whether it is there, holds for all tasks.
  await goToOther(1)
  // Hidden while Till is shown, the rail has to be missing in Cart too; the same keys bring it
  // back for the steps below.
  await page.keyboard.press('Control+b')
  await rail.waitFor({ state: 'detached' })
  await goBack()
  expect(await rail.count()).toBe(0)
  await page.keyboard.press('Control+b')
  await rail.waitFor()

  // The next command is for the shell, also when the composer was written in on the visit before.
  await composer.fill('half a thought')
  await goToOther(0)
  await goBack()
  await openTerminal(page, rail)
  // The composer was written in first and the terminal after it, so the terminal must get the
  // focus on both returns.
  for (const round of [1, 2]) {
    await goToOther(0)
    await goBack()
    await page.locator('.xterm-helper-textarea:focus').waitFor({ state: 'attached' })
    await page.keyboard.type(`touch typed-${round}.txt\n`)
    await page.getByText(`typed-${round}.txt`, { exact: true }).first().waitFor()
  }
  // None of the commands was added to the unsent words.
  expect(await composer.innerText()).toBe('half a thought')
  await screenshot('back')

  // Another window puts one away and deletes the other, while nobody sees them.
  await goToOther(0)
  await goToOther(1)
  await goBack()
  const [sale, till] = others.map(({ task }) => task.id)
  await app.archiveTask(sale!, {})
  await app.deleteTasks([till!], {})
  // Hidden text counts here too, so this passes once nothing of the deleted task's conversation is
  // left in the document.
  await expect.poll(() => page.getByText('Hello from the Till').count()).toBe(0)
  await goToOther(0)
  await page.getByText('Archived', { exact: false }).first().waitFor()
  // Does without goTo, which would wait for the title of a task; here a message is expected in its
  // place.
  await page.evaluate((hash) => void (location.hash = hash), `/task-detail/${till}`)
  await page.getByText('This task is not here').waitFor()
}, 400_000)
