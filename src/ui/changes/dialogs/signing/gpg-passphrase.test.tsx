/*
 * Runs the passphrase prompt in a test window with a fake event hub, and checks the tab ids across
 * page changes. Signing requests are emitted by hand, and the answer's promise is settled by the
 * test, so repeats can arrive while an answer is still on its way.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { createEventHub } from '#ui/foundation/client/event-hub.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import gpgPassphrase from './gpg-passphrase.host.tsx'
import { createTabIds } from './tab-ids.ts'

test('a repeated request opens one prompt, again only after a lost answer, and a withdrawn one spills no passphrase', async () => {
  const { events, emit } = createEventHub()
  // Both answers given below wait on this one promise, so rejecting it fails both.
  const sent = Promise.withResolvers<void>()
  const provideGpgPassphrase = vi.fn<(sessionId: string, passphrase: string | null) => Promise<void>>(
    () => sent.promise,
  )
  await openTestWindow({
    pages: { dashboard: () => <input aria-label="Draft" /> },
    hosts: [gpgPassphrase],
    client: {
      // Equals the originator of the emitted requests; the host ignores requests meant for other
      // ids.
      getCallerId: async () => 'me',
      events,
      git: { provideGpgPassphrase },
    },
  })
  const draft = page.getByLabelText('Draft')
  await draft.click()
  const request = (sessionId: string) =>
    emit('gpg-passphrase-requested', { sessionId, originatorId: 'me', repoPath: '/r', keyId: sessionId, attempts: 1 })
  const prompt = (key: string) => page.getByRole('dialog').filter({ hasText: `the key of ${key}.` })

  request('one')
  await expect.element(prompt('one').getByLabelText('Passphrase')).toHaveFocus()
  await userEvent.keyboard('sesa')
  // The repeat arrives in the middle of typing. Had it replaced the field, "sesa" would be gone
  // and "sesame" couldn't be sent.
  request('one')
  await userEvent.keyboard('me{Enter}')
  expect(provideGpgPassphrase.mock.calls).toEqual([['one', 'sesame']])

  // The answer to "one" is still pending, so its repeat is dropped and "two" is the prompt that
  // shows.
  request('one')
  request('two')
  await expect.element(prompt('two')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()

  sent.reject(new Error('cut off'))
  await expect.element(page.getByText('Unable to pass the passphrase on').first()).toBeVisible()
  // The failed send has lifted the block on "one", so the same request now opens a prompt again.
  request('one')
  await expect.element(prompt('one').getByLabelText('Passphrase')).toHaveFocus()

  await userEvent.keyboard('sesa')
  emit('gpg-passphrase-cancelled', { sessionId: 'one', originatorId: 'me', reason: 'timeout' })
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  // The rest is typed after the prompt was withdrawn. It must not land in the draft, which had the
  // focus before.
  await userEvent.keyboard('me')
  await expect.element(draft).toHaveValue('')
})

test('a page that is loaded anew still answers for what it asked before, and a copy of its tab does not', () => {
  createTabIds().add('before')
  dispatchEvent(new Event('pagehide'))
  // Creating the ids takes them out of storage, so the second page, like a copied tab, finds
  // nothing.
  expect(createTabIds().has('before')).toBe(true)
  expect(createTabIds().has('before')).toBe(false)
})
