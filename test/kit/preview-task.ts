import type { Page } from 'playwright-core'

/** Opens a task beside the dashboard's list, or closes it there. A row has its buttons once somebody comes to it. */
export async function previewTask(page: Page, name: string | RegExp): Promise<void> {
  const row = page.locator('[data-stage-card]').filter({ has: page.getByText(name, { exact: true }) })
  await row.hover()
  await row.getByRole('button', { name: /^Preview / }).click()
}
