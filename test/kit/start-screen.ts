import type { Page } from 'playwright-core'

/** Opens the start screen's dialog and hands it a program that speaks the agent protocol. */
export async function addAgent(page: Page, agent: { name: string; command: string; args?: string[] }): Promise<void> {
  await page.getByRole('button', { name: 'Add agent' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Name').fill(agent.name)
  await dialog.getByLabel('Command').fill(agent.command)
  await dialog.getByLabel('Arguments').fill(agent.args?.join('\n') ?? '')
  await dialog.getByRole('button', { name: 'Add agent' }).click()
  await dialog.waitFor({ state: 'detached' })
}

/** Fills the form for a new session, and sends it. */
export async function startSession(page: Page, { folder, prompt }: { folder: string; prompt: string }): Promise<void> {
  await page.getByLabel('Folder').fill(folder)
  await page.keyboard.press('Escape')
  await page.getByRole('textbox', { name: 'First message' }).fill(prompt)
  await page.keyboard.press('Enter')
}
