/*
 * Wires the window-wide commands for new tasks, settings, history and the assistant, and mounts
 * the assistant panel. Most are enabled only if the page or flow they lead to exists. The history
 * handlers serve both the commands and the swipes.
 */
import { useRouter } from '@tanstack/react-router'
import { Suspense, useEffect } from 'react'
import { openAskOrvane, toggleAskOrvane, useAssistantPanel } from '#ui/foundation/assistant-panel.ts'
import { askForNewTask } from '#ui/foundation/launcher/launcher-state.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import { openSettingsPlace } from '#ui/foundation/routes/settings-place.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { useFlows } from '#ui/shell/frame/flows.ts'
import { guarded, useAppCommand } from './app-command.ts'
import { followPlaceBeforeSettings, useSettingsToggle } from './settings-toggle.ts'
import { useSwipeNavigation } from './swipe-navigation.ts'

/** New tasks, the settings, the window's history and the docked assistant. */
function AppCommands() {
  const router = useRouter()
  const pages = usePages()
  useAppCommand('new-task', guarded(askForNewTask), { enabled: pages.has('launcher') })

  const settings = useSettingsToggle()
  // Builds a handler for one settings address, to be run later; nothing opens while rendering.
  const goTo = (href: string) => () => void openSettingsPlace(router, { href })
  // Must run for as long as the window lives: it notes each resolved place outside the settings,
  // which is where the toggle returns to. The returned function unsubscribes.
  useEffect(() => followPlaceBeforeSettings(router), [router])
  useAppCommand('open-settings', settings.toggle, { enabled: settings.isAvailable })
  useAppCommand('clean-up-worktrees', goTo('/settings/repositories?view=clean-up'), {
    enabled: pages.has('settings-repositories'),
  })
  useAppCommand('open-profiles-settings', goTo('/settings/profiles'), { enabled: pages.has('settings-profiles') })

  // Before the first entry lies the page that the window showed while it loaded.
  const back = guarded(() => router.history.canGoBack() && router.history.back())
  // No check is needed here, since going forward from the newest entry does nothing.
  const forward = guarded(() => router.history.forward())
  useAppCommand('navigate-back', back)
  useAppCommand('navigate-forward', forward)
  // Swipes do not pass through `useAppCommand`, so the check for an open dialog has to sit inside
  // `back` and `forward` themselves.
  useSwipeNavigation(back, forward)

  const { assistant: Assistant } = useFlows()
  const { mounted } = useAssistantPanel()
  // Without the assistant flow its commands are off and nothing is rendered; with it, the panel
  // still waits for `mounted`.
  const withAssistant = { enabled: Assistant !== undefined }
  useAppCommand('toggle-ask-orvane', () => toggleAskOrvane('chat'), withAssistant)
  useAppCommand('toggle-ask-orvane-terminal', () => toggleAskOrvane('terminal'), withAssistant)
  useAppCommand('new-ask-orvane-chat', () => openAskOrvane({ sessionId: null }), withAssistant)
  return (
    Assistant &&
    mounted && (
      <Suspense>
        <Assistant />
      </Suspense>
    )
  )
}

export default { windows: ['main'], gates: 'inside', Component: AppCommands } satisfies HostSlot
