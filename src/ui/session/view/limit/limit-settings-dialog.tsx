/*
 * Shows the modes for handling a limit as a list of radio buttons and saves the chosen one through
 * `useLimitMode`. The texts come from `automaticModes`, which also supplies the submenu of the
 * bar, so both places offer the same choices.
 */
import { Button } from '#ui/components/primitives/button/button.tsx'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#ui/components/primitives/dialog/dialog.tsx'
import { RadioList, RadioListOption } from '#ui/components/inputs/radio-groups.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { automaticModes } from './automatic-mode-submenu.tsx'
import { useLimitMode } from './use-limit-model.ts'

/** Sets for all agents what happens with work that a usage limit interrupts. A choice is stored at once. */
export function LimitSettingsDialog({ onClose }: { onClose: () => void }) {
  const t = useTranslation()
  const [mode, setMode] = useLimitMode()
  // The radio list reports a plain string. Looking it up among these choices gives a valid mode
  // again, and a value that isn't found leaves the current mode.
  const { choices } = automaticModes(t, mode)
  const title = t('settings.limitFallback.modeLabel')
  // The dialog is open for as long as it is mounted, so the parent has to remove it in `onClose`.
  // Escape and the button both end there, and nothing is left to save.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{t('settings.limitFallback.modeHelp')}</DialogDescription>
        </DialogHeader>
        <RadioList
          aria-label={title}
          name="limit-mode"
          value={mode}
          onValueChange={(value) => setMode(choices.find((choice) => choice.mode === value)?.mode ?? mode)}
        >
          {choices.map((choice) => (
            <RadioListOption
              key={choice.mode}
              value={choice.mode}
              title={choice.label}
              description={choice.description}
            />
          ))}
        </RadioList>
        <DialogFooter>
          <Button variant="primary" onClick={onClose}>
            {t('common.close')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
