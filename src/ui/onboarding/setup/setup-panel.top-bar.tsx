/*
 * Shows a top bar button with the set-up checklist in a popover, as long as steps are open and the
 * person hasn't hidden it. Whether the panel is open is shared state outside the component, so the
 * settings can open it too.
 */
import { ListChecks } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { closeSetupPanel, openSetupPanel, useSetupPanelState } from '#ui/foundation/launcher/setup-panel-state.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { TopBarSlot } from '#ui/foundation/slots/slots.ts'
import { TopBarShed } from '#ui/shell/frame/top-bar/shed.tsx'
import { useSetupCompletionEvents } from '#ui/tasks/guidance/completion-events.ts'
import { useSetupChecklist } from '#ui/tasks/guidance/setup-checklist.ts'
import { SetupPanel } from './setup-panel.tsx'
import { useSetupState } from './use-setup-state.ts'

/** Reminds of what Orvane can't work without, until it is there. */
function SetupButton() {
  const t = useTranslation()
  const checklist = useSetupChecklist()
  const state = useSetupState()
  const { setupPanelOpen: isOpen } = useSetupPanelState()
  // Waits for the stored state as well, so that the button doesn't flash up for somebody who has
  // hidden it.
  const isReady = checklist.ready && state.isFetched
  // Stands before the early return, so the hook runs on every render, with or without a button.
  // `ready` comes after the spread to replace the checklist's own, weaker flag.
  useSetupCompletionEvents({ ...checklist, ready: isReady }, state, undefined)
  const { done, total } = checklist.progress
  const isDue = isReady && done < total && !state.isHidden
  // An open panel stays even when it isn't due, for instance when the last step gets done in it or
  // the settings open it.
  if (!isDue && !isOpen) return null
  return (
    <Popover open={isOpen} onOpenChange={(open) => (open ? openSetupPanel('header') : closeSetupPanel())}>
      <PopoverTrigger asChild>
        <Button size="sm" variant="ghost" aria-label={t('onboarding.setup.open', { done, total })}>
          <ListChecks aria-hidden />
          <TopBarShed at={2}>{t('onboarding.setup.title')}</TopBarShed>
        </Button>
      </PopoverTrigger>
      <PopoverContent align="end" aria-label={t('onboarding.setup.title')}>
        <SetupPanel
          checklist={checklist}
          onClose={closeSetupPanel}
          onHide={
            isDue
              ? () => {
                  // Hiding alone would leave the open panel in place, so it is closed as well.
                  state.hide(true)
                  closeSetupPanel()
                }
              : undefined
          }
        />
      </PopoverContent>
    </Popover>
  )
}

export default { side: 'end', order: 15, Component: SetupButton } satisfies TopBarSlot
