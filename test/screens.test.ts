import { AxeBuilder } from '@axe-core/playwright'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { prepareDist } from '../scripts/build/prepare.ts'
import { startBrowser } from './kit/browser.ts'
import { furnishProfile } from './kit/lived-in/profile.ts'
import { serveProfile } from './kit/lived-in/served-profile.ts'

const settings = [
  'general',
  'appearance',
  'keyboard-shortcuts',
  'notifications',
  'voice',
  'tasks',
  'chat-terminal',
  'actions',
  'agents',
  'agent-tools',
  'approvals',
  'repositories',
  'integrations',
  'remote-access',
  'updates',
  'advanced',
  'help',
]
const places = [
  'dashboard?seg=tasks',
  'dashboard?seg=todo',
  'dashboard?seg=automations',
  'agent-graph',
  ...settings.map((name) => `settings/${name}`),
]

/** What keeps somebody from using the screen who can't see it well, or has no pointer. */
async function findBarriers(page: Page, colorsOnly: boolean): Promise<string[]> {
  const axe = new AxeBuilder({ page })
    .options({ resultTypes: ['violations'] })
    // Else each look opens a further page, which only frames of other origins need.
    .setLegacyMode()
  const { violations } = await (colorsOnly ? axe.withRules('color-contrast') : axe).analyze()
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .map(({ id, nodes }) => `${id}: ${nodes.map(({ html }) => html.slice(0, 200)).join('\n  ')}`)
}

async function goTo(page: Page, place: string): Promise<void> {
  await page.evaluate((hash) => void (location.hash = hash), `/${place}`)
  await page.locator('main').getByRole('heading').first().waitFor()
  await page.getByRole('progressbar').first().waitFor({ state: 'detached' })
}

/** Controls that end beyond the window, or beyond what scrolls or cuts them off. */
const findCutControls = (page: Page): Promise<string[]> =>
  page.evaluate(() => {
    const isCut = (control: Element) => {
      const { right, width } = control.getBoundingClientRect()
      if (width === 0 || !control.checkVisibility({ opacityProperty: true, visibilityProperty: true })) return false
      for (let around = control.parentElement; around; around = around.parentElement) {
        if (getComputedStyle(around).overflowX === 'visible') continue
        if (right > around.getBoundingClientRect().right + 1) return true
      }
      return right > innerWidth + 1
    }
    return [...document.querySelectorAll('main :is(button, a, input, select, textarea)')]
      .filter(isCut)
      .map((control) => control.getAttribute('aria-label') ?? control.textContent)
  })

let served: Awaited<ReturnType<typeof serveLivedIn>>

async function serveLivedIn() {
  await prepareDist()
  return serveProfile((root) => furnishProfile(root))
}

beforeAll(async () => {
  served = await serveLivedIn()
})
afterAll(() => served[Symbol.asyncDispose]())

test('every screen of a lived-in profile can be used by everybody, in both schemes and on a phone, and complains of nothing', async () => {
  await using browser = await startBrowser()
  const page = await browser.signIn(served)
  await page.emulateMedia({ reducedMotion: 'reduce' })
  const complaints: string[] = []
  page.on('pageerror', ({ message }) => void complaints.push(message))
  page.on('console', (line) => line.type() === 'error' && complaints.push(line.text()))
  const barriers: Record<string, string[]> = {}
  const look = async (name: string, colorScheme: string) => {
    const found = await findBarriers(page, colorScheme === 'dark')
    if (found.length > 0) barriers[`${name}, ${colorScheme}`] = found
  }

  const { taskId } = served.furnishing.tasks[0]!
  for (const colorScheme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme })
    for (const place of places) {
      await goTo(page, place)
      await look(place, colorScheme)
    }
    await goTo(page, `task-detail/${taskId}`)
    await look('a task', colorScheme)
    await page.keyboard.press('F1')
    await page.getByRole('dialog', { name: 'Go to' }).getByRole('option').first().waitFor()
    await look('the palette', colorScheme)
    await page.keyboard.press('Escape')
  }

  await page.setViewportSize({ width: 390, height: 844 })
  await page.emulateMedia({ colorScheme: 'light' })
  for (const place of [...places, `task-detail/${taskId}`]) {
    await goTo(page, place)
    await look(place, 'phone')
    const width = await page.evaluate(() => document.documentElement.scrollWidth)
    if (width > 390) barriers[`${place}, phone`] = [`scrolls sideways: ${width}`]
  }
  expect(barriers).toEqual({})
  expect(complaints).toEqual([])
}, 900_000)

test('every control stays within reach in the language with the longer words, on a phone and in a small window', async () => {
  const speak = (locale: string) => served.root.settingsWriter.set('locale', JSON.stringify(locale))
  speak('es')
  onTestFinished(() => speak('en'))
  await using browser = await startBrowser()
  const page = await browser.signIn(served)
  const { tasks } = served.furnishing
  const archived = tasks.find(({ taskId }) => served.root.db.getTask(taskId)?.status === 'archived')!
  const cut: Record<string, string[]> = {}
  for (const width of [390, 1024]) {
    await page.setViewportSize({ width, height: 844 })
    for (const place of [
      // The graph is moved, not scrolled.
      ...places.filter((name) => name !== 'agent-graph'),
      'settings/repositories?view=clean-up',
      ...[tasks[0]!, archived].map(({ taskId }) => `task-detail/${taskId}`),
    ]) {
      await goTo(page, place)
      await page.getByText('Cargando...').first().waitFor({ state: 'detached' })
      const found = await findCutControls(page)
      if (found.length > 0) cut[`${place}, ${width}`] = found
    }
  }
  expect(cut).toEqual({})
}, 300_000)
