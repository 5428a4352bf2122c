/*
 * Opens the screens of a furnished profile in a real browser and measures them: accessibility
 * rules and console errors, controls that are cut off or covered, and what is in view in a window
 * as small as zoom leaves it. Places are address hashes that `goTo` opens and waits for, and the
 * checks then run inside the page. One served profile is shared by all tests, so a test that
 * changes a setting also registers its way back. Findings are gathered by place where possible, so
 * that one run tells of all of them.
 */
import { AxeBuilder } from '@axe-core/playwright'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { customAgentsKey } from '#common/agents/custom-agents.ts'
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
/**
 * Hashes without their leading slash, which `goTo` puts in front.
 */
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
  // The dark scheme changes colours and not structure, so contrast is the only rule worth asking
  // again there.
  const { violations } = await (colorsOnly ? axe.withRules('color-contrast') : axe).analyze()
  // Lesser impacts are let pass. Each element is cut to 200 characters of its HTML, enough to find
  // it by.
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .map(({ id, nodes }) => `${id}: ${nodes.map(({ html }) => html.slice(0, 200)).join('\n  ')}`)
}

async function goTo(page: Page, place: string): Promise<void> {
  await page.evaluate((hash) => void (location.hash = hash), `/${place}`)
  await page.locator('main').getByRole('heading').first().waitFor()
  // Waiting for "detached" ends at once if there is no progress bar.
  await page.getByRole('progressbar').first().waitFor({ state: 'detached' })
}

/** Controls that end beyond the window, or beyond what scrolls or cuts them off, and those that no scrolling uncovers. */
const findCutControls = (page: Page): Promise<string[]> =>
  page.evaluate(() => {
    // Only the right edge counts. Every ancestor that scrolls or clips is asked, then the window,
    // with one pixel to spare for rounding: in a window of 390, a control that ends at 390.6
    // passes and one that ends at 391.5 is cut.
    const isCut = (control: Element) => {
      const { right, width } = control.getBoundingClientRect()
      // What has no width or can't be seen is no control to reach, so it is not reported.
      if (width === 0 || !control.checkVisibility({ opacityProperty: true, visibilityProperty: true })) return false
      for (let around = control.parentElement; around; around = around.parentElement) {
        // An ancestor with visible overflow cuts nothing off, so its edge doesn't matter.
        if (getComputedStyle(around).overflowX === 'visible') continue
        if (right > around.getBoundingClientRect().right + 1) return true
      }
      return right > innerWidth + 1
    }
    // Scrolls the control to the middle and asks what lies at its centre. The control, something
    // inside it or one of its labels will do, as a click on a label works too. A point outside the
    // window yields null, which no element contains, so that counts as covered.
    const isCovered = (control: HTMLInputElement) => {
      if (!control.checkVisibility({ opacityProperty: true, visibilityProperty: true })) return false
      control.scrollIntoView({ block: 'center' })
      const { left, width, top, height } = control.getBoundingClientRect()
      const hit = document.elementFromPoint(left + width / 2, top + height / 2)
      return width > 0 && ![control, ...(control.labels ?? [])].some((element) => element.contains(hit))
    }
    // Typed as inputs for the sake of `labels`, which links lack; hence the fallback to an empty
    // list above. A control that is cut is not scrolled to, since `||` stops there.
    return [...document.querySelectorAll<HTMLInputElement>('main :is(button, a, input, select, textarea)')]
      .filter((control) => isCut(control) || isCovered(control))
      .map((control) => control.getAttribute('aria-label') ?? control.textContent)
  })

let served: Awaited<ReturnType<typeof serveLivedIn>>

/**
 * The app has to be built before it can be served. As a function of its own it also gives `served`
 * its type.
 */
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
  // A fade that is still under way would give colours that the contrast rule misjudges.
  await page.emulateMedia({ reducedMotion: 'reduce' })
  const complaints: string[] = []
  page.on('pageerror', ({ message }) => void complaints.push(message))
  page.on('console', (line) => line.type() === 'error' && complaints.push(line.text()))
  const barriers: Record<string, string[]> = {}
  // A place without findings gets no entry, so a clean run leaves an empty object to compare with.
  // "phone" is not "dark" and thus gets the full set of rules.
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
    // The palette is closed again, or it would lie over the first place of the next scheme.
    await page.keyboard.press('Escape')
  }

  await page.setViewportSize({ width: 390, height: 844 })
  await page.emulateMedia({ colorScheme: 'light' })
  for (const place of [...places, `task-detail/${taskId}`]) {
    await goTo(page, place)
    await look(place, 'phone')
    // Content wider than the window makes the document scroll sideways. If something is 412 wide,
    // the entry reads "scrolls sideways: 412".
    const width = await page.evaluate(() => document.documentElement.scrollWidth)
    if (width > 390) barriers[`${place}, phone`] = [`scrolls sideways: ${width}`]
  }
  expect(barriers).toEqual({})
  expect(complaints).toEqual([])
}, 900_000)

/** Spanish has the longer words. */
function speakSpanish(): void {
  // Settings are stored as JSON, so the text needs its quotes. English has to come back, as the
  // last test looks for English names in the same profile.
  const speak = (locale: string) => served.root.settingsWriter.set('locale', JSON.stringify(locale))
  speak('es')
  onTestFinished(() => speak('en'))
}

/** What a browser at 200 % leaves of a small screen. */
const zoomedWindow = { width: 720, height: 360 }

test('every control stays within reach in the language with the longer words, on a phone, in a small window and at 200 %', async () => {
  speakSpanish()
  await using browser = await startBrowser()
  const page = await browser.signIn(served)
  const { tasks } = served.furnishing
  // The status is read from the database. The profile must hold an archived task, or this fails at
  // its first use.
  const archived = tasks.find(({ taskId }) => served.root.db.getTask(taskId)?.status === 'archived')!
  for (const size of [{ width: 390, height: 844 }, { width: 1024, height: 844 }, zoomedWindow]) {
    await page.setViewportSize(size)
    for (const place of [
      // The graph is moved, not scrolled.
      ...places.filter((name) => name !== 'agent-graph'),
      'settings/repositories?view=clean-up',
      ...[tasks[0]!, archived].map(({ taskId }) => `task-detail/${taskId}`),
    ]) {
      await goTo(page, place)
      // "Cargando..." is the Spanish loading text. What is measured before it goes would not be
      // the finished screen.
      await page.getByText('Cargando...').first().waitFor({ state: 'detached' })
      // A row makes room once it has seen what is in it.
      await expect.poll(() => findCutControls(page), { message: `${place}, ${size.width}` }).toEqual([])
    }
  }
}, 300_000)

test('at 200 %, what a person came for is in view without scrolling', async () => {
  speakSpanish()
  await using browser = await startBrowser()
  const page = await browser.signIn(served, { viewport: zoomedWindow })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  // Asks what lies at 90 % of the button's height, so that one cut off at its lower edge fails.
  // With a window of 360, a button at 330 that is 40 high has its centre at 350, in view, but the
  // point asked is 366, which is outside.
  const isInView = (name: string) =>
    expect
      .poll(
        () =>
          button(name).evaluate((element) => {
            const { left, width, top, height } = element.getBoundingClientRect()
            return element.contains(document.elementFromPoint(left + width / 2, top + height * 0.9))
          }),
        { message: `"${name}" in view` },
      )
      .toBe(true)

  await goTo(page, `task-detail/${served.furnishing.tasks[0]!.taskId}`)
  await button('Hacer commit…').click()
  await isInView('Hacer commit')
  // Thirty lines make the prompt as tall as it gets, which must not push the send button out of
  // the window.
  await page.getByRole('textbox', { name: 'Prompt' }).fill('Una línea\n'.repeat(30))
  await isInView('Enviar')

  await goTo(page, 'settings/repositories?view=clean-up')
  await page
    .getByRole('checkbox', { name: /^Seleccionar / })
    .first()
    .click()
  await isInView('Eliminar')

  await goTo(page, 'settings/repositories')
  await button('Añadir carpeta').click()
  await isInView('Seleccionar esta carpeta')

  // Whoever has no agent is reminded of the set-up in the top bar.
  const agents = served.root.db.getSetting(customAgentsKey)!
  // Registered before the agents are taken away, so they return even if a later step fails.
  onTestFinished(() => served.root.settingsWriter.set(customAgentsKey, agents))
  served.root.settingsWriter.set(customAgentsKey, '[]')
  await page.reload()
  await page.getByRole('button', { name: /^Puesta en marcha/ }).waitFor()
  await isInView('Ajustes')
}, 300_000)

test('at 200 %, nothing lies over what the keys have led to', async () => {
  await using browser = await startBrowser()
  const page = await browser.signIn(served, { viewport: { width: 640, height: 360 } })
  // Presses Tab again and again and collects the names of focused elements that something else
  // covers, or that lie outside the window. A name met twice is kept once, and undefined means
  // that the element was seen.
  async function findCovered(presses: number) {
    const covered = new Set<string>()
    for (let press = 0; press < presses; press++) {
      await page.keyboard.press('Tab')
      const name = await page.evaluate(() => {
        const focused = document.activeElement!
        const { left, width, top, height } = focused.getBoundingClientRect()
        const isSeen = focused.contains(document.elementFromPoint(left + width / 2, top + height * 0.9))
        return isSeen ? undefined : (focused.getAttribute('aria-label') ?? focused.textContent)
      })
      if (name !== undefined) covered.add(name)
    }
    return [...covered]
  }

  await goTo(page, `task-detail/${served.furnishing.tasks[1]!.taskId}`)
  await page.getByRole('button', { name: 'Worktrees', exact: true }).click()
  await page.getByRole('treeitem', { name: /^gift-cards/ }).waitFor()
  expect(await findCovered(30)).toEqual([])

  await goTo(page, 'settings/repositories?view=clean-up')
  const worktrees = page.getByRole('checkbox', { name: /^Select / })
  await worktrees.first().focus()
  // Selecting a row brings up the line "1 selected". The Tab presses that follow check that it
  // covers nothing they reach.
  await page.keyboard.press('Space')
  await page.getByText('1 selected').waitFor()
  expect(await findCovered(20)).toEqual([])
}, 300_000)
