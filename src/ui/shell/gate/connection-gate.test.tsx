/*
 * Renders ConnectionGate over a fake connection and checks what stays on screen and what is said.
 * The table walks the gate through a series of connection states, with variants for a named host
 * and a relayed page. The last test holds unsaved work while a stopped server answers again, and
 * expects the gate to go on asking instead of reloading.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { connectPageMeta } from '#common/server/http.ts'
import { pageAtRest } from '#ui/components/testing/page-at-rest.ts'
import { fakeClient } from '#ui/foundation/client/testing/fake-client.ts'
import { createPageQueryClient } from '#ui/foundation/cache/query-client.ts'
import { BackendClientProvider, type ConnectionState } from '#ui/foundation/client/backend-client.ts'
import { ListenerSet } from '#ui/foundation/client/event-hub.ts'
import { holdUnsavedWork } from '#ui/foundation/unsaved-work.ts'
import { ConnectionGate } from './connection-gate.tsx'

interface Case {
  name: string
  /**
   * Applied one after the other, since the gate remembers whether it was ever connected: connected
   * then revoked keeps the page, revoked alone replaces it.
   */
  states: ConnectionState[]
  host?: string
  /** The page came through the relay. */
  relayed?: boolean
  /**
   * Whether the textarea is still there after the last state.
   */
  page: boolean
  /**
   * Matched against the text of the status or alert element, or against the word none when there
   * is neither.
   */
  notice: RegExp
}

test.each<Case>([
  { name: 'a page that is live', states: ['connected'], page: true, notice: /^none$/ },
  { name: 'a page that was live', states: ['connected', 'reconnecting'], page: true, notice: /may be out of date/ },
  {
    name: 'a page of a host',
    states: ['connected', 'reconnecting'],
    host: 'Attic',
    page: true,
    notice: /to Attic is lost/,
  },
  { name: 'a page whose session ended', states: ['connected', 'revoked'], page: true, notice: /not signed in/ },
  { name: 'a removed phone', states: ['connected', 'revoked'], relayed: true, page: true, notice: /to pair it/ },
  { name: 'a stranger', states: ['revoked'], page: false, notice: /not signed in/ },
])('$name', async ({ states, host: name, relayed = false, page, notice }) => {
  // In the head, this element turns the text for a revoked session into the one about pairing.
  // Removing an element that was never attached does nothing, so the clean-up needs no condition.
  const mark = Object.assign(document.createElement('meta'), { name: connectPageMeta, content: 'https://relay.test' })
  if (relayed) document.head.append(mark)
  onTestFinished(() => mark.remove())
  // The name sits where ServedPage reads it, in remote.connection.name. A case without a host
  // stubs undefined.
  vi.stubGlobal('__native', name && { remote: { connection: { configId: 'c', name } } })
  onTestFinished(() => void vi.unstubAllGlobals())
  const changes = new ListenerSet<ConnectionState>()
  let state: ConnectionState = 'connecting'
  // Reads the variable at the time of the call, because useSyncExternalStore takes the new value
  // from here and not from what a listener is passed.
  const connection = { state: () => state, onState: changes.add, onServerBuild: () => () => {} }
  const screen = await render(
    <QueryClientProvider client={createPageQueryClient()}>
      <BackendClientProvider value={fakeClient({ connection })}>
        <ConnectionGate>
          <textarea defaultValue="half a prompt" />
        </ConnectionGate>
      </BackendClientProvider>
    </QueryClientProvider>,
  )
  // Assigns to the outer variable, so the new state can be read before the listeners are called.
  for (state of states) {
    changes.call(state)
    await pageAtRest()
  }
  expect(screen.container.querySelector('textarea') !== null).toBe(page)
  const said = screen.container.querySelector('[role=status], [role=alert]')?.textContent ?? 'none'
  expect(said).toMatch(notice)
})

test('a page with unsaved work is not loaded anew when its server is back, and says why', async () => {
  // Only intervals are faked; promises and timeouts keep running, so rendering and the answers of
  // fetch still settle.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const release = holdUnsavedWork()
  // An empty JSON response has status 200, so the gate sees ok and takes the server to be back.
  const look = vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({}))
  // Stopped from the first render on, so the page was never connected and the message fills the
  // screen.
  const connection = { state: () => 'server-shutdown' as const, onState: () => () => {}, onServerBuild: () => () => {} }
  const screen = await render(
    <QueryClientProvider client={createPageQueryClient()}>
      <BackendClientProvider value={fakeClient({ connection })}>
        <ConnectionGate>Edits</ConnectionGate>
      </BackendClientProvider>
    </QueryClientProvider>,
  )
  // Unmounting comes first: the gate then clears its interval while the fake clock that made it is
  // still in place.
  onTestFinished(async () => {
    await screen.unmount()
    release()
    vi.useRealTimers()
    look.mockRestore()
  })
  // A page that is loaded anew asks no second time.
  for (let looks = 1; looks < 3; looks++) {
    // One step is as long as the gate's interval of 3000 ms, so the first step gives one request
    // and the second gives two.
    await vi.advanceTimersByTimeAsync(3000)
    expect(look).toHaveBeenCalledTimes(looks)
  }
  await expect.element(screen.getByText(/something that you have not saved/)).toBeVisible()
})
