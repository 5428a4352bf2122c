/*
 * Runs the terminal channels end to end, with a real shell and a page in a real window. A key
 * press in the page becomes a `terminal:action`, which is written to the shell; what the shell
 * prints goes through the sink and back to the page as a `terminal:event`, where it is added to
 * the text. The test types sums and waits for their results, which proves that the shell ran them.
 * It then types as a page of another computer and expects no trace of that.
 */
import { spawn } from '@lydell/node-pty'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { TerminalAttachResult } from '#common/terminal/views.ts'
import { noWindows, openTestScreen } from '#platform/chromium/testing/test-screen.ts'
import { createTestShell, evaluate } from '#platform/chromium/testing/test-shell.ts'
import { unobservedInvokes } from './testing/unobserved.ts'
import { createTerminalIpc } from './terminal-ipc.ts'
import type { TerminalChannelService } from './terminal-traffic.ts'

/** Starts one terminal with a real shell in it. */
function startTerminal(): TerminalChannelService {
  const shell = spawn('sh', [], { env: { PATH: process.env.PATH, PS1: '$ ' } })
  onTestFinished(() => shell.kill())
  return {
    isAttachRequest: (value): value is { viewId: string } => typeof (value as { viewId?: unknown }).viewId === 'string',
    // The view is ready at once and without an admission, so there is no wait in which the page
    // could go away.
    openViewAttach: (_terminalId, _request, _owner, ready) => ready(),
    attachView(_view, sink, attached) {
      // Answers before it listens to the shell, so that the page hears of its attachment ahead of
      // any output.
      attached({ replay: { data: '' } } as TerminalAttachResult)
      shell.onData((data) => sink('terminal-output-v2', { data }))
    },
    async applyAction({ seq, action }) {
      if (action.kind === 'input') shell.write(action.data)
      return { status: 'applied', seq }
    },
    setWindowHidden() {},
    releaseConnection: () => {},
  }
}

/** A page that shows what the terminal prints, and sends it each key as it is pressed. */
const page = `<!doctype html><title>Terminal</title><h1>Terminal</h1><pre></pre><script type="module">
  const shown = document.querySelector('pre')
  bridge.on('terminal:event', ({ type, data }) => {
    if (type === 'terminal-output-v2') shown.textContent += data.data
    if (type === 'terminal.action.acks') window.acked = data.at(-1)[2]
    if (type === 'terminal.attachView.result') window.attached = data.generation === generation && !data.error
  })
  const generation = await bridge.invoke('terminal:open')
  bridge.send('terminal.attachView', { requestId: '1', terminalId: 't1', request: { viewId: 'v1' } })
  const address = { terminalId: 't1', incarnation: 'i1', producerId: 'p1', digest: '', lease: '' }
  let seq = 0
  addEventListener('keydown', ({ key }) => {
    const data = key === 'Enter' ? '\\r' : key
    bridge.send('terminal:action', { ...address, seq: ++seq, action: { kind: 'input', data } })
  })
</script>`

test.skipIf(noWindows)('a page in a window attaches to a terminal and types into it', { timeout: 60_000 }, async () => {
  onTestFinished(await openTestScreen())
  const desktop = createTestShell({ '/index.html': page })
  onTestFinished(() => desktop.end())
  const { shell } = desktop
  await shell.start()
  // Read through a function for each message, so a change applies to the open window without a
  // reload.
  let isRemote = false
  createTerminalIpc({
    terminals: startTerminal(),
    invoke: { channels: shell.ipc, ...unobservedInvokes, isRemote: () => isRemote },
    frameCounterOf: unobservedInvokes.frameCounterOf,
  })

  const window = shell.createWindow({ bridgeScript: 'bridge.expose("bridge", bridge)' })
  await window.page.loadFile('index.html')
  const inPage = (expression: string) => evaluate(window.page, expression)
  const type = async (text: string) => {
    // Each character is a key press and so an action with its own `seq`, followed by one for
    // Enter.
    for (const key of [...text.split(''), 'Enter']) {
      await window.page.devtools.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key })
    }
  }

  await vi.waitFor(async () => expect(await inPage('window.attached')).toBe(true), 10_000)
  // The browser drops keys that are pressed before the page can be seen.
  const paints = `performance.getEntriesByName('first-contentful-paint').length`
  await vi.waitFor(async () => expect(await inPage(paints)).toBe(1), 10_000)
  await type('echo $((6 * 7))')
  // The echoed command holds `6 * 7` but not 42, so a line with just 42 can only be the shell's
  // result.
  await vi.waitFor(async () => expect(await inPage('document.body.innerText')).toMatch(/^42$/m), 10_000)
  // The command has 15 characters, and Enter makes 16, the last `seq` that the page has used.
  await vi.waitFor(async () => expect(await inPage('window.acked')).toBe(16), 10_000)

  isRemote = true
  await type('echo $((6 * 8))')
  isRemote = false
  await type('echo $((6 * 9))')
  await vi.waitFor(async () => expect(await inPage('document.body.innerText')).toMatch(/^54$/m), 10_000)
  // The shell works through its input in order, so 48 would have been printed before the 54 that
  // was just awaited. Checking earlier could miss a result that was still on its way.
  expect(await inPage('document.body.innerText')).not.toContain('48')
})
