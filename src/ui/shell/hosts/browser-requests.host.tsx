import type { BackendEventPayloads } from '#contract/events.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useCallerEvents } from '#ui/foundation/events/use-caller-events.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'

/** No window has an embedded browser, so this is the answer to whatever an agent asks of it. */
const noEmbeddedBrowser = {
  ok: false,
  error: { code: 'failed', message: 'The embedded browser is not available in this window.' },
} as const

/** Answers what agents ask of this window's embedded browser. No request waits in vain. */
function useBrowserRequestAnswers(): void {
  const { app } = useBackendClient()
  useCallerEvents<BackendEventPayloads['browser-request']>(
    (events, listener) => events.onBrowserRequest(listener),
    ({ requestId }) => {
      // If the answer is lost, the back end's wait runs out.
      app.answerBrowserRequest(requestId, noEmbeddedBrowser).catch(() => {})
    },
  )
}

function BrowserRequests() {
  useBrowserRequestAnswers()
  return null
}

export default { windows: ['main'], gates: 'inside', Component: BrowserRequests } satisfies HostSlot
