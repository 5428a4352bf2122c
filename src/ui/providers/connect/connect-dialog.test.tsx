/*
 * These browser tests open the connect dialog in a test window whose client answers with made-up
 * connections, then drive it through the keyboard and accessible roles. The first walks the
 * replacement of a token from the button in the connection list to the request that leaves the
 * form. The others look at the hint about several accounts and at a submission that lacks its
 * email address.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { RegistrationRequest } from '#common/providers/registration.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { ConnectDialog } from './connect-dialog.tsx'

// Typing relies on where the form puts the focus. Azure has no field before the token, so "new"
// lands there at once; Jira and Bitbucket start at the email, and two tabs lead on to the token.
test.each([
  {
    providerId: 'azure',
    resourceName: 'acme',
    // Reads that the token doesn't allow leave the connection a working one.
    status: 'ok',
    typed: 'new',
    sent: { domain: 'https://dev.azure.com/acme', pat: 'new' },
  },
  {
    providerId: 'jira',
    resourceName: 'acme.atlassian.net',
    typed: 'ada@example.com{Tab}{Tab}new',
    sent: { domain: 'https://acme.atlassian.net', pat: 'ada@example.com:new' },
  },
  { providerId: 'bitbucket', typed: 'ada@example.com{Tab}{Tab}new', sent: { pat: 'ada@example.com:new' } },
] as const)(
  'a token of $providerId is replaced by typing the new one',
  async ({ providerId, typed, sent, ...place }) => {
    const requests: RegistrationRequest[] = []
    // `place` is spread last, so Azure's 'ok' overrides 'auth-failed'. The replace button still
    // shows there because the type is 'pat'.
    const connection = { tokenId: 'old', type: 'pat', accountName: 'Ada', status: 'auth-failed', ...place }
    await openTestWindow({
      pages: {
        dashboard: () => <ConnectDialog request={{ providerId, opener: null, onConnected: null }} onClose={() => {}} />,
      },
      client: {
        provider: {
          listProviders: async () => [{ id: providerId, connected: true, connections: [connection] }],
          registerSelfHosted: async (request: RegistrationRequest) => {
            requests.push(request)
            // A refusal keeps the dialog open, as only an accepted token calls `onConnected`.
            return { ok: false, reason: 'token-rejected' }
          },
        } as never,
      },
    })
    await page.getByRole('button', { name: 'Replace the token' }).click()
    await userEvent.keyboard(`${typed}{Enter}`)
    // The array has to match in length too, so a second request would fail the test.
    await expect.poll(() => requests).toMatchObject([{ ...sent, reconnectTokenId: 'old' }])
  },
)

test('whoever connects a second organization is told that lists show one at a time', async () => {
  const connection = { tokenId: 'first', type: 'pat', accountName: 'Ada', resourceName: 'acme' }
  const azure = { id: 'azure', connected: true, connections: [connection] }
  await openTestWindow({
    pages: {
      dashboard: () => (
        <ConnectDialog request={{ providerId: 'azure', opener: null, onConnected: null }} onClose={() => {}} />
      ),
    },
    client: { provider: { listProviders: async () => [azure] } as never },
  })
  await expect.element(page.getByText('one account at a time')).toBeVisible()
})

test('whoever leaves out the address that goes with a token is asked for it, and not for the token again', async () => {
  await openTestWindow({
    pages: {
      dashboard: () => (
        <ConnectDialog request={{ providerId: 'bitbucket', opener: null, onConnected: null }} onClose={() => {}} />
      ),
    },
    client: { provider: { listProviders: async () => [] } as never },
  })
  // The missing email is checked before the token is taken out of its field, so the typed token
  // survives this submission.
  await page.getByRole('textbox', { name: 'Token' }).fill('new')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('textbox', { name: /^Email/ })).toHaveFocus()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Enter this, too.')
})
