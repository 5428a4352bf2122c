import type { Page } from 'playwright-core'

/** The button that has the focus on a step of the set-up, once it leads on. */
export const forwardOf = (page: Page, step: string) =>
  page.getByRole('region', { name: step, exact: true }).locator('footer button:focus:not([aria-disabled="true"])')

/** Goes through the set-up of a newcomer by keyboard, and ends where the first task is written. */
export async function passSetUp(page: Page): Promise<void> {
  for (const step of ['Agents', 'Repositories', 'Look']) await forwardOf(page, step).press('Enter')
  await page.getByRole('textbox', { name: 'What is to be done' }).waitFor()
}
