/*
 * Renders nothing and listens for requests to change a setting. Each request loads the code that
 * carries it out and the router's adapters side by side, then hands over both with the functions
 * that store and clear a setting and an `answer` callback tied to that request's id.
 */
import { useRouter } from '@tanstack/react-router'
import type { SettingApplyOutcome, SettingApplyRequest } from '#common/page-requests/page-requests.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useCallerEvents } from '#ui/foundation/events/use-caller-events.ts'
import { useClearSetting, useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { readAdapters } from '../routes/navigation-intents.ts'

/** Changes the settings that an agent asks this window to change, and offers to undo it. */
function SettingApplyHost() {
  const t = useTranslation()
  const router = useRouter()
  const { app } = useBackendClient()
  const { mutateAsync: store } = useSetSetting()
  const { mutateAsync: clear } = useClearSetting()

  async function apply(request: SettingApplyRequest) {
    const [{ answerSettingApply }, adapters] = await Promise.all([import('./apply-setting.ts'), readAdapters(router)])
    // The acknowledgement decides whether the change was accepted. A rejected call resolves to
    // false as well, so the code that awaits `answer` gets a plain boolean and needs no error path
    // of its own.
    const answer = (outcome: SettingApplyOutcome) =>
      app.ackSettingApply(request.requestId, outcome).then(
        ({ accepted }) => accepted,
        () => false,
      )
    await answerSettingApply({ app, t, adapters, store, clear, answer }, request)
  }

  useCallerEvents<SettingApplyRequest>(
    (events, listener) => events.onSettingApplyRequest(listener),
    (request) => logFailure('applying a setting', apply(request)),
  )
  return null
}

export default { windows: ['main'], gates: 'inside', Component: SettingApplyHost } satisfies HostSlot
