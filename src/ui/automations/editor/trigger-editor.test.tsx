/*
 * Runs the automation editor in a real browser page against a stubbed backend, and checks what
 * reaches that backend or the surrounding window. The tests cover merging with a change saved
 * elsewhere, saving again after a lost answer, guarding unsaved text and asking for a provider
 * connection. Each test opens its own window with the editor as the dashboard page, and polls
 * where the result of a save arrives only later.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AiTrigger } from '#common/automations/automation.ts'
import type { RepoRecord } from '#common/repositories/catalog.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import { connectRequest } from '#ui/providers/connect/connect-requests.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { TriggerEditor } from './trigger-editor.tsx'

/**
 * Empty answers for the lists the window may ask for; a test adds or replaces only the calls it is
 * about.
 */
const lists = {
  app: { getRepos: async () => [], listTaskGroups: async () => [] },
  agent: { listAdapters: async () => [], listClaudeAccounts: async () => [] },
  provider: { listProviders: async () => [] },
}

// The editor opens with the prompt "Tidy" while the backend already holds "Tidy all carts". Since
// the prompt isn't touched here, the save must take the newer one and send it along with the new
// name.
test('saving a new name leaves the prompt that another window has saved meanwhile', async () => {
  const saved = { id: 'a', name: 'Nightly', provider: 'github', query: 'is:open', prompt: 'Tidy' } as AiTrigger
  // What `listTriggers` returns at save time, deliberately different from the `saved` prop.
  const current = { ...saved, prompt: 'Tidy all carts', rootFolder: '/shop' }
  const updateTrigger = vi.fn<BackendClient['aiTriggers']['updateTrigger']>(async () => current)
  await openTestWindow({
    pages: { dashboard: () => <TriggerEditor saved={{ ...saved, rootFolder: '/shop' }} onClose={() => {}} /> },
    client: { ...lists, aiTriggers: { listTriggers: async () => [current], updateTrigger } },
  })
  await page.getByRole('textbox', { name: 'Name', exact: true }).fill('Weekly')
  await page.getByRole('button', { name: 'Save' }).click()
  // The save lists the automations before it updates, so the call comes some time after the click.
  await expect.poll(() => updateTrigger.mock.calls[0]?.[1]).toMatchObject({ name: 'Weekly', prompt: 'Tidy all carts' })
})

// Plays the case where the backend does the work but its answer is lost. The second save must find
// the stored automation in a fresh list and update it.
test('an automation whose making got no answer is not made a second time', async () => {
  const stored: AiTrigger[] = []
  const createTrigger = vi.fn<BackendClient['aiTriggers']['createTrigger']>(async (input) => {
    // Stored before the throw, so the next listing contains it even though the form only saw a
    // failure.
    stored.push({ ...input, id: 'new' } as AiTrigger)
    throw new ConnectionLostError()
  })
  // `stored[0]` exists by the time this runs, because the failed creation has filled it.
  const updateTrigger = vi.fn<BackendClient['aiTriggers']['updateTrigger']>(async () => stored[0]!)
  const shop = { id: 'shop', name: 'shop', path: '/home/ada/shop' } as RepoRecord
  await openTestWindow({
    pages: { dashboard: () => <TriggerEditor saved={undefined} onClose={() => {}} /> },
    client: {
      ...lists,
      app: { ...lists.app, getRepos: async () => [shop], getHomeDirectory: async () => '/home/ada' },
      aiTriggers: { listTriggers: async () => [...stored], createTrigger, updateTrigger },
    },
  })
  await page.getByRole('textbox', { name: 'Name', exact: true }).fill('Nightly')
  await page.getByRole('textbox', { name: 'Prompt' }).fill('Tidy')
  await page.getByRole('button', { name: /^Repository or folder: / }).click()
  // One search field serves two ways of choosing: "~/sh" finds the known repository through its
  // shortened home path, and "/shop", which is no known repository, is offered as a plain folder.
  const search = page.getByRole('combobox', { name: 'Name or path' })
  // As the list shows it.
  await search.fill('~/sh')
  await expect.element(page.getByRole('option', { name: /^shop/ })).toBeVisible()
  await search.fill('/shop')
  await page.getByRole('option', { name: 'Use /shop' }).click()
  await page.getByRole('button', { name: 'Save' }).click()
  // Waiting for the message also makes sure the first save has ended; a submit during a running
  // save is ignored.
  await expect.element(page.getByText('Orvane did not answer')).toBeVisible()
  // A changed prompt shows that the second save carries the current text and doesn't merely notice
  // the earlier one.
  await page.getByRole('textbox', { name: 'Prompt' }).fill('Tidy all carts')
  await page.getByRole('button', { name: 'Save' }).click()
  await expect.poll(() => updateTrigger.mock.calls[0]).toMatchObject(['new', { prompt: 'Tidy all carts' }])
  // The second save went through an update, so the count of creations stays at one.
  expect(createTrigger).toHaveBeenCalledOnce()
})

// Goes through both ways of leaving, Escape and navigation, and then through the case where
// nothing is left to lose.
test('what was written of an automation is given up only knowingly', async () => {
  const onClose = vi.fn<() => void>()
  const saved = { id: 'a', name: 'Nightly', provider: 'github', query: 'repo:acme/app', prompt: 'Tidy' } as AiTrigger
  const { router } = await openTestWindow({
    pages: { dashboard: () => <TriggerEditor saved={saved} onClose={onClose} /> },
    client: lists,
  })
  const prompt = page.getByRole('textbox', { name: 'Prompt' })
  const question = page.getByRole('alertdialog', { name: 'Discard what you wrote?' })
  await prompt.fill('Tidy all carts')
  await userEvent.keyboard('{Escape}')
  await question.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(prompt).toHaveValue('Tidy all carts')
  expect(onClose).not.toHaveBeenCalled()

  // Not awaited, as the question this raises has to be answered by the next step.
  void router.navigate({ to: '/agent-graph' })
  await question.getByRole('button', { name: 'Cancel' }).click()
  await expect.element(prompt).toHaveValue('Tidy all carts')
  expect(router.state.location.pathname).toBe('/dashboard')

  // Typing the original text back makes the form equal to its start, so Escape closes it without a
  // question.
  await prompt.fill('Tidy')
  await userEvent.keyboard('{Escape}')
  // Exactly one call also proves that neither of the cancelled attempts closed the editor.
  expect(onClose).toHaveBeenCalledOnce()
})

// The button only files a request in a shared store, so the test reads that store and needs no
// provider dialog.
test('a source of issues that is not connected yet can be connected from the form', async () => {
  await openTestWindow({
    pages: { dashboard: () => <TriggerEditor saved={undefined} onClose={() => {}} /> },
    client: { ...lists, aiTriggers: { listTriggers: async () => [] } },
  })
  await page.getByRole('button', { name: 'Connect Jira' }).click()
  expect(connectRequest.read()?.providerId).toBe('jira')
})
