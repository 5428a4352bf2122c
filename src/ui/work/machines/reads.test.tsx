/*
 * Checks that a refused password isn't sent again when the window regains focus, by counting the
 * calls of a fake probe.
 */
import { focusManager } from '@tanstack/react-query'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import type { RemoteBridge } from '#common/remote/remote-bridge.ts'
import { openTestWindow } from '#ui/shell/testing/test-window.tsx'
import { useDaemonUsageProbe } from './reads.ts'

const attic: ConnectionConfig = { id: 'c1', name: 'Attic', type: 'ssh', sshHost: 'attic' }

function Usage() {
  const { data, isFetching } = useDaemonUsageProbe(attic, true, 'wrong')
  // Shows the warning only while no request runs, so visible text means that the probe has
  // settled.
  return !isFetching && data?.warning
}

test('a host that refused a password does not get it again when the person comes back to the window', async () => {
  // Gives focus detection back to the library, since the manager is shared with other tests.
  onTestFinished(() => focusManager.setFocused(undefined))
  const probeDaemonUsage = vi.fn<RemoteBridge['probeDaemonUsage']>(async () => ({ usage: null, warning: 'Refused' }))
  await openTestWindow({ pages: { dashboard: Usage }, native: { bindingKind: 'local', remote: { probeDaemonUsage } } })
  await expect.element(page.getByText('Refused')).toBeVisible()
  // Focus has to be lost first, because only a change notifies the queries.
  focusManager.setFocused(false)
  focusManager.setFocused(true)
  await expect.element(page.getByText('Refused')).toBeVisible()
  expect(probeDaemonUsage).toHaveBeenCalledOnce()
})
