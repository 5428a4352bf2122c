import type { Page } from 'playwright-core'

/** Opens the agent picker's dialog and hands it a program that speaks the agent protocol. */
export async function addAgent(page: Page, agent: { name: string; command: string; args?: string[] }): Promise<void> {
  await page.getByRole('button', { name: /^Agent: / }).click()
  await page.getByRole('option', { name: 'Add your own agent' }).click()
  const dialog = page.getByRole('dialog', { name: 'Add your own agent' })
  await dialog.getByLabel('Name').fill(agent.name)
  await dialog.getByLabel('Command').fill(agent.command)
  await dialog.getByLabel('Arguments').fill(agent.args?.join('\n') ?? '')
  await dialog.getByRole('button', { name: 'Add agent' }).click()
  await dialog.waitFor({ state: 'detached' })
}

interface NewTask {
  /** The folder to work in. Without one, the task gets a folder of its own. */
  folder?: string
  prompt: string
  /** The agent works in the folder itself, and not in a worktree. */
  inPlace?: boolean
}

/** Writes a task on the first page and starts it. Who is asked whether a folder is trusted says yes. */
export async function startTask(page: Page, { folder, prompt, inPlace = false }: NewTask): Promise<void> {
  if (folder !== undefined) {
    await page.getByRole('button', { name: 'Repository', exact: true }).click()
    const picker = page.getByRole('combobox', { name: /^Name, path or address/ })
    await picker.fill(folder)
    await page.getByRole('option', { name: `Open ${folder}` }).click()
    await picker.waitFor({ state: 'detached' })
  }
  if (inPlace) {
    await page.getByRole('button', { name: /^New branch from/ }).click()
    await page.getByRole('button', { name: 'As it is now' }).click()
    await page.keyboard.press('Escape')
  }
  await page.getByRole('textbox', { name: 'What is to be done' }).fill(prompt)
  await page.getByRole('button', { name: 'Start task' }).click()
  const trust = page.getByRole('button', { name: 'Trust and start' })
  const launched = page.waitForURL(/task-detail/)
  await Promise.race([trust.click(), launched]).catch(() => {})
  await launched
}
