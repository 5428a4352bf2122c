/*
 * Walks the wizard through a password sign-in in a browser, with fake answers from the remote
 * bridge, and leaves the key step while the installation is still pending. Then the installation
 * is answered, and the key has to be rolled back while the wizard stays on its last step.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { RemoteBridge } from '#common/remote/remote-bridge.ts'
import { isPageNeeded } from '#ui/foundation/unsaved-work.ts'
import { SubpageContext, type SubpagePlacement } from '#ui/components/settings/subpage.tsx'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { AddHostWizard } from './add-host-wizard.tsx'

const ignore = () => {}
const placement: SubpagePlacement = {
  introSlot: null,
  // Goes back at once, with no question about unsaved input.
  requestBack: (go) => go(),
  unsavedConfirm: null,
  onSubpageChange: ignore,
  nameSubpage: ignore,
}
const Wizard = () => (
  <SubpageContext value={placement}>
    <AddHostWizard saved={[]} onClose={ignore} onSaving={ignore} onSaved={ignore} onSaveFailed={ignore} />
  </SubpageContext>
)

test('a key that a host has taken after the person went on without it is taken back', async () => {
  // Resolved by hand, so that the answer comes after the key step is gone.
  const install = Promise.withResolvers<Awaited<ReturnType<RemoteBridge['installSshKeyWithPassword']>>>()
  const rollbackSshKeyInstall = vi.fn<RemoteBridge['rollbackSshKeyInstall']>(async () => ({}))
  await openTestWindow({
    pages: { dashboard: Wizard },
    native: {
      bindingKind: 'local',
      remote: {
        detectSshToolchain: async () => ({ ssh: true, sshKeygen: true, sshKeyscan: true }),
        getHostFingerprint: async () => ({ raw: 'attic ssh-ed25519 AAAA', fingerprint: 'SHA256:abc' }),
        writeKnownHosts: async () => '/known',
        // Passes the connection test, so the wizard goes on to offer a key for the password
        // sign-in.
        testSshConnection: async () => ({ ok: true, stderr: '' }),
        installSshKeyWithPassword: () => install.promise,
        rollbackSshKeyInstall,
      },
    },
  })
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  await page.getByRole('textbox', { name: 'Host' }).fill('attic')
  // The typed host counts as unsaved work.
  await expect.poll(isPageNeeded).toBe(true)
  await press('Continue')
  await page.getByRole('radio', { name: 'With a password' }).click()
  await page.getByLabelText('Password', { exact: true }).fill('sesame')
  await userEvent.keyboard('{Enter}')
  await press('It matches')
  await press('Set up a key')
  await press('Keep the password')
  await expect.element(page.getByText('lets you in')).toBeVisible()

  // The rollback is expected with the path from this answer and the password typed above.
  install.resolve({ ok: true, stderr: '', sshIdentityFile: '/key' })
  await expect
    .poll(() => rollbackSshKeyInstall.mock.lastCall?.[0])
    .toMatchObject({ sshIdentityFile: '/key', password: 'sesame' })
  // The late answer must not send the wizard into a second test.
  await expect.element(page.getByText('lets you in')).toBeVisible()
})
