/*
 * Covers two moments when page and server part ways: a page that loads itself anew for another
 * build while somebody types, and a server that is down while a page's code is fetched. The first
 * test holds the version check, the sending and the new page one by one, and so picks the exact
 * moment of each key press. The second leaves the recovery to the page, and presses nothing.
 */
import { expect, test } from 'vitest'
import type { Route, WebSocketRoute } from 'playwright-core'
import { serverPaths } from '#common/server/http.ts'
import { startBrowser } from './kit/browser.ts'
import { openDraftStorage } from './kit/draft-storage.ts'
import { createRepository } from './kit/repositories.ts'
import { scriptedAgent } from './kit/scripted-agent.ts'
import { startServer } from './kit/server.ts'
import { addAgent, startTask } from './kit/start-screen.ts'

test('no prompt is lost that is sent while the page loads itself for a new build', async () => {
  using repository = await createRepository({ 'README.md': '# Shop\n' })
  using agent = scriptedAgent({
    prompts: {
      hello: [{ do: 'say', text: 'Good morning.' }],
      early: [{ do: 'say', text: 'In time.' }],
      late: [{ do: 'say', text: 'Better than never.' }],
    },
  })
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await addAgent(page, { name: 'Scripted', ...agent })
  await startTask(page, { folder: repository.path, prompt: 'hello' })
  await page.getByText('Good morning.').waitFor()

  /** Requests that wait until the test lets them go on. */
  const hold = async (path: string) => {
    // Held requests queue up in order of arrival, and each call of the returned function waits for
    // one and takes it out. A request that is taken but never continued stays open until its page
    // ends.
    const routes: Route[] = []
    await page.route(
      ({ pathname }) => pathname === path,
      (route) => void routes.push(route),
    )
    return async () => {
      await expect.poll(() => routes.length, { message: `a request for ${path}` }).toBeGreaterThan(0)
      return routes.shift()!
    }
  }
  const composer = page.getByRole('textbox', { name: 'Prompt' })

  let socket: WebSocketRoute | undefined
  // Only sockets that are opened from now on are caught, hence the reload below. Connecting to the
  // server keeps the ordinary messages flowing in both directions.
  await page.routeWebSocket(/\/ws\?/, (route) => {
    socket = route
    route.connectToServer()
  })
  await page.reload()
  await page.getByText('Good morning.').waitFor()
  // The page asks for the version right before it loads itself anew.
  const nextVersion = await hold(serverPaths.version)
  const nextSend = await hold('/agent/send-prompt')
  const nextPage = await hold('/')
  // A message in the server's name, with a build id that differs from the page's own.
  socket!.send(JSON.stringify({ type: 'server.hello', data: { buildId: 'another' } }))

  const version = await nextVersion()
  await composer.fill('early')
  await page.keyboard.press('Enter')
  const early = await nextSend()
  await version.continue()
  // The version is answered while the prompt is still under way. A page that reloaded now would
  // cut the prompt off, and this second gives such a mistake time to show.
  await page.waitForTimeout(1000)
  await early.continue()
  await page.getByText('In time.').waitFor()

  // The old page can still be used until the new one has arrived.
  await (await nextVersion()).continue()
  // With the first prompt done, the page asks for the version again and then for itself. Holding
  // that request keeps the old page in use.
  const reload = await nextPage()
  await page.keyboard.type('la')
  const storage = await openDraftStorage(page.context(), server.origin)
  await expect.poll(storage.readTexts).toContain('la')
  // Nothing more is stored before the page ends.
  await storage.hold()
  await page.keyboard.type('te')
  await page.keyboard.press('Enter')
  // Taken and never continued: this sending dies with the old page, so `late` has reached no agent
  // and has to come back as a draft.
  await nextSend()
  await reload.continue()
  await page.waitForEvent('load')
  // Let go only after the new page has loaded, so the old one had no chance to store the rest in
  // the ordinary way.
  await storage.release()
  await expect.poll(() => composer.textContent()).toBe('late')
  // The conversation may still be loading, and takes no prompts until it is there.
  await expect.poll(() => page.getByRole('button', { name: 'Send', exact: true }).isEnabled()).toBe(true)
  await composer.focus()
  await page.keyboard.press('Enter')
  await (await nextSend()).continue()
  await page.getByText('Better than never.').waitFor()
  // A single `late` in the conversation: the sending that was cut off left no second copy.
  await expect.poll(() => page.getByText('late', { exact: true }).count()).toBe(1)
}, 300_000)

test('pages that are opened while the server is away appear once it is back, however often it goes', async () => {
  await using server = await startServer()
  await using browser = await startBrowser()
  const page = await browser.signIn(server)
  await page.getByText('What is to be done?').waitFor()
  // Both rounds use the same page, so the second shows that recovering once does not use the
  // ability up.
  for (const { address, code, shows } of [
    { address: '/dashboard?seg=insights', code: '/assets/insights', shows: 'No figures yet' },
    { address: '/settings/agents', code: '/assets/settings', shows: 'Agents' },
  ]) {
    await server.kill()
    // Listens before the address changes, because the request fails at once when no server is
    // there.
    const missed = page.waitForEvent('requestfailed', (request) => request.url().includes(code))
    // A new hash does not load the document again, so the page stays alive and asks just for the
    // missing code.
    await page.evaluate((route) => (location.hash = route), address)
    await missed
    expect(await page.getByRole('button', { name: 'Reload' }).count()).toBe(0)
    await server.restart()
    await page.getByText(shows).first().waitFor()
  }
}, 300_000)
