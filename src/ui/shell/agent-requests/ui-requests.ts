/*
 * Answers one request to show something or to run a command. It first works out a label and
 * whether the action is possible, then picks a decision from the state of the screen and claims
 * the request with it. Only an accepted claim leads on to the action and to a toast. Describing
 * comes first because it may wait for adapters, while the decision should rest on the screen as it
 * is just before the claim.
 */
import type { AnyRouter } from '@tanstack/react-router'
import type { UiAction, UiDecision, UiRequest, UiTarget } from '#common/page-requests/page-requests.ts'
import { HotkeyCatalog } from '#contract/hotkeys/catalog.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { findSetting, settingLabel } from '#contract/settings/catalog.ts'
import type { HotkeyManager } from '#ui/components/primitives/hotkeys/hotkey-manager.ts'
import { hasOpenDialog } from '#ui/components/primitives/hotkeys/hotkeys-provider.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { contextOf } from '#ui/foundation/routes/page-context.ts'
import { decideForRouter } from '#ui/foundation/routes/show-task.ts'
import { findSettingsPlace } from '#ui/foundation/routes/settings-place.ts'
import { settingsEntriesForChannel, settingsLocation } from '#ui/foundation/settings/settings-entries.ts'
import { isSessionShown } from '#ui/foundation/shown-sessions.ts'
import { readAdapters, type NavigationIntent } from '../routes/navigation-intents.ts'

interface UiRequestContext {
  router: AnyRouter
  t: Translator
  commands: Pick<HotkeyManager, 'isEligible' | 'executeById'> | null
  isTyping: () => boolean
  show: (intent: NavigationIntent) => void
}

/** Decides, claims the request with that decision, and only then acts and says so. */
export async function handleUiRequest(context: UiRequestContext, { requestId, action }: UiRequest): Promise<void> {
  const { router, t, commands, isTyping, show } = context
  const { label, isAvailable } = await describeAction(context, action)
  // The first match wins. With a filled field inside an open dialog the answer is 'refuse-typing',
  // and a session that is already shown gives 'unchanged' before availability is looked at.
  function decide(): UiDecision {
    if (isTyping()) return 'refuse-typing'
    if (hasOpenDialog()) return 'refuse-dialog'
    if (action.kind === 'show' && isShown(router, action.target)) return 'unchanged'
    return isAvailable ? 'act' : 'unavailable'
  }
  const decision = decide()
  const { accepted } = await contextOf(router).client.app.claimUiRequest(requestId, decision)
  // Without an accepted claim nothing is done and nothing is said, whatever was decided.
  if (!accepted) return
  if (decision === 'act') {
    if (action.kind === 'show') show(action.target)
    else commands?.executeById(action.shortcut)
  }
  const title = uiRequestMessage(t, { kind: action.kind, label }, decision)
  // 'unchanged' and 'unavailable' have no message, so they end without a toast.
  if (title) toast.info({ id: 'ui-request', title })
}

async function describeAction({ router, t, commands }: UiRequestContext, action: UiAction) {
  // An id that the catalog doesn't know is its own label. Without a hotkey manager `isAvailable`
  // is undefined, which `decide` turns into 'unavailable'.
  if (action.kind === 'do') {
    const command = HotkeyCatalog.find(({ id }) => id === action.shortcut)
    return { label: command ? t(command.label) : action.shortcut, isAvailable: commands?.isEligible(action.shortcut) }
  }
  const { target, label = t(`askOrvane.ui.target.${target.kind}`) } = action
  if (target.kind !== 'setting') return { label, isAvailable: true }
  const adapters = await readAdapters(router)
  const entry = findSetting(settingsEntriesForChannel(adapters), target.settingId)
  // A setting has to be found among the entries for these adapters and also have a location in the
  // router's pages. Failing either, the request is unavailable.
  if (!entry) return { label, isAvailable: false }
  const isAvailable = settingsLocation(contextOf(router).pages, entry) !== undefined
  return { label: settingLabel(entry, adapters, t), isAvailable }
}

/**
 * A target of kind 'setting' is never reported as shown, so asking for it again still acts.
 */
function isShown(router: AnyRouter, target: UiTarget): boolean {
  // Open settings lie over the page and its sessions.
  if (target.kind === 'session') return !findSettingsPlace(router.latestLocation) && isSessionShown(target.sessionId)
  return target.kind === 'task' && decideForRouter(router, { taskId: target.taskId }).kind === 'stay'
}

function uiRequestMessage(
  t: Translator,
  { kind, label }: { kind: UiAction['kind']; label: string },
  decision: UiDecision,
): string | undefined {
  if (decision === 'act') return t(kind === 'show' ? 'askOrvane.ui.showing' : 'askOrvane.ui.done', { label })
  if (decision === 'refuse-typing') return t('askOrvane.ui.keptTyping')
  return decision === 'refuse-dialog' ? t('askOrvane.ui.keptDialog') : undefined
}
