/*
 * Prepares what a link's notice can offer, and the launcher seed for a link that asks for a new
 * task. A notice action becomes a button, or nothing where this window lacks the page or bridge
 * function for it. The start-task button leads back to the seed: its click resolves the intent
 * again, reads the seed and opens the launcher. Work begun by a click is handed to logFailure, as
 * no caller awaits it.
 */
import type { AnyRouter } from '@tanstack/react-router'
import type { IntentOf, ResolutionOf } from '#common/links/deep-link.ts'
import { providerNames } from '#common/providers/provider-ids.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { actionsSettingKey, listActions, parseActionsSetting } from '#contract/prompts/actions.ts'
import { hasOpenDialog } from '#ui/components/primitives/hotkeys/hotkeys-provider.tsx'
import type { ToastAction } from '#ui/components/toasts/toast-options.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import type { LauncherSeed } from '#ui/foundation/launcher/launcher-seed.ts'
import { openLauncher } from '#ui/foundation/launcher/launcher-state.ts'
import type { DeepLinkNoticeAction } from '#ui/foundation/links/link-notice.ts'
import { launcherSeedFromDeepLink } from '#ui/foundation/links/link-seed.ts'
import { contextOf } from '#ui/foundation/routes/page-context.ts'
import { showTask } from '#ui/foundation/routes/show-task.ts'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { findSettingText, parseSettingText, settingsQuery } from '#ui/foundation/settings/app-settings.ts'
import { settingsLocation } from '#ui/foundation/settings/settings-entries.ts'

export async function readLauncherSeed(router: AnyRouter, resolved: ResolutionOf<'task-new'>): Promise<LauncherSeed> {
  const { client, queryClient } = contextOf(router)
  // Both are requested at once, and a failure of either rejects the seed. Settings may come from
  // the query cache, while the repositories are asked for on each call.
  const [repos, settings] = await Promise.all([
    client.app.getRepos(),
    queryClient.ensureQueryData(settingsQuery(client)),
  ])
  const stored = parseSettingText(actionsSettingKey, findSettingText(settings, actionsSettingKey))
  return launcherSeedFromDeepLink(resolved, { repos, actions: listActions(parseActionsSetting(stored)) })
}

/** Nothing where this window can't lead there. */
export function noticeActionButton(
  action: DeepLinkNoticeAction,
  { router, t }: { router: AnyRouter; t: Translator },
): (ToastAction & { allowOverLauncher: boolean }) | undefined {
  // Buttons may act over an open launcher unless told otherwise; start-task passes false, because
  // it opens the launcher itself.
  const button = (label: string, onClick: () => unknown, allowOverLauncher = true) =>
    ({ label, emphasis: 'primary', effect: 'leaves', allowOverLauncher, onClick }) as const
  function toSettings(label: string, sectionId: string) {
    const location = settingsLocation(contextOf(router).pages, { sectionId })
    if (!location) return undefined
    return button(label, () => logFailure('opening the settings', toPlace(router, 'settings', location)))
  }

  switch (action.kind) {
    case 'open-task':
      return button(t('deepLink.notice.action.openTask'), () =>
        logFailure('showing a task', showTask(router, { taskId: action.taskId })),
      )
    case 'open-on-this-computer': {
      const protocol = getHostBridge()?.protocol
      // Checked while the button is built, so that no dead button is offered. TypeScript forgets
      // this check inside the click callback, hence the assertion there.
      if (!protocol?.openOnThisComputer) return undefined
      return button(t('deepLink.notice.action.openOnThisComputer'), () =>
        logFailure('deepLink.openOnThisComputer', protocol.openOnThisComputer!(action.url)),
      )
    }
    case 'turn-on-detection':
      return toSettings(t('externalSessions.turnOnInSettings'), 'agent-options')
    case 'connect-provider': {
      const label = t('deepLink.notice.action.connectProvider', { provider: providerNames[action.provider] })
      return toSettings(label, 'provider-integrations')
    }
    case 'start-task': {
      const start = () => {
        // With a dialog open the click starts nothing and gives false. True only says that the
        // work has begun, not that the launcher is open.
        if (hasOpenDialog()) return false
        logFailure('deepLink.startTaskFromNotice', startTask(router, action.intent))
        return true
      }
      return button(t('deepLink.notice.action.startTask'), start, false)
    }
  }
}

async function startTask(router: AnyRouter, intent: IntentOf<'task-new'>): Promise<void> {
  const resolved = await contextOf(router).client.app.resolveDeepLink(intent)
  // The second resolution may differ from the one behind the notice; if it no longer names a new
  // task, nothing opens.
  if (resolved.target !== 'task-new') return
  const seed = await readLauncherSeed(router, resolved)
  // Asked again because a dialog may have opened during the two awaits above.
  if (!hasOpenDialog()) openLauncher('scratch', seed)
}
