/*
 * Runs a real page against a real back end, over the channels that connectDesktopPages sets up.
 * The helper opens both and returns functions that evaluate calls inside the page, so each request
 * and event crosses the bridge as it would from a window. The first test covers calls, events,
 * errors and the switch to a remote page; the second covers an agent session with an attachment.
 */
import { readFileSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { decodeErrorText } from '#common/server/coded-error.ts'
import { noWindows, openTestScreen } from '#platform/chromium/testing/test-screen.ts'
import { createTestShell, evaluate } from '#platform/chromium/testing/test-shell.ts'
import { waitUntil } from '#test/kit/processes.ts'
import { scriptedAgent } from '#test/kit/scripted-agent.ts'
import { unobservedPages } from '#contract/desktop-channels/testing/unobserved.ts'
import { connectDesktopPages } from './desktop-pages.ts'
import { openTestBackend } from './testing/test-backend.ts'

/** Opens a window of this desktop with a back end of its own. */
async function openWindow(isRemote: () => boolean = () => false) {
  onTestFinished(await openTestScreen())
  const desktop = createTestShell({ '/index.html': '<title>Page</title>' })
  onTestFinished(() => desktop.end())
  const { shell } = desktop
  const { root, folder } = openTestBackend()
  connectDesktopPages({
    ...unobservedPages,
    root,
    channels: shell.ipc,
    // Read anew at each call, because the window is created only after the channels are connected.
    pages: () => shell.windows().map(({ page }) => page),
    isRemote,
  })
  await shell.start()
  // The bridge script makes `invoke` callable from evaluated code, and collects each settings
  // event in `heard` for the tests to read.
  const { page } = shell.createWindow({
    bridgeScript: `
      bridge.expose('invoke', bridge.invoke)
      const heard = []
      bridge.on('settings-changed', (rows) => heard.push(rows))
      bridge.expose('heard', heard)`,
  })
  await page.loadFile('index.html')
  // A rejection comes back as text that starts with 'failed: ', so a test can compare it like any
  // other result.
  const run = (call: string) => evaluate(page, `${call}.catch((err) => 'failed: ' + err.message)`)
  // The arguments become source text through JSON, so they must be plain data. What JSON can't
  // express has to go through `run`.
  const invoke = (...args: unknown[]) => run(`invoke(${args.map((arg) => JSON.stringify(arg)).join()})`)
  return { root, folder, page, run, invoke }
}

test.skipIf(noWindows)('a window reaches the back end of its own process', { timeout: 60_000 }, async () => {
  // The window gets a function that reads this variable, so the test can switch it while the page
  // stays open.
  let isRemote = false
  const { root, page, invoke } = await openWindow(() => isRemote)

  // The mock keeps git from running, and shows which caller the back end was told of.
  const whoCalls = vi.spyOn(root.git, 'pull').mockResolvedValue()
  await invoke('git.pull', '/repository')
  expect(whoCalls).toHaveBeenCalledWith('/repository', {
    callerId: await invoke('backend:caller-id'),
    transport: 'owner',
  })

  expect(await invoke('app.getConnectionRole')).toBe('owner')
  await invoke('app.setSetting', 'themeMode', 'dark')
  expect(await invoke('app.getSettings')).toContainEqual({ key: 'themeMode', value: 'dark' })
  const modes = () => evaluate(page, `heard.map((rows) => rows.find(({ key }) => key === 'themeMode').value)`)
  // The event reaches the page independently of the answer to setSetting, so its arrival is polled
  // for.
  await expect.poll(modes).toEqual(['dark'])

  // The prefix comes from `run`. Without it, what remains is the encoded error, with its code and
  // message.
  const refusal = String(await invoke('app.setSetting', 'themeMode', 'blue')).replace('failed: ', '')
  expect(decodeErrorText(refusal)).toMatchObject({
    code: 'invalid_setting',
    message: 'appearance.mode must be one of: system, light, dark',
  })

  isRemote = true
  // The refusal names the channel and rejects the call, while the back end itself goes on working.
  expect(await invoke('app.getSettings')).toBe("failed: 'app.getSettings' is only for pages of this computer")
  root.settingsWriter.set('themeMode', 'light')
  // Events keep their order, so the next one shows that this one is not coming.
  isRemote = false
  root.settingsWriter.set('themeMode', 'system')
  // 'light' was set while the page counted as remote, so it is missing between the two.
  await expect.poll(modes).toEqual(['dark', 'system'])

  await root.shutdown()
  // After a shutdown a call resolves to nothing. A rejection would show here as a text with
  // 'failed: '.
  expect(await invoke('app.getSettings')).toBeUndefined()
})

test.skipIf(noWindows)('a window starts an agent, and hands it a file', { timeout: 60_000 }, async () => {
  const agent = scriptedAgent({ opened: [] })
  onTestFinished(() => agent[Symbol.dispose]())
  const { root, folder, run, invoke } = await openWindow()
  const { command, args } = agent
  const agents = [{ id: 'a', name: 'Scripted', command, args, env: {}, kind: 'acp' }]
  await invoke('app.setSetting', customAgentsKey, JSON.stringify(agents))
  // The id 'a' of the custom agent becomes the adapter id 'custom:a'. The initial prompt is the
  // first that the agent receives.
  const start = { adapterId: 'custom:a', worktreePath: folder, initialPrompt: 'Hello' }
  const { sessionId } = (await invoke('agent.startSession', start)) as { sessionId: string }

  const upload = { target: { kind: 'session', sessionId }, name: 'notes.txt', mimeType: 'text/plain' }
  // An ArrayBuffer would be lost in JSON, so this expression is put into the call as source and
  // creates the bytes in the page.
  const bytes = `new TextEncoder().encode('of a window').buffer`
  const file = await run(`invoke('agent.uploadAttachment', { ...${JSON.stringify(upload)}, bytes: ${bytes} })`)
  expect(readFileSync((file as { path: string }).path, 'utf8')).toBe('of a window')
  await invoke('agent.sendPrompt', sessionId, 'Read this', [file])
  // 'Hello' was the first prompt, so the one with the file is the second, at index 1.
  await waitUntil(() => agent.received('session/prompt').length === 2, { what: 'the second prompt' })
  expect(JSON.stringify(agent.received('session/prompt')[1]!.params)).toContain('notes.txt')
  expect(root.db.getSessionMetadata(sessionId)).toMatchObject({ origin: 'manual-sibling' })
})
