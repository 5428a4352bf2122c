/*
 * Runs the profile features for hosts in a browser against a faked native bridge. The tests cover
 * opening and removing a profile on another computer, choosing an account for it, reaching it from
 * the menu and the palette, and dealing with servers left behind. The recorded bridge calls show
 * what each click really sent.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { HostProfilesBridge, ProfilesSnapshot } from '#contract/desktop-channels/profiles.ts'
import { CommandList } from '#ui/components/surfaces/command-list.tsx'
import { CommandRows } from '#ui/palette/view/command-rows.tsx'
import { PaletteQueryContext, type PaletteFrame } from '#ui/palette/view/frame.ts'
import openHostProfileHost from '#ui/remote/profiles/open-host-profile.host.tsx'
import { openTestWindow, withoutAccounts } from '#ui/shell/testing/test-window.tsx'
import { HostProfileGroups } from './host-profile-groups.tsx'
import profileMenu from './profile-menu.top-bar.tsx'
import { ServerCleanups } from './server-cleanups.tsx'

/**
 * Last connected 7,200,000 ms ago, which is the two hours that the first test reads. The account's
 * address matters in the second test, where it decides the preselected account.
 */
const thesis = {
  id: 'farfarfarf',
  name: 'Thesis',
  color: 'purple',
  lastConnectedAt: Date.now() - 7_200_000,
  serverAccountEmail: 'ada@example.com',
}
/**
 * Cellar has no profiles, so that the tests can see its heading left out.
 */
const hosts = [
  { id: 'h1', machine: 'Attic', seenAt: 1, profiles: [thesis] },
  { id: 'h2', machine: 'Cellar', seenAt: 1, profiles: [] },
]
const own = { id: 'aaaaaaaaaa', name: 'Studies', color: null, tint: false, folderName: 'studies', copiedFrom: null }
/**
 * With current at null and no name given, the button of the menu reads "Profile Default".
 */
const state: ProfilesSnapshot = {
  current: null,
  defaultProfile: { name: null, color: null, tint: false },
  entries: [{ ...own, createdAt: 1, lastUsedAt: 2 }],
  running: [],
  serverCleanups: [],
  hostProfiles: hosts,
}
/**
 * Has no more than two functions that do nothing, and the cast hides the rest of the type.
 */
const paletteFrame = { close() {}, changeShortcut() {} } as unknown as PaletteFrame
/**
 * Exact, since names here contain one another: "Remove" would otherwise also match "Remove the
 * server from Attic now".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

test('a profile of another computer is opened here, and deleted only knowingly while it is in use', async () => {
  await page.viewport(700, 600)
  const openHostProfile = vi.fn<NonNullable<HostProfilesBridge['openHostProfile']>>(async () => {})
  const removeFromHost = vi.fn<NonNullable<HostProfilesBridge['removeFromHost']>>()
  // Answers in the order of the calls: in use without any count, in use by 2 sessions and 1
  // client, then removed.
  removeFromHost
    .mockResolvedValueOnce({ status: 'in-use', sessions: 0, clients: 0, localProfile: null })
    .mockResolvedValueOnce({ status: 'in-use', sessions: 2, clients: 1, localProfile: null })
    .mockResolvedValueOnce({ status: 'removed' })
  await openTestWindow({
    pages: { dashboard: () => <HostProfileGroups hosts={hosts} /> },
    native: { bindingKind: 'local', profiles: { state: vi.fn<never>(), openHostProfile, removeFromHost } },
  })
  await expect.element(page.getByRole('list', { name: 'On Attic' })).toHaveTextContent(/ada@example.com · Used 2 hours/)
  await expect.element(page.getByText('On Cellar')).not.toBeInTheDocument()
  await button('Open Thesis on Attic').click()
  // No account is involved here, so the click goes to the bridge at once and without a third
  // argument.
  expect(openHostProfile.mock.calls).toEqual([['h1', thesis.id]])

  await button('Remove Thesis from Attic').click()
  await button('Delete profile').click()
  // Its server runs, and does not answer.
  await expect.element(page.getByText('What runs on Attic is not known.')).toBeVisible()
  // Cancelling discards the answer of the first try. The next removal therefore starts unforced
  // again.
  await button('Cancel').click()
  await button('Remove Thesis from Attic').click()
  await button('Delete profile').click()
  await expect.element(page.getByText(/Agents at work: 2/)).toBeVisible()
  // The confirm button has changed its label because the last answer was in-use.
  await button('Delete all the same').click()
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  // Two unforced tries and a forced one. Force is sent only by a confirmation that follows an
  // in-use answer within the same dialog.
  expect(removeFromHost.mock.calls).toEqual([
    ['h1', thesis.id, { force: false }],
    ['h1', thesis.id, { force: false }],
    ['h1', thesis.id, { force: true }],
  ])
})

test('where there are accounts, the person chooses the one with which a profile opens here', async () => {
  await page.viewport(700, 600)
  const openHostProfile = vi.fn<NonNullable<HostProfilesBridge['openHostProfile']>>()
  // The first try fails, to show that the dialog survives it, and the second succeeds.
  openHostProfile.mockRejectedValueOnce(new Error('That account is gone')).mockResolvedValueOnce(undefined)
  const user = { id: 'u1', email: 'bo@example.com', name: 'Bo' }
  const account = { profiles: ['Default', 'Studies'], sourceProfileId: null, onServer: false }
  // The first account is the one that whoami returns, the second has the address recorded on the
  // Thesis profile.
  const accounts = [
    { ...account, accountId: 'u1', email: 'bo@example.com' },
    { ...account, accountId: 'u2', email: 'ada@example.com', profiles: ['Work'], onServer: true },
  ]
  await openTestWindow({
    pages: { dashboard: () => <HostProfileGroups hosts={hosts} /> },
    hosts: [openHostProfileHost],
    client: {
      app: { getAuthState: async () => ({ ...withoutAccounts, authenticated: true, serviceConfigured: true }) },
      account: { whoami: async () => ({ user, organization: null, otherOrganizations: [] }) },
    },
    native: {
      bindingKind: 'local',
      profiles: { state: async () => state, openHostProfile, localAccounts: async () => accounts },
    },
  })
  await button('Open Thesis on Attic').click()
  const dialog = page.getByRole('dialog', { name: 'Open Thesis of Attic' })
  // The account already used on the host's side is preselected, not the one signed in here.
  await expect.element(dialog.getByRole('radio', { name: 'ada@example.com' })).toBeChecked()
  await expect.element(dialog.getByText('Signed in with it here: Work.')).toBeVisible()
  await expect.element(dialog.getByText(/Default and Studies. Thesis changes to this account/)).toBeVisible()
  await dialog.getByRole('radio', { name: 'bo@example.com' }).click()
  await dialog.getByRole('button', { name: 'Open Thesis' }).click()
  // The dialog stays open with the reason, so another choice can be made in it.
  await expect.element(dialog.getByText('That account is gone')).toBeVisible()
  await dialog.getByRole('radio', { name: 'Sign in later' }).click()
  await dialog.getByRole('button', { name: 'Open Thesis' }).click()
  await expect.element(dialog).not.toBeInTheDocument()
  // The first call names the chosen account. "Sign in later" passes undefined instead of a
  // sign-in.
  expect(openHostProfile.mock.calls).toEqual([
    ['h1', thesis.id, { signIn: { accountId: 'u1', profileId: null } }],
    ['h1', thesis.id, undefined],
  ])
})

// Both ways in are mounted in one window and share one bridge function, so the calls add up.
test('the menu of profiles and the palette lead to those on hosts', async () => {
  await page.viewport(900, 600)
  const openHostProfile = vi.fn<NonNullable<HostProfilesBridge['openHostProfile']>>(async () => {})
  await openTestWindow({
    topBar: [profileMenu],
    pages: {
      // The query is given through the context instead of being typed, and matches the machine's
      // name.
      dashboard: () => (
        <CommandList>
          <PaletteQueryContext value="attic">
            <CommandRows frame={paletteFrame} />
          </PaletteQueryContext>
        </CommandList>
      ),
    },
    native: { bindingKind: 'local', profiles: { state: async () => state, openHostProfile } },
  })
  await button('Profile Default').click()
  await expect.element(page.getByRole('group', { name: 'On Attic' })).toBeVisible()
  await page.getByRole('menuitem', { name: 'Open Thesis on Attic' }).click()
  expect(openHostProfile.mock.calls).toEqual([['h1', thesis.id]])
  await page.getByRole('option', { name: 'Open profile Thesis on Attic' }).click()
  // The second call is the palette's, after the one from the menu.
  await expect.poll(() => openHostProfile.mock.calls).toHaveLength(2)
})

test('a server that stayed behind when its profile was deleted is removed later, or left where it is', async () => {
  await page.viewport(700, 600)
  const [attic, cellar] = [
    { id: 'c1', machine: 'Attic' },
    { id: 'c2', machine: 'Cellar' },
  ]
  // Rejects each time, so the reason has to appear on the page.
  const retryServerCleanup = vi.fn<(id: string) => Promise<void>>(() => Promise.reject(new Error('Attic is asleep')))
  const forgetServerCleanup = vi.fn<(id: string) => Promise<void>>(async () => {})
  await openTestWindow({
    pages: { dashboard: () => <ServerCleanups cleanups={[attic, cellar]} /> },
    native: { bindingKind: 'local', profiles: { state: vi.fn<never>(), retryServerCleanup, forgetServerCleanup } },
  })
  await button('Remove the server from Attic now').click()
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent('Its tasks, conversations and settings')
  // The first click merely asks. Nothing is sent to the host until "Remove" is confirmed.
  expect(retryServerCleanup).not.toHaveBeenCalled()
  await button('Remove').click()
  await expect.element(page.getByText('Attic is asleep')).toBeVisible()
  await button('Leave the server on Cellar').click()
  // Each function got just the id of its own server. Leaving a server takes a single click, with
  // no question before it.
  expect([retryServerCleanup.mock.calls, forgetServerCleanup.mock.calls]).toEqual([[['c1']], [['c2']]])
})
