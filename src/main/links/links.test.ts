import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { openTestBackend } from '#backend/server/testing/test-backend.ts'
import { noWindows, openTestScreen } from '#platform/chromium/testing/test-screen.ts'
import { evaluate } from '#platform/chromium/testing/test-shell.ts'
import { prepareDist } from '../../../scripts/build/prepare.ts'
import { interfaceOf, patiently, see, startTestDesktop } from '../testing/test-desktop.ts'

describe.skipIf(noWindows)('links from outside', { timeout: 300_000 }, () => {
  let closeScreen = () => {}
  beforeAll(async () => {
    closeScreen = await openTestScreen()
    await prepareDist()
  }, 300_000)
  afterAll(() => closeScreen())

  test('open a window where none is, and else the one that shows the task', async () => {
    const { root, folder } = openTestBackend()
    const { id } = await root.handlers.app.createTask('Linked', '')
    const { openLink, windows, shell, lines } = await startTestDesktop(root, folder)

    openLink(`orvane://task/${id}`)
    openLink('orvane://settings/appearance.mode')
    const first = windows.main()!
    expect(shell.windows()).toEqual([first])
    await see(first, 'location.hash').toBe('#/settings/appearance#appearance.mode')

    const second = windows.open()
    await interfaceOf(second)
    await evaluate(first.page, `location.hash = '#/task-detail/${id}'`)
    await expect.poll(() => windows.shows(first)?.taskId, patiently).toBe(id)
    second.focus()
    openLink(`orvane://TASK/${id}?comment=1`)
    await expect.poll(() => first.focused, patiently).toBe(true)
    await evaluate(second.page, `__native.protocol.openLink('orvane://task/new?prompt=Try%20it')`)
    await see(second, `document.querySelector('[role=dialog]')?.textContent.includes('Try it')`).toBe(true)

    openLink('https://example.com/?token=secret')
    expect(JSON.stringify(lines)).toContain('what was to be opened is no link')
    expect(JSON.stringify(lines)).not.toContain('secret')
  })
})
