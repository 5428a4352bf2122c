import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AiTrigger } from '#common/automations/automation.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { TriggerEditor } from './trigger-editor.tsx'

test('what was written of an automation is given up only knowingly', async () => {
  const onClose = vi.fn<() => void>()
  const saved = { id: 'a', name: 'Nightly', provider: 'github', query: 'repo:acme/app', prompt: 'Tidy' } as AiTrigger
  const { router } = await openTestWindow({
    pages: { dashboard: () => <TriggerEditor saved={saved} onClose={onClose} /> },
    client: {
      app: { getRepos: async () => [], listTaskGroups: async () => [] },
      agent: { listAdapters: async () => [], listClaudeAccounts: async () => [] },
      provider: { listProviders: async () => [] },
    },
  })
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  const question = page.getByRole('alertdialog', { name: 'Discard what you wrote?' })
  await prompt.fill('Tidy all carts')
  await userEvent.keyboard('{Escape}')
  await question.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(prompt).toHaveValue('Tidy all carts')
  expect(onClose).not.toHaveBeenCalled()

  void router.navigate({ to: '/agent-graph' })
  await question.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(prompt).toHaveValue('Tidy all carts')
  expect(router.state.location.pathname).toBe('/dashboard')

  await prompt.fill('Tidy')
  await userEvent.keyboard('{Escape}')
  expect(onClose).toHaveBeenCalledOnce()
})
