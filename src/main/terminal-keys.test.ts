/*
 * Types real key presses into a shell inside a window of the desktop and checks that they act on
 * the shell and leave the window open. A shell script takes the place of the agent's program, so
 * the session's terminal shows a plain bash prompt. The test goes from back end to desktop,
 * window, session and terminal page in that order, and presses keys only once the prompt is there
 * and the terminal has the focus.
 */
import { spawnSync } from 'node:child_process'
import { chmodSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test, vi } from 'vitest'
import { openTestBackend } from '#backend/server/testing/test-backend.ts'
import { agentSettingKey } from '#contract/settings/agent-keys.ts'
import { noWindows } from '#platform/chromium/testing/test-screen.ts'
import { evaluate } from '#platform/chromium/testing/test-shell.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { missingProgram } from '#test/kit/system-programs.ts'
import { interfaceOf, patiently, see, shareTestScreen, startTestDesktop } from './testing/test-desktop.ts'

/** An agent whose program is a shell. */
const program = `#!/bin/sh
[ -t 0 ] || { echo 2.1.358; exit; }
export PS1='$ ' HISTFILE=
exec bash --norc --noprofile -i`

describe.skipIf(noWindows ?? missingProgram('xdotool'))('a terminal in a window', { timeout: 300_000 }, () => {
  shareTestScreen()

  test('the keys of its shell are not those of the window', async () => {
    using agent = temporaryFolder({ claude: program })
    chmodSync(join(agent.path, 'claude'), 0o755)
    vi.stubEnv('ORVANE_AGENTS', 'claude-code')
    const { root, folder } = openTestBackend()
    const { windows } = await startTestDesktop(root, folder)
    const window = windows.showMain()
    await interfaceOf(window)
    // Writes each argument as a JSON literal into the source that the page evaluates, so `ask('a',
    // 1)` runs `__ipc.invoke("a",1)` there.
    const ask = (method: string, ...args: unknown[]) =>
      evaluate(window.page, `__ipc.invoke(${[method, ...args].map((arg) => JSON.stringify(arg)).join()})`)
    await ask(
      'app.setSetting',
      agentSettingKey('claude-code', 'binaryPath'),
      JSON.stringify(join(agent.path, 'claude')),
    )
    root.db.addTrustedFolder(agent.path, null)
    const { sessionId } = (await ask('agent.startSession', {
      adapterId: 'claude-code',
      strategy: 'terminal',
      worktreePath: agent.path,
    })) as { sessionId: string }
    // Without a graphics card the widget draws with elements, whose text can be read.
    await evaluate(window.page, 'void (HTMLCanvasElement.prototype.getContext = () => null)')
    await evaluate(window.page, `void (location.hash = '#/session/${sessionId}')`)

    const rows = `[...document.querySelectorAll('.xterm-rows > div')].map((row) => row.textContent.trim())`
    // Rows are trimmed and compared whole, so the prompt `$ ` shows up as a row that equals `$`.
    await see(window, rows).toContain('$')
    // xdotool sends keys to whatever has the focus, so typing any earlier would lose them.
    await see(window, `document.activeElement.className`).toBe('xterm-helper-textarea')
    const press = (...keys: string[]) => spawnSync('xdotool', ['key', '--delay', '30', ...keys])
    const type = (text: string) => spawnSync('xdotool', ['type', '--delay', '30', text])
    type('echo one two three')
    press('ctrl+w')
    type('four')
    // The shell looks for an earlier line, where a browser would load the page again.
    press('ctrl+r', 'ctrl+g', 'Return')
    // ctrl+w takes `three` off the line and `four` follows, so the shell runs `echo one two four`.
    // The typed line begins with `$`, so only the output can equal this row.
    await see(window, rows).toContain('one two four')
    await expect.poll(() => window.destroyed, patiently).toBe(false)
    // On an empty line this ends bash, which prints `exit`.
    press('ctrl+d')
    await see(window, rows).toContain('exit')
    expect(windows.main()).toBe(window)
  })
})
