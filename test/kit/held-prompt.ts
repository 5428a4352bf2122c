import type { Page } from 'playwright-core'
import { waitUntil } from './processes.ts'
import type { pageClient } from './requests.ts'

/**
 * Sends a prompt that is held. With half a line in an agent's program, a person writes it below. It is taken back,
 * outlives a reload of the page, and is sent once the line is clear. Completes when nothing of it waits any more.
 */
export async function sendHeldPrompt(
  page: Page,
  { agent, terminal }: Pick<ReturnType<typeof pageClient>, 'agent' | 'terminal'>,
  sessionId: string,
  text: string,
): Promise<void> {
  const type = async (keys: string) => {
    const session = (await agent.listSessions()).find(({ id }) => id === sessionId)
    await terminal.sendInput(session!.terminalId!, keys)
  }
  const attempts = () => agent.getTerminalSubmissionRecovery(sessionId)
  await type('half a li')
  await page.getByRole('button', { name: 'Write a prompt' }).click()
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  await prompt.fill(text)
  await prompt.press('Enter')

  const strip = page.getByRole('region', { name: 'Prompt on its way' })
  await strip.getByText('There is text on the terminal').waitFor()
  await strip.getByRole('button', { name: 'Take back' }).click()
  await waitUntil(async () => (await attempts())[0]?.restored, { what: 'the prompt to be back' })
  await prompt.and(page.locator(':focus')).waitFor()
  await page.reload()
  await prompt.getByText(text).waitFor()
  if ((await strip.count()) > 0) throw new Error('A prompt that stands in the composer is offered again')

  await type('\x15')
  await prompt.press('Enter')
  await prompt.getByText(text).waitFor({ state: 'detached' })
  await waitUntil(async () => (await attempts()).length === 0, { what: 'the prompt to arrive' })
}
