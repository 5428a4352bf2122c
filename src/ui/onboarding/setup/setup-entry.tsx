import { ListChecks } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { openSetupPanel } from '#ui/foundation/launcher/setup-panel-state.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useSetupChecklist } from '#ui/tasks/guidance/setup-checklist.ts'
import { useSetupState } from './use-setup-state.ts'

/** In the navigation of the settings: how far the set-up is, and the way to the rest. `onLeave` closes the settings. */
export function SetupEntry({ onLeave }: { onLeave: () => void }) {
  const t = useTranslation()
  const { progress, ready } = useSetupChecklist()
  const { hide } = useSetupState()
  const { done, total } = progress
  if (!ready) return null
  return (
    <Button
      variant="ghost"
      size="sm"
      onClick={() => {
        onLeave()
        if (done < total) hide(false)
        openSetupPanel('settings')
      }}
    >
      <ListChecks aria-hidden />
      {t('onboarding.setup.progress', { done, total })}
    </Button>
  )
}
