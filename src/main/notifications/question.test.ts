/*
 * Runs the desktop against a real notification server on a Linux test screen and follows a
 * question from its asking on. The first test compares what dunst displays with the chip in two
 * windows and the count in the panel, then answers; the second has no window until the click.
 * Agent, windows and server each take their own time, so most steps poll. Focus matters: a focused
 * main window would hold the notification back, so the first test gives the keyboard away before
 * anything asks.
 */
import { spawnSync } from 'node:child_process'
import { describe, expect, onTestFinished, test } from 'vitest'
import { noWindows } from '#platform/chromium/testing/test-screen.ts'
import { startTestPanel } from '#platform/linux/testing/test-panel.ts'
import { startProgram } from '#test/kit/processes.ts'
import { missingProgram } from '#test/kit/system-programs.ts'
import {
  interfaceOf,
  openAskingAgent,
  patiently,
  see,
  shareTestScreen,
  startTestDesktop,
} from '../testing/test-desktop.ts'

/**
 * The first obstacle found is kept; with none the value is undefined and the tests can run.
 */
const noDesktop = noWindows ?? (['dbus-daemon', 'dunst', 'xdotool'] as const).map(missingProgram).find(Boolean)

const run = (program: string, ...args: string[]) => spawnSync(program, args, { encoding: 'utf8' }).stdout.trim()

/** Gives the keyboard to the empty screen, as when the person works in another program. */
function leaveWindows(): void {
  // The first test's windows cover 900 by 600 from the corner at 0,0, so a pointer at 1279,799
  // lies outside them, and xdotool names the root window beneath it.
  run('xdotool', 'mousemove', '1279', '799')
  const root = /window:(\d+)/.exec(run('xdotool', 'getmouselocation'))?.[1]
  run('xdotool', 'windowfocus', root!)
}

const displayed = () => run('dunstctl', 'count', 'displayed')

async function startNotificationServer() {
  const dunst = await startProgram({ command: 'dunst', args: [] })
  // A '0' can come only from a server that answers, so this also waits until dunst is ready.
  await expect.poll(displayed, patiently).toBe('0')
  return dunst
}

describe.skipIf(noDesktop || process.platform !== 'linux')('a question of an agent', { timeout: 300_000 }, () => {
  shareTestScreen()

  test('raises one notification from two windows; its click and F8 lead there, and the answer clears all; so does a program', async () => {
    await using dunst = await startNotificationServer()
    using asking = openAskingAgent()
    const { root, folder, agent } = asking
    const panel = await startTestPanel()
    onTestFinished(() => panel.end())
    const { windows } = await startTestDesktop(root, folder, { isPainted: true })
    const both = [windows.showMain(), windows.open()]
    // By default a page remembers the first 250 files that it loaded.
    const remembersAll = `location.pathname === '/index.html' && !performance.setResourceTimingBufferSize(5000)`
    // `setResourceTimingBufferSize` returns undefined, so its negation is true once it has run on
    // the right page. It has to run before the list of resources is full, or the entry looked for
    // below may be lost.
    await Promise.all(both.map((window) => see(window, remembersAll).toBe(true)))
    for (const window of both) {
      window.setBounds({ x: 0, y: 0, width: 900, height: 600 })
      await interfaceOf(window)
      const effects = `performance.getEntriesByType('resource').some(({ name }) => name.includes('root-background'))`
      await see(window, effects).toBe(true)
    }
    leaveWindows()
    await expect.poll(() => both.some(({ focused }) => focused), patiently).toBe(false)

    const { sessionId } = await root.handlers.agent.startSession({
      adapterId: 'custom:a',
      worktreePath: agent.folder,
      initialPrompt: 'Ask',
    })
    const middle = `document.querySelector('[data-slot=command-center] [data-chip=attention]')?.textContent`
    for (const window of both) await see(window, middle).toBe('1 needs you')
    await expect.poll(() => panel.counts.at(-1), patiently).toBe(1)
    await expect.poll(displayed, patiently).toBe('1')

    // This stands for the click. Either window may take the session, so the test looks up which
    // one did and uses the other for F8.
    run('dunstctl', 'action', '0')
    const shown = () => both.filter((window) => windows.shows(window)?.sessionId === sessionId)
    await expect.poll(() => shown().length, patiently).toBe(1)
    const other = both.find((window) => !shown().includes(window))!
    other.focus()
    await expect.poll(() => other.focused, patiently).toBe(true)
    run('xdotool', 'key', 'F8')
    await expect.poll(() => shown().length, patiently).toBe(2)
    // The history holds notifications that have closed. One entry shows that the second window
    // raised none of its own, not even briefly.
    expect(JSON.parse(run('dunstctl', 'history')).data[0]).toHaveLength(1)

    const request = root.agent.listSessions()[0]!.pendingRequests![0]!
    if (request.kind !== 'permission') throw new Error(`It asks for ${request.kind}`)
    const { requestId, options } = request
    await root.handlers.agent.answerRequest(sessionId, requestId, {
      kind: 'permission',
      optionId: options[0]!.optionId,
    })
    // A chip that is gone gives undefined, which `??` turns into a null to compare with.
    for (const window of both) await see(window, `${middle} ?? null`).toBeNull()
    await expect.poll(() => panel.counts.at(-1), patiently).toBe(0)
    expect(displayed()).toBe('0')

    leaveWindows()
    await expect.poll(() => both.some(({ focused }) => focused), patiently).toBe(false)
    const { id: taskId } = await root.handlers.app.createTask('Release', '')
    // The doubled backslashes leave `\033` and `\007` for printf to turn into control bytes. The
    // long sleep in the command below keeps the program running after it has asked, so the notice
    // goes because the terminal is closed, not because the program ended by itself.
    const asks = `printf '\\033]7501;state=blocked:kind=question:title=RGVwbG95Pw==\\007'`
    const { terminalId } = await root.handlers.terminal.start({ taskId, initialCommand: `sleep 1; ${asks}; sleep 600` })
    await expect.poll(displayed, patiently).toBe('1')
    for (const window of both) await see(window, middle).toBe('1 needs you')
    await root.handlers.terminal.close(terminalId)
    await expect.poll(displayed, patiently).toBe('0')
    await dunst.kill()
  })

  test('is told of while no window is open, and its click opens one', async () => {
    await using dunst = await startNotificationServer()
    using asking = openAskingAgent()
    const { root, folder, agent } = asking
    const { windows } = await startTestDesktop(root, folder, { isPainted: true })
    const { id: taskId } = await root.handlers.app.createTask('Release', '')
    const ask = () =>
      root.handlers.agent.startSession({
        adapterId: 'custom:a',
        worktreePath: agent.folder,
        taskId,
        initialPrompt: 'Ask',
      })
    const { sessionId } = await ask()
    await expect.poll(displayed, patiently).toBe('1')
    run('dunstctl', 'action', '0')
    // `windows.main()` gives nothing until the click has opened a window, so the poll goes on
    // until then. The new window must show both the task and the session.
    await expect.poll(() => windows.main() && windows.shows(windows.main()!), patiently).toEqual({ taskId, sessionId })
    await dunst.kill()
  })
})
