/*
 * Plays SSH password prompts into a test window through two fake channels, one for prompts and one
 * for their withdrawal, and types as a person would who doesn't notice the change. The single test
 * walks through four prompts in turn, so each step relies on the focus and the open dialog that
 * the step before has left. What counts is the list of answers at the end, since a stray piece of
 * a password would show up there as a further call.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { SshPromptNotice } from '#common/remote/ssh-prompt.ts'
import sshPrompt from '#ui/shell/hosts/ssh-prompt.host.tsx'
import { createChannel, openTestWindow } from '#ui/shell/testing/test-window.tsx'
import SshPromptDialog from './ssh-prompt.flow.tsx'

test('the rest of a password goes nowhere when its prompt is withdrawn', async () => {
  const prompts = createChannel<SshPromptNotice>()
  const dismissals = createChannel<string>()
  const answerSshPrompt = vi.fn<() => Promise<void>>(async () => {})
  await openTestWindow({
    pages: { dashboard: () => <input aria-label="Draft" /> },
    hosts: [sshPrompt],
    flows: { 'ssh-prompt': SshPromptDialog },
    native: {
      bindingKind: 'local',
      remote: {
        onSshPrompt: prompts.on as never,
        onSshPromptDismiss: dismissals.on,
        ackSshPrompt: async () => {},
        answerSshPrompt,
      },
    },
  })
  const draft = page.getByLabelText('Draft')
  await draft.click()
  // The connection's name doubles as the prompt's id, so sending 'Attic' to the dismissals
  // withdraws the prompt of that name.
  const ask = (connectionName: string, more?: Partial<SshPromptNotice>) =>
    prompts.send({
      id: connectionName,
      kind: 'password',
      connectionName,
      origin: 'ssh',
      canSkipKey: false,
      canRemember: false,
      expiresAt: Date.now() + 100_000,
      ...more,
    })
  for (const name of ['Attic', 'Barn', 'Cellar']) ask(name)
  const field = (name: string) => page.getByRole('dialog', { name }).getByLabelText('Password')
  await expect.element(field('Attic')).toHaveFocus()
  await userEvent.keyboard('hun')
  dismissals.send('Attic')
  await expect.element(field('Barn')).toBeVisible()
  // The rest of 'hunter2' arrives after Barn has taken Attic's place; neither the letters nor
  // Enter may count for Barn.
  await userEvent.keyboard('ter2{Enter}')
  await expect.element(field('Barn')).toHaveValue('')

  // A click into the field is a deliberate act, after which Barn takes keys and 'hay' is sent.
  await field('Barn').click()
  await userEvent.keyboard('hay{Enter}')
  await expect.element(field('Cellar')).toHaveFocus()
  await userEvent.keyboard('wi')
  dismissals.send('Cellar')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  await userEvent.keyboard('ne')
  // The draft had focus before the first dialog, so 'ne' would land there if closing the last
  // dialog handed the keys straight back.
  await expect.element(draft).toHaveValue('')

  ask('Den', { wasRefused: true })
  await expect.element(field('Den')).toBeVisible()
  await userEvent.keyboard('yard{Enter}')
  await expect.element(field('Den')).toHaveValue('')
  // Tab, like the click before, brings the person into the field on purpose.
  await userEvent.keyboard('{Tab}')
  await expect.element(field('Den')).toHaveFocus()
  await expect.element(page.getByText('The last answer was not accepted')).toBeVisible()
  expect(answerSshPrompt.mock.calls).toEqual([['Barn', { type: 'submit', value: 'hay', remember: false }]])
})
