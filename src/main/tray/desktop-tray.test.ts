/*
 * Checks on a Linux desktop bus what the tray menu, the icon's count and a system-wide key do,
 * with a test panel in the place of the desktop's own. The first test follows one permission
 * request from the agent to the menu, through its row into a window, and on to the answer that
 * clears it. The second lets the test itself play a running profile and changes that profile's
 * window list.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test } from 'vitest'
import { openTestBackend } from '#backend/server/testing/test-backend.ts'
import { noWindows } from '#platform/chromium/testing/test-screen.ts'
import { startTestPanel } from '#platform/linux/testing/test-panel.ts'
import { claimInstance } from '#platform/single-instance.ts'
import { missingProgram } from '#test/kit/system-programs.ts'
import { windowListFolder } from '../profiles/profile-folders.ts'
import { testProfile } from '../profiles/testing/test-profiles.ts'
import { writeWindowList } from '../profiles/window-list.ts'
import { openAskingAgent, patiently, see, shareTestScreen, startTestDesktop } from '../testing/test-desktop.ts'

const noDesktop = noWindows ?? missingProgram('dbus-daemon') ?? missingProgram('xdotool')

describe.skipIf(noDesktop || process.platform !== 'linux')('tray, badge and key', { timeout: 300_000 }, () => {
  shareTestScreen()

  test('a question shows in tray and badge with no window open, its row leads there, and the answer clears all', async () => {
    using asking = openAskingAgent()
    const { root, folder, agent } = asking
    // The panel runs before the desktop starts, so the tray finds somebody to register with.
    const panel = await startTestPanel()
    onTestFinished(() => panel.end())
    // The tray waits for `afterStart`, which settles only with `isPainted`.
    const { windows } = await startTestDesktop(root, folder, { isPainted: true })
    // The first entry of the menu is the status text, read anew on each try.
    const head = async () => (await panel.readMenu())[0]?.label
    await expect.poll(() => panel.registered, patiently).toHaveLength(1)
    await expect.poll(head).toBe('Nothing needs you')

    const { sessionId } = await root.handlers.agent.startSession({
      adapterId: 'custom:a',
      worktreePath: agent.folder,
      initialPrompt: 'Ask',
    })
    await expect.poll(head, patiently).toBe('1 task needs you')
    // The panel keeps the counts it was sent, and the last one is what the icon shows now.
    await expect.poll(() => panel.counts.at(-1)).toBe(1)
    await expect.poll(async () => (await panel.readIcon()).toolTip).toBe('1 task needs you')

    // The entry after the status is the first task that waits.
    const [, row] = await panel.readMenu()
    expect(row).toMatchObject({ hasIcon: true })
    await panel.chooseId(row!.id)
    // No window was open until now, so choosing the row has to open one at the session's address.
    await expect.poll(() => windows.main()?.page.url, patiently).toContain(sessionId)
    // From now on the window tells what waits.
    await see(windows.main()!, `document.querySelector('header')?.textContent`).toContain('1')

    // The expected title below is read just once, so this waits until the window bears the
    // session's name.
    await expect.poll(() => windows.main()?.title, patiently).toContain('Ask')
    const listed = async () => (await panel.readMenu()).find(({ label }) => label === 'Windows')?.items
    await expect.poll(async () => (await listed())?.map(({ label }) => label)).toContain(windows.main()?.title)

    const request = root.agent.listSessions()[0]!.pendingRequests![0]!
    if (request.kind !== 'permission') throw new Error(`It asks for ${request.kind}`)
    const { requestId, options } = request
    // Answers through the back end and not in the page, so the count has to fall without a click
    // in the window.
    await root.handlers.agent.answerRequest(sessionId, requestId, {
      kind: 'permission',
      optionId: options[0]!.optionId,
    })
    await expect.poll(() => panel.counts.at(-1), patiently).toBe(0)
    // Only the waiting text has to go; what the status says instead is left open.
    await expect.poll(head).not.toBe('1 task needs you')

    // Goes to the screen and not to a page, as a person's key press would.
    spawnSync('xdotool', ['key', 'shift+alt+n'])
    await expect.poll(() => windows.launcher() !== undefined, patiently).toBe(true)
    // The browser that shows the windows has no icon of its own.
    expect(panel.registered).toHaveLength(1)
  })

  test('the windows of another profile are listed as they are now', async () => {
    const { root, folder } = openTestBackend()
    const panel = await startTestPanel()
    onTestFinished(() => panel.end())
    const { profiles } = await startTestDesktop(root, folder, { isPainted: true })
    const work = testProfile('workworkwo', 'Work')
    const dataFolder = join(profiles.root, work.id)
    mkdirSync(windowListFolder(dataFolder), { recursive: true })
    await profiles.update((state) => ({ ...state, profiles: [work] }))
    // The test claims the profile's data folder, so the menu takes Work for a running instance.
    expect(await claimInstance(dataFolder, { argv: [], cwd: '/' }, () => {})).toEqual({ is: 'ours' })

    // Gives an empty list while the menu has no entry for Work, and leaves out entries without a
    // label.
    const listed = async () => {
      const { items = [] } = (await panel.readMenu()).find(({ label }) => label === 'Work (running)') ?? {}
      return items.flatMap(({ label }) => label ?? [])
    }
    await expect.poll(() => panel.registered, patiently).toHaveLength(1)
    // The second round keeps the window's id and changes only its label, so it passes only if the
    // list is read again.
    for (const label of ['Dashboard', 'Tests']) {
      writeWindowList(dataFolder, { windows: [{ id: 3, label }], lastFocused: 3, focusedAt: 9 })
      await expect.poll(listed, patiently).toEqual(['New window', label, 'Quit Work'])
    }
  })
})
