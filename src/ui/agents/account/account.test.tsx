/*
 * Opens a test window with only the quota toast and a fake client, whose settings array stands for
 * the back end's storage. The toast's hooks read and write through that client, so the tests check
 * both what the person sees and what ends up stored.
 */
import { toast } from 'sonner'
import { afterEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { AuthState } from '#common/account/auth-state.ts'
import type { StoredSetting } from '#ui/foundation/settings/app-settings.ts'
import { openTestWindow, withoutAccounts } from '#ui/shell/testing/test-window.tsx'
import quotaToast from './ai-quota-toast.host.tsx'

const notice = { cycleKey: '2026-05-01', observedAt: '2026-04-12T10:00:00Z', acknowledged: false }
const title = page.getByText('Your AI credits are used up')

async function openWindow(auth: AuthState) {
  // Values are stored as JSON text, hence the quotes inside the quotes. The id "left" matches no
  // organisation in whoami below, so the current one falls back to "own" and the stored id needs
  // repair.
  const settings: StoredSetting[] = [
    { key: 'ai.quotaNotice', value: JSON.stringify(notice) },
    { key: 'activeOrganizationId', value: '"left"' },
  ]
  // The credits are used up, with 10 of 10 and no shared ones. Both functions are mocks so that
  // their calls can be counted.
  const account = {
    whoami: vi.fn<() => Promise<unknown>>(async () => ({
      user: { id: 'u', email: 'ada@example.com', name: 'Ada' },
      organization: { id: 'own', name: 'Own' },
      otherOrganizations: [],
    })),
    getAiCredits: vi.fn<(id: string) => Promise<unknown>>(async () => ({
      own: { used: 10, limit: 10 },
      shared: null,
      resetsOn: '2026-05-01',
    })),
  }
  await openTestWindow({
    hosts: [quotaToast],
    client: {
      account: account as never,
      app: {
        getAuthState: async () => auth,
        getSettings: async () => [...settings],
        setSetting: async (key: string, value: string) => {
          settings.find((setting) => setting.key === key)!.value = value
        },
      },
    },
  })
  // Reads the fake storage, not the page, so it shows that a write reached the client.
  const stored = (key: string) => JSON.parse(settings.find((setting) => setting.key === key)!.value) as unknown
  return { account, stored }
}

// Sonner keeps its toasts outside the component, so one left open could show up in the next test.
afterEach(() => void toast.dismiss())

test('credits that run out are told once, for an organisation that the person still belongs to', async () => {
  const { account, stored } = await openWindow({ ...withoutAccounts, authenticated: true, serviceConfigured: true })
  await expect.element(title).toBeVisible()
  await expect.element(page.getByText('You get new ones on May 1, 2026.')).toBeVisible()
  // Credits are never asked for "left", not even before the repair is stored, because the id comes
  // from the derived organisation.
  expect(account.getAiCredits).toHaveBeenCalledExactlyOnceWith('own')
  expect(stored('activeOrganizationId')).toBe('own')
  await page.getByRole('button', { name: 'Dismiss' }).click()
  // The click returns before the mutation has written, so this has to wait.
  await vi.waitFor(() => expect(stored('ai.quotaNotice')).toEqual({ ...notice, acknowledged: true }))
  await expect.element(title).not.toBeInTheDocument()
})

test('without the account service nothing is asked or told', async () => {
  const { account } = await openWindow(withoutAccounts)
  // Waits for the page first. Otherwise the missing toast would prove nothing, as the window might
  // not have drawn yet.
  await expect.element(page.getByText('Dashboard')).toBeVisible()
  await expect.element(title).not.toBeInTheDocument()
  expect([account.whoami, account.getAiCredits].flatMap(({ mock }) => mock.calls)).toEqual([])
})
