/*
 * Follows links in a browser test with a faked backend, to show that an edited prompt is found
 * again under its own link and doesn't leak into another.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import LinkedSessionDialog from './linked-session.flow.tsx'

test("what the person made of a link's prompt is there when the link is followed again", async () => {
  // The cast allows an entry with just these fields. It has to be an agent the form can list.
  const agents = [{ id: 'codex', name: 'Codex', enabled: true, installed: true } as AgentListEntry]
  const client = {
    app: { listTasks: async () => [] },
    agent: { listAdapters: async () => agents, listSessions: async () => [] },
  }
  const follow = async (prompt: string) => {
    // Task and place are the same for each link, so only the prompt can tell the drafts apart.
    const session = { taskId: 't', repoId: 'r', worktreeId: 'w', worktreePath: '/code/shop', prompt, start: false }
    const Page = () => <LinkedSessionDialog session={session} onClose={() => {}} />
    const { screen } = await openTestWindow({ pages: { dashboard: Page }, client })
    return screen
  }
  const prompt = page.getByRole('textbox', { name: 'First message' })
  const first = await follow('Mend the login')
  await expect.element(prompt).toHaveTextContent(/^Mend the login$/)
  await prompt.click()
  // Moves the caret to the end first; a click may leave it inside the text.
  await userEvent.keyboard('{Control>}{End}{/Control} today')
  await expect.element(prompt).toHaveTextContent(/^Mend the login today$/)
  await first.unmount()

  // A second prompt for the same task must begin as the link wrote it.
  const other = await follow('Delete it all')
  await expect.element(prompt).toHaveTextContent(/^Delete it all$/)
  await other.unmount()
  await follow('Mend the login')
  await expect.element(prompt).toHaveTextContent(/^Mend the login today$/)
})
