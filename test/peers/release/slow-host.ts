/*
 * Drives the settings page through adding an SSH host and removing it again, and checks the host's
 * own files and processes rather than trusting the page. The steps depend on their order: the host
 * is slowed only after its server is up, so that the removal alone has to cope with it. In the end
 * the server's folder, its processes and the added key must be gone, while a key that was there
 * before stays.
 */
import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { defaultServerDirName } from '#common/remote/server-files.ts'
import { waitUntil } from '#test/kit/processes.ts'
import type { SshHost } from '#test/kit/ssh-host.ts'

const timeout = 120_000
const someonesKey = 'ssh-ed25519 AAAA someone@else\n'

/** In the settings: adds a host, lets Orvane install its server there, and removes both while the host is slow. */
export async function addAndRemove(page: Page, host: SshHost): Promise<void> {
  // Written before Orvane adds its own key, so that the exact comparison at the end shows both
  // that the new line is gone and that this one survived.
  host.write('.ssh/authorized_keys', someonesKey)
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click({ timeout })
  await page.evaluate(`location.hash = '#/settings/remote-environments'`)
  await press('Add machine')
  await page.getByRole('textbox', { name: 'Host' }).fill(`${host.user}@127.0.0.1:${host.config.sshPort}`)
  await press('Continue')
  await page.getByRole('radio', { name: 'With a password' }).check()
  await page.getByLabel('Password', { exact: true }).fill(host.password)
  await press('Continue')
  await press('It matches')
  await press('Set up a key')
  await press('Save and open window')
  const port = join(host.home, defaultServerDirName, 'data/server.port')
  // The server may still be on its way when the window opens, so its port file is the sign to go
  // on.
  await waitUntil(() => existsSync(port), { what: 'the server on the host', timeoutMs: timeout })
  console.log('  it installs its server on a host, from what it brings along')

  // The host runs this before each command.
  host.write('.ssh/rc', 'sleep 6\n')
  await press('Remove 127.0.0.1')
  const dialog = page.getByRole('alertdialog')
  const remove = dialog.getByRole('button', { name: 'Remove', exact: true })
  // The six seconds of sleep hold the dialog in this state long enough to be seen. Until the check
  // is over, nobody may confirm the removal.
  await dialog.getByText('Checking').first().waitFor()
  assert(await remove.isDisabled())
  await dialog.getByRole('checkbox', { name: 'Uninstall the server' }).check({ timeout })
  await remove.click({ timeout })
  await page.getByText('No machine yet.').waitFor({ timeout })
  assert(!readdirSync(host.home).includes(defaultServerDirName))
  assert.equal(readFileSync(join(host.home, '.ssh/authorized_keys'), 'utf8'), someonesKey)
  // Processes may outlive the page's message for a moment, hence the polling instead of a single
  // look.
  await waitUntil(() => host.listProcesses().length === 0, { what: 'the processes on the host to end' })
  console.log('  and takes all of it back from one that is slow')
}
