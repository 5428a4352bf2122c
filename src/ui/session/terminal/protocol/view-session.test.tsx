/*
 * Runs a whole view session against a fake client and pauses it between its first attach and the
 * moment it is ready. News of withheld output arrives in that pause, so the session has to
 * remember it and attach a second time from its cursor. The test steers this with a renewal
 * promise that it resolves itself.
 */
import { expect, test, vi } from 'vitest'
import type { TerminalAttachRequest, TerminalAttachResult, TerminalViewBinding } from '#common/terminal/views.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { TerminalViewSession } from './view-session.ts'

const nothing = () => {}

test('output that is withheld before the terminal has said what it takes is fetched afterwards', async () => {
  const place = { terminalId: 't', incarnation: 'i' }
  // `orderedActionsUnknown` makes the session ask again through `renewView`; with false it would
  // fall back at once.
  const capabilities = { orderedActions: false, orderedActionsUnknown: true, sequencedReplay: true, viewLeases: true }
  const binding: TerminalViewBinding = {
    ...place,
    viewId: 'v',
    lease: 'l',
    producerId: 'p',
    expiresAt: Date.now() + 60_000,
    capabilities,
  }
  let withhold: (terminalId: string) => void = nothing
  const renewal = Promise.withResolvers<TerminalViewBinding>()
  const renewView = vi.fn<() => Promise<TerminalViewBinding>>(() => renewal.promise)
  const attachTerminalView = async (
    _id: string,
    { afterSeq = 0 }: TerminalAttachRequest,
    { attached }: { attached: (result: TerminalAttachResult) => void },
  ) => {
    // The first attach has no `afterSeq` and gets frame 1; the catch-up asks after 1 and gets
    // frame 2.
    const [throughSeq, data] = afterSeq === 0 ? [1, 'first '] : [2, 'second']
    const frame = { ...place, epoch: 'e', fromSeq: throughSeq, throughSeq, data }
    const replay = { ...frame, restorePrefix: '', reset: false, truncated: false, cols: 80, rows: 24 }
    const result = { binding: { ...binding, capabilities: { ...capabilities } }, replay }
    attached(result)
    return result
  }
  const client = {
    events: { onTerminalOutputV2: () => nothing, onTerminalGeometryChanged: () => nothing },
    onTerminalOutputWithheld: (listener: typeof withhold) => {
      withhold = listener
      return nothing
    },
    onTerminalConnectionState: () => nothing,
    attachTerminalView,
    terminal: { renewView, closeView: async () => {} },
  } as unknown as BackendClient

  let shown = ''
  const session = new TerminalViewSession({
    client,
    terminalId: 't',
    surface: {
      write: nothing,
      replay: (text, parsed) => {
        shown += text
        parsed()
      },
      showSize: nothing,
      // Without a size no claim is sent, so the fake needs no `claimGeometry`.
      measure: () => undefined,
      hasRoomForHistory: () => false,
    },
    exited: () => false,
    isActive: () => false,
    isAttended: () => false,
    isVisible: () => true,
    cursor: undefined,
    onState: nothing,
    onTruncated: nothing,
    onPainted: nothing,
    onLiveOutput: nothing,
    onInputDropped: nothing,
    onInputLeft: nothing,
    onFallback: nothing,
    trace: nothing,
  })
  session.start()
  // The first renewal call shows that the replay was accepted and the session now waits for the
  // terminal's answer.
  await vi.waitUntil(() => renewView.mock.calls.length > 0)
  // The phase is still 'loading', so this only marks a catch-up as due.
  withhold('t')
  renewal.resolve({ ...binding, capabilities: { ...capabilities, orderedActions: true } })
  // The catch-up runs without being awaited, hence the polling.
  await expect.poll(() => shown).toBe('first second')
  session.dispose()
})
