/*
 * Drives the launcher window in a real desktop against a test backend, pressing its buttons by
 * script. Both tests begin with no main window and check that what the launcher starts ends up in
 * one.
 */
import { describe, expect, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
import { openTestBackend } from '#backend/server/testing/test-backend.ts'
import { noWindows } from '#platform/chromium/testing/test-screen.ts'
import { scriptedAgent } from '#test/kit/scripted-agent.ts'
import { patiently, see, shareTestScreen, startTestDesktop } from '../testing/test-desktop.ts'

describe.skipIf(noWindows)('the launcher window', { timeout: 300_000 }, () => {
  shareTestScreen()

  test('starts a task where no window was open, and a main window shows it', async () => {
    using agent = scriptedAgent()
    const { root, folder } = openTestBackend()
    const { command, args } = agent
    // The agent is a scripted process entered in the settings as a custom one, stored before the
    // desktop starts.
    const agents = [{ id: 'a', name: 'Scripted', command, args, env: {}, kind: 'acp' }]
    root.settingsWriter.set(customAgentsKey, JSON.stringify(agents))
    const { windows, shell, showLauncher } = await startTestDesktop(root, folder)

    showLauncher()
    // The second call must not open another window, which the list of exactly one window below
    // proves.
    showLauncher()
    const launcher = windows.launcher()!
    expect(shell.windows()).toEqual([launcher])
    await see(launcher, `document.activeElement.getAttribute('aria-label')`).toBe('What is to be done')
    await launcher.page.devtools.send('Input.insertText', { text: 'Say hello' })
    // Only an enabled button counts, and exactly one must match. The click waits 50 ms so that the
    // count is returned first: starting the task ends with this window closed.
    await see(
      launcher,
      `[...document.querySelectorAll('button:enabled:not([aria-disabled=true])')]
        .filter((button) => (button.ariaLabel ?? button.textContent) === 'Start task')
        .map((button) => setTimeout(() => button.click(), 50)).length`,
    ).toBe(1)

    // The dot after the last slash demands a task id that is not empty.
    await expect.poll(() => windows.main()?.page.url, patiently).toMatch(/#\/task-detail\/./)
    const main = windows.main()!
    // The window opens at once, while the task is still being launched.
    await expect.poll(async () => (await root.handlers.app.listTasks()).length, patiently).toBe(1)
    // Reads the task only once the list holds it, so `task` is there for the comparison of ids.
    const [task] = await root.handlers.app.listTasks()
    await expect.poll(() => windows.shows(main), patiently).toMatchObject({ taskId: task!.id })
    // Nobody closes the launcher here: handing the task over does.
    await expect.poll(() => launcher.destroyed, patiently).toBe(true)
  })

  test('leads to the voice settings, which a main window shows', async () => {
    const { root, folder } = openTestBackend()
    const { windows, showLauncher } = await startTestDesktop(root, folder)
    showLauncher()
    const launcher = windows.launcher()!
    // Matches the `aria-label` where there is one, else the text, and expects a single button of
    // that name. The click is delayed here too, so that the answer comes before its effects.
    const press = (name: string) =>
      see(
        launcher,
        `[...document.querySelectorAll('button')]
          .filter((button) => (button.ariaLabel ?? button.textContent) === '${name}')
          .map((button) => setTimeout(() => button.click(), 50)).length`,
      ).toBe(1)
    await press('Set up dictation')
    // Pressed second, from within the launcher; the main window that shows the settings did not
    // exist before.
    await press('Voice settings')
    await expect.poll(() => windows.main()?.page.url, patiently).toContain('#/settings/voice')
  })
})
