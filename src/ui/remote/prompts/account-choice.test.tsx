/*
 * Runs the account dialog in a test window with a native bridge made of channels and mocks. Four
 * questions arrive at once and show one after another: the first two are answered, the third is
 * withdrawn and the fourth is cancelled. At the end the focus must be back in the draft, and the
 * mocks must hold what was acknowledged and answered.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { AccountChoiceNotice } from '#common/remote/account-choice.ts'
import accountChoice from '#ui/shell/hosts/account-choice.host.tsx'
import { createChannel, openTestWindow } from '#ui/shell/testing/test-window.tsx'
import AccountChoiceDialog from './account-choice.flow.tsx'

test('a window asks whose account each host is to use, and gives the keyboard back', async () => {
  const questions = createChannel<AccountChoiceNotice>()
  const dismissals = createChannel<string>()
  const ackAccountChoice = vi.fn<() => Promise<void>>(async () => {})
  const answerAccountChoice = vi.fn<() => Promise<void>>(async () => {})
  await openTestWindow({
    pages: { dashboard: () => <input aria-label="Draft" /> },
    hosts: [accountChoice],
    flows: { 'account-choice': AccountChoiceDialog },
    native: {
      bindingKind: 'local',
      remote: {
        onAccountChoice: questions.on as never,
        ackAccountChoice,
        onAccountChoiceDismiss: dismissals.on,
        answerAccountChoice,
      },
    },
  })
  const draft = page.getByLabelText('Draft')
  // Gives the draft the focus before a dialog opens, so that its return can be checked.
  await draft.click()
  const ask = (id: string, connectionName: string) =>
    questions.send({ id, connectionName, serverEmail: 'ada@example.com', localEmail: 'bob@example.com' })
  for (const [id, name] of Object.entries({ q1: 'Attic', q2: 'Barn', q3: 'Cellar', q4: 'Den' })) ask(id, name)
  const title = (name: string) => page.getByRole('dialog', { name: `Choose the account for ${name}` })

  // Whoever was typing changes nothing.
  await expect.element(title('Attic').getByRole('radio', { name: 'ada@example.com' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  // Moves from `keep` to `switch`, still in the first dialog, which Enter hasn't answered.
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(page.getByRole('radio', { name: 'bob@example.com' })).toBeChecked()
  // Tab goes from the radio list to the cancel button and then to the submit button, which Enter
  // presses.
  await userEvent.keyboard('{Tab}{Tab}{Enter}')
  // The `switch` given for the first host must not carry over to the second.
  await expect.element(title('Barn').getByRole('radio', { name: 'ada@example.com' })).toBeChecked()
  await page.getByRole('button', { name: 'Use account' }).click()
  await expect.element(title('Cellar')).toBeVisible()
  // Withdrawn from outside, so `q3` is acknowledged below but has no answer.
  dismissals.send('q3')
  await expect.element(title('Den')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(draft).toHaveFocus()
  expect([ackAccountChoice.mock.calls, answerAccountChoice.mock.calls]).toEqual([
    ['q1', 'q2', 'q3', 'q4'].map((id) => [id, true]),
    [
      ['q1', 'switch'],
      ['q2', 'keep'],
      ['q4', 'cancel'],
    ],
  ])
})
