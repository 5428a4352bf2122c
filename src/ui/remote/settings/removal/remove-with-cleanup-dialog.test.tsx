/*
 * Opens the dialog that removes a host together with its traces in a test window and follows it
 * through a removal. The bridge to the native side is replaced: each test decides what the probe
 * of the host answers and what the removal reports. The assertions then look at the texts shown,
 * at the options sent and at whether the parent was told.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { unknownRemains, type DaemonUsageProbe } from '#common/remote/cleanup-report.ts'
import type { RemoteBridge } from '#common/remote/remote-bridge.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { RemoveWithCleanupDialog } from './remove-with-cleanup-dialog.tsx'

/**
 * The identity file gives the dialog a key to deal with, both on this computer and on the host.
 */
const config = {
  id: 'a',
  name: 'Attic',
  type: 'ssh',
  sshHost: 'attic',
  sshUser: 'me',
  sshIdentityFile: '/home/me/.ssh/id_ed25519_orvane_00000001',
} as const

const clean = { server: 'gone', data: 'gone', processes: 'gone', key: 'gone' } as const
/**
 * The exact name keeps other buttons whose label merely contains the word from matching.
 */
const button = () => page.getByRole('button', { name: 'Remove', exact: true })
const box = (name: string) => page.getByRole('checkbox', { name })

/**
 * Returns the two mocks. The removal has no answer of its own, so a test must give it one before
 * it clicks Remove.
 */
async function openDialog(probeDaemonUsage: () => Promise<DaemonUsageProbe>) {
  const removeWithCleanup = vi.fn<RemoteBridge['removeWithCleanup']>()
  const onRemoved = vi.fn<() => void>()
  const Dialog = () => <RemoveWithCleanupDialog config={config} open onClose={() => {}} onRemoved={onRemoved} />
  await openTestWindow({
    pages: { dashboard: Dialog },
    native: {
      bindingKind: 'local',
      remote: { previewAuthorizedKeysCleanup: async () => ({}), probeDaemonUsage, removeWithCleanup },
    },
  })
  return { removeWithCleanup, onRemoved }
}

test('a host is removed once it is known what can be taken back, and stays while something is left', async () => {
  // A promise that the test resolves itself, which holds the dialog in the state where the host is
  // still being asked.
  const probe = Promise.withResolvers<DaemonUsageProbe>()
  const { removeWithCleanup, onRemoved } = await openDialog(() => probe.promise)
  // Must come before the probe is resolved, or the waiting state would be gone.
  await expect.element(button()).toBeDisabled()
  // An idle server: nobody is connected and no agent runs, so every choice is open.
  probe.resolve({ usage: { agentSessions: [], connectedClients: [] } })
  await box('Uninstall the server').click()

  // An agent has begun to work since the host was asked.
  removeWithCleanup.mockResolvedValueOnce({
    isRemoved: false,
    remains: { server: 'there', data: 'there', processes: 'there', key: 'there' },
    uninstall: { status: 'skipped', warning: 'An agent is at work.' },
  })
  await button().click()
  await expect.element(page.getByText('Attic was not removed')).toBeVisible()
  await expect.element(page.getByText('An agent is at work.')).toBeVisible()
  // The second argument holds the choices that take effect. The click on the checkbox above has to
  // arrive here as remoteUninstall.
  expect(removeWithCleanup.mock.lastCall?.[1]).toMatchObject({
    localKey: true,
    remoteAuthorizedKeys: true,
    remoteUninstall: true,
  })
  // A removal that left something behind resolves like any other, so the dialog has to look at
  // isRemoved and not just at whether the call succeeded.
  expect(onRemoved).not.toHaveBeenCalled()

  // The second try goes through the same open dialog, which shows that the button works again
  // after a removal that wasn't completed.
  removeWithCleanup.mockResolvedValueOnce({ isRemoved: true, remains: clean })
  await button().click()
  await expect.element(page.getByText('Attic was removed')).toBeVisible()
  expect(onRemoved).toHaveBeenCalledOnce()
})

test('a host that is out of reach can be forgotten, and the key to what stays there is kept', async () => {
  // The dialog learns that the host is unreachable from this text alone, as the probe resolves and
  // doesn't reject.
  const warning = 'ssh: connect to host attic port 22: Connection refused'
  const { removeWithCleanup } = await openDialog(async () => ({ usage: null, warning }))
  // The connection is gone although nobody knows what is left on the host, and the message has to
  // say so.
  removeWithCleanup.mockResolvedValue({ isRemoved: true, remains: unknownRemains })
  await expect.element(page.getByText('The host can’t be reached')).toBeVisible()
  await button().click()
  await expect.element(page.getByText('may still be there')).toBeVisible()
  // computeCleanupGating turns off only what happens on the host and passes localKey through. That
  // localKey is false here has to be settled outside of it.
  expect(removeWithCleanup.mock.lastCall?.[1]).toMatchObject({ localKey: false, remoteAuthorizedKeys: false })
})
