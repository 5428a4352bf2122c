/*
 * Renders nothing and passes each request for the screen to a handler that is imported on demand.
 * What the handler needs from React, such as the router, the hotkey manager and the intent runner,
 * is collected here by hooks. A key watch runs while the component is mounted, so the handler can
 * ask at any moment whether the person is typing.
 */
import { useRouter } from '@tanstack/react-router'
import { useEffect, useState } from 'react'
import type { UiRequest } from '#common/page-requests/page-requests.ts'
import { useHotkeyManager } from '#ui/components/primitives/hotkeys/hotkeys-context.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useCallerEvents } from '#ui/foundation/events/use-caller-events.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useNavigationIntentRunner, type NavigationIntent } from '../routes/navigation-intents.ts'
import { createTypingWatch } from './typing.ts'

/** Shows what an agent asks this window to show, and runs its commands, unless the person is busy. */
function useUiRequests(): void {
  const t = useTranslation()
  const router = useRouter()
  const commands = useHotkeyManager()
  const runIntent = useNavigationIntentRunner()
  // One watch is kept across renders: the listener attached below writes the last key, and
  // `isTyping` in `handle` has to read that same record.
  const [typing] = useState(createTypingWatch)
  useEffect(() => typing.attach(), [typing])

  async function handle(request: UiRequest) {
    const { handleUiRequest } = await import('./ui-requests.ts')
    const show = (intent: NavigationIntent) => runIntent(intent, { focus: 'leave' })
    await handleUiRequest({ router, t, commands, isTyping: () => typing.isTyping(), show }, request)
  }

  useCallerEvents<UiRequest>(
    (events, listener) => events.onUiRequest(listener),
    (request) => logFailure('answering a request for the screen', handle(request)),
  )
}

function UiRequests() {
  useUiRequests()
  return null
}

export default { windows: ['main'], gates: 'inside', Component: UiRequests } satisfies HostSlot
