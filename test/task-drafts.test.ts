import { chromium } from 'playwright-core'
import { build, type Rolldown } from 'vite'
import { expect, onTestFinished, test } from 'vitest'
import { startTestServer } from '#backend/server/testing/test-backend.ts'
import { findBrowser } from '#platform/chromium/find-browser.ts'

async function bundlePage(): Promise<string> {
  const [{ output }] = (await build({
    configFile: false,
    logLevel: 'silent',
    define: { 'process.env.NODE_ENV': '"production"' },
    build: {
      write: false,
      minify: false,
      lib: { entry: 'src/ui/foundation/drafts/testing/drafts-page.ts', formats: ['iife'], name: 'page' },
    },
  })) as [Rolldown.RolldownOutput]
  return output[0].code
}

test('two browsers edit one draft, one of them offline, and end on the same text and revision', async () => {
  const [{ root, server, signIn }, script, browser] = await Promise.all([
    startTestServer(),
    bundlePage(),
    chromium.launch({ executablePath: findBrowser() ?? undefined }),
  ])
  onTestFinished(() => browser.close())
  const { id: taskId } = root.db.createTask({ name: 'Drafts', prompt: '' })
  const [own, tab] = [
    { taskId, draftId: '' },
    { taskId, draftId: 'tab' },
  ]

  async function open() {
    const page = await browser.newPage()
    let isOffline = false
    await page.route('**/api/**', (route) => (isOffline ? route.abort() : route.continue()))
    await page.addInitScript(script)
    await page.goto(`${server.origin}/#${signIn().token}`)
    const call = (name: string, argument: object) => page.evaluate(`drafts.${name}(${JSON.stringify(argument)})`)
    await call('follow', own)
    return { page, call, setOffline: (offline: boolean) => (isOffline = offline) }
  }
  const [desk, train] = await Promise.all([open(), open()])
  async function agreeOn(ref: typeof own, text: string) {
    await expect.poll(() => root.db.getTaskDraft(taskId, ref.draftId)?.text).toBe(text)
    const { rev } = root.db.getTaskDraft(taskId, ref.draftId)!
    for (const { call } of [desk, train]) await expect.poll(() => call('read', ref)).toMatchObject({ text, rev })
  }

  await desk.call('type', { ...own, text: 'Mend the login page today' })
  await agreeOn(own, 'Mend the login page today')

  train.setOffline(true)
  await train.call('type', { ...own, text: 'Mend the login page today, with a test' })
  await train.call('type', { ...tab, text: 'Written in a tunnel' })
  await desk.call('type', { ...own, text: 'Rewrite the login page today' })
  await expect.poll(() => root.db.getTaskDraft(taskId, '')?.text).toBe('Rewrite the login page today')
  // What was not sent outlives its page.
  await train.page.reload()
  train.setOffline(false)
  await agreeOn(own, 'Rewrite the login page today, with a test')
  await agreeOn(tab, 'Written in a tunnel')

  await desk.call('remove', tab)
  await expect.poll(() => train.call('read', tab)).toEqual({ tabs: [] })
  await train.call('type', { ...own, text: '' })
  await expect.poll(() => desk.call('read', own)).toEqual({ rev: null, tabs: [] })
  expect(root.db.listTaskDrafts(taskId)).toEqual([])
})
