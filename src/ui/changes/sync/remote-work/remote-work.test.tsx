/*
 * Checks the way from a noted request to its toast and back, with the real host component and
 * toast host around a fake client. The request never settles, so only the stop button can end the
 * work.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { requestMethods } from '#contract/requests/calls.ts'
import { BackendClientProvider } from '#ui/foundation/client/backend-client.ts'
import { notingRemoteWork, remoteWork } from '#ui/foundation/client/remote-work.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { ToastHost } from '#ui/shell/toasts/toast-host.tsx'
import remoteWorkHost from './remote-work.host.tsx'

test('a fetch that waits long for its host can be stopped, whichever view has begun it', async () => {
  const fetching = Promise.withResolvers<unknown>()
  // Wraps a sender that returns the open promise, so that the call below leaves an entry in
  // `remoteWork`.
  const send = notingRemoteWork(() => fetching.promise)
  void send(
    requestMethods.find(({ name }) => name === 'git.fetch')!,
    ['/code/shop'],
  )
  // A start at time 0 lies far more than the quiet period in the past, so the delay comes to 0 and
  // the test need not wait five seconds.
  remoteWork.set(remoteWork.read().map((work) => ({ ...work, since: 0 })))
  // Emptying the list stands for the work being over: the entry's component unmounts, and its
  // cleanup dismisses the toast.
  const stopRemoteWork = vi.fn<(place: string) => Promise<void>>(async () => remoteWork.set([]))
  await render(
    <QueryClientProvider client={new QueryClient()}>
      <BackendClientProvider value={fakeClient({ git: { stopRemoteWork } })}>
        <ToastHost />
        <remoteWorkHost.Component />
      </BackendClientProvider>
    </QueryClientProvider>,
  )
  await expect.element(page.getByText('Fetching for shop')).toBeVisible()
  await page.getByRole('button', { name: 'Stop' }).click()
  // The whole path is passed on, although the toast names only `shop`.
  expect(stopRemoteWork).toHaveBeenCalledWith('/code/shop')
  await expect.element(page.getByText('Fetching for shop')).not.toBeInTheDocument()
})
