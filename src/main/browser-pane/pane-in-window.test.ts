/*
 * Runs the whole program with a fresh data folder and uses one page from two sides: as the agent
 * through the MCP tools of a session, and as the person through the canvas of the pane. The steps
 * build on each other: the session of a scripted agent yields the tools, the tools open the shop,
 * and the shop's `out` text, read through snapshots, shows what each click or key did. At the end
 * the process of the pane's browser is looked up before the program is killed, to see that it ends
 * too.
 */
import type { McpServer } from '@agentclientprotocol/sdk/unstable'
import { once } from 'node:events'
import { chmodSync, readFileSync, readdirSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright-core'
import { describe, expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { noWindows } from '#platform/chromium/testing/test-screen.ts'
import { localOrigin } from '#platform/shell.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { connectMcpClient } from '#test/kit/mcp-client.ts'
import { endProcessesNaming, isProcessAlive, startProgram, waitUntil } from '#test/kit/processes.ts'
import { scriptedAgent } from '#test/kit/scripted-agent.ts'
import { watchProgramWindows } from '../testing/program-windows.ts'
import { shareTestScreen } from '../testing/test-desktop.ts'

/**
 * One limit for the polls, the tool calls and the locators of the window, all of which wait on
 * real processes.
 */
const patiently = { timeout: 60_000 }

/** A page whose buttons lie where the test clicks. */
const shop = `<!doctype html><title>Shop</title><body style="margin: 0">
  <button style="position: fixed; inset: 0 auto auto 0; width: 200px; height: 100px"
    onclick="out.textContent = confirm('Sure?') ? 'Bought' : 'Left'">Buy</button>
  <input aria-label="Search" style="position: fixed; top: 100px; left: 0; width: 200px; height: 100px"
    oninput="out.textContent = 'Typed ' + this.value">
  <select aria-label="Size" style="position: fixed; top: 200px; left: 0; width: 200px; height: 100px"
    onchange="out.textContent = 'Size ' + this.value"><option>Small<option>Large</select>
  <input type="file" aria-label="Photo" style="position: fixed; top: 0; left: 200px; width: 100px; height: 100px"
    onchange="out.textContent = 'Photo ' + this.files[0].name">
  <p id="out" style="position: fixed; top: 300px">Nothing yet</p>
  <script>document.title = typeof __native + typeof __ipc</script>`

describe.skipIf(noWindows)(`the browser pane of a window${noWindows ? ` (skipped: ${noWindows})` : ''}`, () => {
  shareTestScreen()

  test('an agent and a person use the same page, which no frame could show, and it ends with Orvane', async () => {
    // This `zenity` prints the path of `hat.png` at once, where the real one would open a dialog
    // and wait for somebody. `HOME` is set to this folder below, and `bin` comes first in `PATH`.
    using folder = temporaryFolder({ 'bin/zenity': '#!/bin/sh\necho "$HOME/hat.png"\n', 'hat.png': '' })
    const bin = join(folder.path, 'bin')
    chmodSync(join(bin, 'zenity'), 0o755)
    using agent = scriptedAgent()
    // `DENY` forbids every frame to show the shop, so an iframe in the pane would stay without it.
    const site = createServer((_request, response) =>
      response.writeHead(200, { 'content-type': 'text/html', 'x-frame-options': 'DENY' }).end(shop),
    )
    // Port 0 lets the system pick a free one, which is known only once the server listens.
    await once(site.listen(0, '127.0.0.1'), 'listening')
    const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
    const dataDir = join(folder.path, 'data')
    const windows = watchProgramWindows(folder.path, dataDir)
    try {
      await using program = await startProgram({
        command: process.execPath,
        args: ['scripts/run.js', 'start', `--user-data-dir=${dataDir}`],
        cwd: fileURLToPath(new URL('../../../', import.meta.url)),
        env: { HOME: folder.path, ...windows.env, PATH: `${bin}:${process.env.PATH}` },
      })
      const page = await windows.findMain()
      page.setDefaultTimeout(patiently.timeout)
      // The arguments are written into the script as JSON, so only what JSON can carry reaches the
      // program.
      const invoke = <Answer>(...args: unknown[]) =>
        page.evaluate(`__ipc.invoke(...${JSON.stringify(args)})`) as Promise<Answer>
      const { command, args } = agent
      const agents = [{ id: 'a', name: 'Scripted', command, args, env: {}, kind: 'acp' }]
      await invoke('app.setSetting', customAgentsKey, JSON.stringify(agents))
      await invoke('app.addTrustedFolder', agent.folder)
      const { sessionId } = await invoke<{ sessionId: string }>('agent.startSession', {
        adapterId: 'custom:a',
        worktreePath: agent.folder,
        initialPrompt: 'Hello',
      })
      await page.evaluate(`void (location.hash = '#/session/${sessionId}')`)
      await page.getByText('You said: Hello').waitFor()

      // As the agent was given it.
      const server = await waitUntil(
        () => agent.received('session/new').flatMap(({ params }) => params.mcpServers as McpServer[])[0],
        { what: 'the tools of the session' },
      )
      const tools = await connectMcpClient(server)
      // A page that fails to load is also told in the text of the answer, so the checks go by its
      // wording.
      async function call(name: string, fields: object = {}) {
        const answer = await tools.callTool({ name, arguments: { ...fields } }, undefined, patiently)
        return (answer.content as { text: string }[]).map(({ text }) => text).join('\n')
      }
      // From `textbox "Search" [ref=e3]` it takes `e3`. The dot doesn't match a line break, so the
      // ref can't come from a later line; a name that isn't there gives `undefined`.
      const refOf = (tree: string, name: string) => new RegExp(`"${name}".*\\[ref=(\\w+)\\]`).exec(tree)?.[1]
      const read = () => call('browser_snapshot')

      expect(await call('browser_open', { url, show: true })).toContain('opened')
      // The shop's title is made of the types of `__native` and `__ipc`, so it reads
      // `undefinedundefined` when the page has neither of them.
      const pane = page.getByRole('complementary', { name: 'Browser' })
      // The page has nothing of ours.
      await pane.getByText('undefinedundefined').waitFor()
      const tree = await read()
      await call('browser_act', { action: 'type', ref: refOf(tree, 'Search'), text: 'hat' })
      await expect.poll(read, patiently).toContain('Typed hat')
      await call('browser_act', { action: 'click', ref: refOf(tree, 'Buy') })
      // `Bought` means that `confirm` returned true, though the test answered no question. The
      // person's click further down does get one in the pane.
      await expect.poll(read, patiently).toContain('Bought')

      // The picture is there once it is as large as its page.
      const canvas = pane.locator('canvas')
      await expect.poll(async () => (await canvas.boundingBox())?.height, patiently).toBeGreaterThan(300)
      // Positions on the canvas match those in the shop: (100, 50) is the middle of the Buy
      // button, which spans 200 by 100 from the corner.
      await canvas.click({ position: { x: 100, y: 50 } })
      const question = pane.getByRole('alertdialog')
      await question.getByText('Sure?').waitFor()
      await question.getByRole('button', { name: 'Cancel' }).click()
      await expect.poll(read, patiently).toContain('Left')
      // The click lands in the search field to the right of `hat`, which puts the caret behind it:
      // the keys make `hats é` and not a new text. The `é` covers a letter outside ASCII.
      await canvas.click({ position: { x: 180, y: 150 } })
      await page.keyboard.type('s é')
      await expect.poll(read, patiently).toContain('Typed hats é')
      await canvas.click({ position: { x: 100, y: 250 } })
      // The options are offered by an element of the window, since the canvas holds only a picture
      // of the page.
      await pane.getByRole('combobox', { name: 'Choices' }).selectOption('Large')
      await expect.poll(read, patiently).toContain('Size Large')
      // (250, 50) lies in the file field, which spans 200 to 300 across. The name that follows
      // comes from the `zenity` above.
      await canvas.click({ position: { x: 250, y: 50 } })
      await expect.poll(read, patiently).toContain('Photo hat.png')

      // The page is loaded anew, and not the window around it.
      await pane.getByRole('textbox', { name: 'Address' }).press('ControlOrMeta+r')
      // Only a new document has this text again, as the steps before have overwritten it.
      await expect.poll(read, patiently).toContain('Nothing yet')

      // Also in a page that the agent has left in the size of a phone.
      await call('browser_viewport', { width: 390, height: 844, mobile: true })
      await pane.getByRole('button', { name: 'Show the page in the size of this pane' }).click()
      // Without fields the tool serves to read the size; `emulated` must go from its answer once
      // the button is pressed.
      await expect.poll(() => call('browser_viewport'), patiently).not.toContain('emulated')

      await pane.getByRole('button', { name: 'Comment on an element' }).click()
      // This is the same spot as before, but now the click picks the element for the comment: the
      // prompt below has to name the Buy button.
      await canvas.click({ position: { x: 100, y: 50 } })
      await pane.getByRole('textbox', { name: 'What should be different here?' }).fill('Make it green')
      await pane.getByRole('button', { name: 'Send to the agent' }).click()
      const prompts = () => JSON.stringify(agent.received('session/prompt').at(-1)?.params)
      await expect
        .poll(prompts, patiently)
        .toMatch(/comment on `button “Buy”` .*Make it green.*screenshot: .*element\.png/)

      // The address under which the program serves itself must not open as a tab of the pane.
      expect(await call('browser_open', { url: localOrigin, newTab: true })).toContain('did not load')
      await tools.close()

      const profiles = join(dataDir, 'browser-pane/profiles')
      const [profile] = readdirSync(profiles)
      // Chromium writes the port of its debugging server on the first line of this file.
      const port = readFileSync(join(profiles, profile!, 'browser/DevToolsActivePort'), 'utf8').split('\n')[0]
      const guest = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
      const { processInfo } = await (await guest.newBrowserCDPSession()).send('SystemInfo.getProcessInfo')
      // The list also has the helper processes; the one of type `browser` is the main one. Its id
      // has to be read now, as this connection ends with the browser.
      const guestPid = processInfo.find(({ type }) => type === 'browser')!.id
      windows.forget()
      await program.kill()
      await waitUntil(async () => !(await isProcessAlive(guestPid)), { what: 'the browser of the pane to end' })
    } finally {
      // Runs after a failed step too, so that processes with this folder in their command line
      // don't outlive the test.
      endProcessesNaming(folder.path)
      // `close` only stops new connections; those that a browser keeps open have to be ended as
      // well.
      site.close().closeAllConnections()
    }
  }, 400_000)
})
