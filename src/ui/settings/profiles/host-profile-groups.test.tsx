import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { HostProfilesBridge, ProfilesSnapshot } from '#contract/desktop-channels/profiles.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { HostProfileGroups } from './host-profile-groups.tsx'
import profileMenu from './profile-menu.top-bar.tsx'

const thesis = {
  id: 'farfarfarf',
  name: 'Thesis',
  color: 'purple',
  lastConnectedAt: Date.now() - 7_200_000,
  serverAccountEmail: 'ada@example.com',
}
const hosts = [
  { id: 'h1', machine: 'Attic', seenAt: 1, profiles: [thesis] },
  { id: 'h2', machine: 'Cellar', seenAt: 1, profiles: [] },
]
const button = (name: string) => page.getByRole('button', { name, exact: true })

test('a profile of another computer is opened here, and deleted only knowingly while it is in use', async () => {
  await page.viewport(700, 600)
  const openHostProfile = vi.fn<NonNullable<HostProfilesBridge['openHostProfile']>>(async () => {})
  const removeFromHost = vi.fn<NonNullable<HostProfilesBridge['removeFromHost']>>()
  removeFromHost
    .mockResolvedValueOnce({ status: 'in-use', sessions: 2, clients: 1, localProfile: null })
    .mockResolvedValueOnce({ status: 'removed' })
  await openTestWindow({
    pages: { dashboard: () => <HostProfileGroups hosts={hosts} /> },
    native: { bindingKind: 'local', profiles: { state: vi.fn<never>(), openHostProfile, removeFromHost } },
  })
  await expect.element(page.getByRole('list', { name: 'On Attic' })).toHaveTextContent(/ada@example.com · Used 2 hours/)
  await expect.element(page.getByText('On Cellar')).not.toBeInTheDocument()
  await button('Open Thesis').click()
  expect(openHostProfile.mock.calls).toEqual([['h1', thesis.id]])

  await button('Remove Thesis from Attic').click()
  await button('Delete profile').click()
  await expect.element(page.getByText(/Agents at work: 2/)).toBeVisible()
  await button('Delete all the same').click()
  await expect.element(page.getByRole('alertdialog')).not.toBeInTheDocument()
  expect(removeFromHost.mock.calls).toEqual([
    ['h1', thesis.id, { force: false }],
    ['h1', thesis.id, { force: true }],
  ])
})

test('the menu of profiles leads to those on hosts', async () => {
  await page.viewport(900, 600)
  const openHostProfile = vi.fn<NonNullable<HostProfilesBridge['openHostProfile']>>(async () => {})
  const own = { id: 'aaaaaaaaaa', name: 'Studies', color: null, tint: false, folderName: 'studies', copiedFrom: null }
  const state: ProfilesSnapshot = {
    current: null,
    defaultProfile: { name: null, color: null, tint: false },
    entries: [{ ...own, createdAt: 1, lastUsedAt: 2 }],
    running: [],
    serverCleanups: [],
    hostProfiles: hosts,
  }
  await openTestWindow({
    topBar: [profileMenu],
    native: { bindingKind: 'local', profiles: { state: async () => state, openHostProfile } },
  })
  await button('Profile Default').click()
  await expect.element(page.getByRole('group', { name: 'On Attic' })).toBeVisible()
  await page.getByRole('menuitem', { name: 'Thesis' }).click()
  expect(openHostProfile.mock.calls).toEqual([['h1', thesis.id]])
})
