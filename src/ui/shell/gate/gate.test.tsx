/*
 * Opens whole test windows with a fake client and checks how the gate lets people in, holds them
 * back and recovers. The first tests cover failed reads, signing in with a code and a credential
 * that is refused later. The others cover differing versions: a table for mismatchOffer by itself,
 * then windows whose server version comes from session storage or from props. The sign-in fixtures
 * build on each other, and the table's rows change single fields of one base situation.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { AuthState } from '#common/account/auth-state.ts'
import { CodedError } from '#common/server/coded-error.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { openTestWindow, withoutAccounts } from '#ui/shell/testing/test-window.tsx'
import { BuildMismatchScreen } from './build-mismatch-screen.tsx'
import { mismatchOffer } from './mismatch-offer.ts'

const signedOut = { ...withoutAccounts, serviceConfigured: true }
const signedIn = { ...signedOut, authenticated: true }
/**
 * With nothing changed this promotes the update and hides the replacement; each row of the table
 * departs from it.
 */
const newer = { newerServer: true, canAct: true, canCheck: true, check: 'idle', updateInProgress: false } as const
const retry = page.getByRole('button', { name: 'Try again' })

// The first read fails at once and the second stays open until answer is resolved. In between the
// query has dropped its error, so the message is still visible only because QueryGate kept it.
test('a failed read stays on screen while it is tried again; without an account service nobody is asked who they are', async () => {
  const answer = Promise.withResolvers<AuthState>()
  const getAuthState = vi
    .fn<() => Promise<AuthState>>(() => answer.promise)
    .mockRejectedValueOnce(new Error('No answer'))
  const whoami = vi.fn<() => Promise<null>>()
  await openTestWindow({ client: { app: { getAuthState }, account: { whoami } } })
  await retry.click()
  await expect.element(retry).toHaveAttribute('aria-busy', 'true')
  await expect.element(page.getByText('No answer')).toBeVisible()
  answer.resolve(withoutAccounts)
  await expect.element(page.getByText('Dashboard')).toBeVisible()
  expect(whoami).not.toHaveBeenCalled()
})

test('a window that gets no further can still be updated', async () => {
  // Never settles, so no result of the check can change the window while the test looks at it.
  const check = vi.fn<() => Promise<never>>(() => new Promise(() => {}))
  const getAuthState = () => Promise.reject(new Error('No answer'))
  await openTestWindow({ client: { app: { getAuthState } }, native: { updater: { check } } })
  await page.getByRole('button', { name: /Check for updates$/ }).click()
  expect(check).toHaveBeenCalledOnce()
})

// Goes through both kinds of failed exchange, then a success, and then a rejection that arrives
// after the person was let in.
test('a pasted code signs in, and a refused credential closes the gate until the sign-in state is read again', async () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null)
  // Signed out for the first read only. The next read is the retry at the end, and its answer
  // carries no rejection, which opens the gate again.
  const getAuthState = vi.fn<() => Promise<AuthState>>(async () => signedIn).mockResolvedValueOnce(signedOut)
  // The first failure has no code, so its own message is shown and the input stays. The second has
  // a known code, so a translated text replaces the server's words and the field is emptied.
  const exchangeAuthCode = vi
    .fn<() => Promise<AuthState>>(async () => signedIn)
    .mockRejectedValueOnce(new Error('The service is asleep.'))
    .mockRejectedValueOnce(new CodedError('auth_code_expired', 'The server’s own words'))
  const app = {
    getAuthState,
    exchangeAuthCode,
    // Puts the mode into the address, so the test can tell from the opened page which button was
    // pressed.
    getLoginUrl: async (_to: unknown, mode: unknown) => `https://accounts.test/${String(mode)}`,
  }
  const { queryClient } = await openTestWindow({ client: { app, account: { whoami: async () => null } } })

  await page.getByRole('button', { name: 'Create an account' }).click()
  await expect.element(page.getByRole('status').filter({ hasText: 'Go on in your browser' })).toHaveFocus()
  expect(open.mock.calls[0]?.[0]).toBe('https://accounts.test/register')
  await page.getByRole('textbox').fill('123')
  await page.getByRole('button', { name: 'Continue' }).click()
  await expect.element(page.getByRole('alert').getByText('The service is asleep.')).toBeVisible()
  // Nothing is typed before this second attempt: it can be sent only because the first failure
  // left 123 in the field.
  await page.getByRole('button', { name: 'Continue' }).click()
  await expect.element(page.getByRole('alert').getByText('This code is no longer valid.')).toBeVisible()
  await expect.element(page.getByRole('textbox')).toHaveValue('')
  await page.getByRole('textbox').fill('456')
  await page.getByRole('button', { name: 'Continue' }).click()
  await expect.element(page.getByText('Dashboard')).toBeVisible()

  // Writes the rejection straight into the cache, without another read. The data still says
  // authenticated, so this shows that credentialRejected alone closes the gate.
  queryClient.setQueryData(queryKeys.authState(), { ...signedIn, credentialRejected: true })
  await expect.element(page.getByText('Your sign-in is no longer valid')).toBeVisible()
  await retry.click()
  await expect.element(page.getByText('Dashboard')).toBeVisible()
})

// The rows follow the order of the checks in mismatchOffer. A failed check alone would offer the
// replacement as secondary, but with an update in progress it is hidden, as that is decided
// earlier. Likewise up-to-date gives a primary replacement only while canAct holds.
test.each<[Parameters<typeof mismatchOffer>[0], ReturnType<typeof mismatchOffer>]>([
  [
    { ...newer, newerServer: false },
    { promoteAppUpdate: false, replace: 'hidden' },
  ],
  [
    { ...newer, canCheck: false },
    { promoteAppUpdate: false, replace: 'primary' },
  ],
  [
    { ...newer, check: 'found' },
    { promoteAppUpdate: true, replace: 'hidden' },
  ],
  [
    { ...newer, check: 'failed', updateInProgress: true },
    { promoteAppUpdate: true, replace: 'hidden' },
  ],
  [
    { ...newer, check: 'up-to-date' },
    { promoteAppUpdate: false, replace: 'primary' },
  ],
  [
    { ...newer, check: 'up-to-date', canAct: false },
    { promoteAppUpdate: true, replace: 'hidden' },
  ],
  [
    { ...newer, check: 'download-failed' },
    { promoteAppUpdate: true, replace: 'secondary' },
  ],
  [
    { ...newer, check: 'checking' },
    { promoteAppUpdate: true, replace: 'hidden' },
  ],
])('what a window offers when the server differs, case %#', (situation, offer) => {
  expect(mismatchOffer(situation)).toEqual(offer)
})

test('a window older than its server says so, and loads again on request', async () => {
  // Stands for what an earlier load of the page noted about the server; it has to be there before
  // the window opens.
  sessionStorage.setItem('orvane.serverVersion', '99.0.0')
  onTestFinished(() => sessionStorage.removeItem('orvane.serverVersion'))
  await openTestWindow({})
  await expect.element(page.getByRole('heading', { name: 'The server is newer than this window' })).toBeVisible()
  await expect.element(page.getByText(/The server runs Orvane 99.0.0/)).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Reload' })).toBeVisible()
  // Reload is the only button, so neither an update nor a replacement is offered here.
  expect(page.getByRole('button').elements()).toHaveLength(1)
})

// The stored 0.9 is outdated, as the server now answers with 1. The window must open and also
// forget the stored version, or the next load would meet it again.
test('the version that an earlier server had keeps nobody from a page of the server’s own build', async () => {
  sessionStorage.setItem('orvane.serverVersion', '0.9')
  vi.spyOn(window, 'fetch').mockResolvedValue(Response.json({ version: '1' }))
  await openTestWindow({})
  await expect.element(page.getByText('Dashboard')).toBeVisible()
  expect(sessionStorage.getItem('orvane.serverVersion')).toBeNull()
})

test('of two builds that lead to the same release none is called newer, and the older one is still updated', async () => {
  const check = vi.fn<() => Promise<never>>(() => new Promise(() => {}))
  // Takes the place of the dashboard, so the versions are given directly and the gate itself has
  // no mismatch to report.
  const Page = () => <BuildMismatchScreen server="2.0.0" app="2.0.0-beta.3" isRetrying={false} onRetry={() => {}} />
  await openTestWindow({ pages: { dashboard: Page }, native: { updater: { check } } })
  await expect.element(page.getByRole('heading', { name: 'are of different versions' })).toBeVisible()
  await expect.element(page.getByText(/^Update Orvane here to go on\./)).toBeVisible()
  // In full 2.0.0 is newer than 2.0.0-beta.3, which starts the check, although the heading calls
  // neither of them newer.
  expect(check).toHaveBeenCalledOnce()
})
