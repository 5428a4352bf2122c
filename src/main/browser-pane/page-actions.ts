import type { Locator, Page } from 'playwright-core'
import type { PageAction, WaitCondition } from '#common/browser/operations.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { BrowserOperationError } from './errors.ts'

/**
 * How long a text may be to be typed key by key. A longer one goes in at once, as if pasted: it could be cut off by the
 * time limit.
 */
const typedMaxChars = 200

const elementOf = (page: Page, ref: string) => page.locator(`aria-ref=${ref}`)

/**
 * Fields whose value is set as a whole: keys would go to the day, the month and the year in the order of the system's
 * language.
 */
const valueFields = `input:is(${['date', 'time', 'datetime-local', 'month', 'week', 'color', 'range']
  .map((type) => `[type=${type}]`)
  .join()})`

export async function performPageAction(page: Page, action: PageAction, timeout: number): Promise<void> {
  const { keyboard, mouse } = page
  const write = (text: string) => (text.length > typedMaxChars ? keyboard.insertText(text) : keyboard.type(text))
  switch (action.type) {
    case 'click':
      return elementOf(page, action.ref).click({ timeout, button: action.button, clickCount: action.clickCount })
    case 'type': {
      const { ref, text, clear, submit } = action
      if (ref) {
        const element = elementOf(page, ref)
        const matches = (node: { matches(selector: string): boolean }, selector: string) => node.matches(selector)
        if (await element.evaluate(matches, valueFields, { timeout })) await setValue(element, text, timeout)
        else if (clear) await element.fill(text, { timeout })
        else {
          // Only gives it the focus. What is typed then is typed whole.
          await element.pressSequentially('', { timeout })
          await write(text)
        }
        if (submit) await element.press('Enter', { timeout })
        return
      }
      const valueField = page.locator(`${valueFields}:focus`)
      if (await valueField.count()) await setValue(valueField, text, timeout)
      else {
        if (clear) for (const key of ['ControlOrMeta+A', 'Delete']) await keyboard.press(key)
        await write(text)
      }
      if (submit) await keyboard.press('Enter')
      return
    }
    case 'press':
      return action.ref ? elementOf(page, action.ref).press(action.key, { timeout }) : keyboard.press(action.key)
    case 'hover':
      return elementOf(page, action.ref).hover({ timeout })
    case 'select':
      await elementOf(page, action.ref).selectOption(action.values, { timeout })
      return
    case 'scroll': {
      const { ref, deltaX: left = 0, deltaY: top = 0 } = action
      if (ref) {
        const scrollBy = (element: { scrollBy(by: object): void }, by: object) => element.scrollBy(by)
        return elementOf(page, ref).evaluate(scrollBy, { left, top, behavior: 'instant' }, { timeout })
      }
      const { width, height } = await measureViewport(page)
      await mouse.move(Math.floor(width / 2), Math.floor(height / 2))
      return mouse.wheel(left, top)
    }
  }
}

async function setValue(field: Locator, text: string, timeout: number): Promise<void> {
  await field.fill(text, { timeout })
  // The page's own form of it, such as `2026-03-04T16:05`, may differ. What it can't read at all leaves nothing.
  if (text.trim() === '' || (await field.inputValue({ timeout })) !== '') return
  const type = await field.getAttribute('type', { timeout })
  throw new BrowserOperationError(
    'failed',
    `The field takes no such ${type}, and is empty now. Type it as HTML writes it, such as 2026-03-04 for a date or 16:05 for a time.`,
  )
}

/**
 * Whether an action that ran out of time was done, and only the page that it leads to has not come yet. Who is told
 * otherwise does it again, and sends a form twice. The library tells this apart in its log alone.
 */
export function isOnlyPageAwaited(err: unknown, isLoading: boolean): boolean {
  const log = errorMessage(err)
  return (
    log.includes('waiting for scheduled navigations to finish') || (isLoading && log.includes('elementHandle.press('))
  )
}

export const measureViewport = (page: Page) =>
  page.evaluate<{ width: number; height: number; deviceScaleFactor: number }>(
    '({ width: innerWidth, height: innerHeight, deviceScaleFactor: devicePixelRatio })',
  )

export async function waitForPageCondition(page: Page, condition: WaitCondition, timeout: number): Promise<void> {
  const { text, ref, selector, url } = condition
  const elements = [
    text && page.getByText(text).filter({ visible: true }).first(),
    ref && elementOf(page, ref),
    selector && page.locator(`css=${selector}`).first(),
  ]
  await Promise.all([
    ...elements.map(async (element) => element && element.waitFor({ state: 'visible', timeout })),
    url && page.waitForURL(({ href }) => href.includes(url), { timeout, waitUntil: 'commit' }),
  ])
}
