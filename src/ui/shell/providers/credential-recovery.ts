/*
 * Shows one lasting toast while the back end reports a credential recovery whose id is not in the
 * stored list of dismissed ones. A check runs at the start, whenever the providers change, and on
 * request through a map keyed by query client. Dismissing adds the id to the setting and then
 * tells the other windows, which take down the same toast.
 */
import type { QueryClient } from '@tanstack/react-query'
import { toast } from '#ui/components/toasts/toast.tsx'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { findSettingText, parseSettingText, settingsQuery } from '#ui/foundation/settings/app-settings.ts'
import type { StoredSetting } from '#ui/foundation/settings/app-settings.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'

const dismissedKey = 'providers.dismissedCredentialRecoveries'

/**
 * Anything but a list counts as nothing dismissed.
 */
function readDismissed(settings: readonly StoredSetting[]): unknown[] {
  const stored = parseSettingText(dismissedKey, findSettingText(settings, dismissedKey))
  return Array.isArray(stored) ? stored : []
}

const checks = new WeakMap<QueryClient, () => void>()

/**
 * Does nothing while no watch runs for this query client.
 */
export const checkCredentialRecovery = (queryClient: QueryClient): void => checks.get(queryClient)?.()

/**
 * Says that the providers' stored credentials had to be set aside, until the person dismisses that in any window.
 * `openSettings` is null where no page shows the providers.
 */
export function watchCredentialRecovery(
  client: BackendClient,
  queryClient: QueryClient,
  openSettings: (() => void) | null,
): () => void {
  const query = settingsQuery(client)
  let generation = 0
  let shownId: string | undefined

  // The set keeps an id from being stored twice. The notice to others waits until the write has
  // settled, and goes out even if it failed.
  function dismiss(recoveryId: string, noticeId: string) {
    const ids = new Set([...readDismissed(queryClient.getQueryData(query.queryKey) ?? []), recoveryId])
    const write = client.app.setSetting(dismissedKey, JSON.stringify([...ids]))
    const tellOthers = () => logFailure('dismissNotice', client.app.dismissNotice(noticeId))
    logFailure('setSetting', write.finally(tellOthers))
  }

  async function check() {
    // Checks can overlap; only the latest may touch the toast, so an older one stops after its
    // wait.
    const mine = ++generation
    const [recovery, read] = await Promise.all([client.provider.getCredentialRecovery(), queryClient.fetchQuery(query)])
    if (mine !== generation) return
    // The cache comes before the result of the read, as it may have changed while the other
    // request was still under way.
    const isDue = recovery && !readDismissed(queryClient.getQueryData(query.queryKey) ?? read).includes(recovery.id)
    const id = isDue ? `providers-changed:credentials:${recovery.id}` : undefined
    // A toast dismissed by the person or another window leaves shownId as it was, so a later check
    // for the same recovery doesn't bring it back.
    if (id === shownId) return
    if (shownId) toast.dismiss(shownId)
    shownId = id
    if (!id || !recovery) return
    const label = translate('settings.providers.native.credentialsRecoveredOpen')
    toast.warning({
      id,
      title: translate('settings.providers.native.credentialsRecoveredTitle'),
      message: translate('settings.providers.native.credentialsRecoveredMessage'),
      duration: Infinity,
      actions: openSettings ? [{ label, effect: 'leaves', onClick: openSettings }] : [],
      onUserDismiss: () => dismiss(recovery.id, id),
    })
  }

  checks.set(queryClient, () => logFailure('getCredentialRecovery', check()))
  const stops = [
    client.events.onProvidersChanged(() => checkCredentialRecovery(queryClient)),
    client.events.onNoticeDismissed(({ noticeId }) => noticeId === shownId && toast.dismiss(noticeId)),
  ]
  checkCredentialRecovery(queryClient)
  return () => {
    // Makes a check that is still waiting stop, or it would show a toast after the watch has
    // ended.
    generation++
    checks.delete(queryClient)
    for (const stop of stops) stop()
  }
}
