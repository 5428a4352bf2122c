/*
 * Holds the smaller pieces of the shortcuts page: the keycaps of a command, the button that resets
 * it, and the line about a failed save. The first two show what their props hand them, while the
 * last follows the save tracker of the stored overrides by itself.
 */
import { RotateCcw } from 'lucide-react'
import { Fragment } from 'react'
import { hotkeyOverridesKey } from '#contract/hotkeys/overrides.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { comboKeycaps } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { Keycaps } from '#ui/components/primitives/hotkeys/keycaps.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '#ui/components/primitives/tooltip/tooltip.tsx'
import { useSaveTracker } from '#ui/components/save-status/setting-save-status.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from './shortcuts.module.css'

export function ShortcutCombos({ combos, id }: { combos: readonly string[]; id: string }) {
  const t = useTranslation()
  // A command can end up without keys when another one takes its last combination. The id stays on
  // this text too, so that `aria-describedby` still finds something to read.
  if (combos.length === 0) {
    return (
      <span id={id} className={styles.none}>
        {t('settings.shortcuts.none')}
      </span>
    )
  }
  // The combinations serve as React keys, so one must not occur twice in the list.
  return (
    <span id={id} className={styles.combos}>
      {combos.map((combo, index) => (
        <Fragment key={combo}>
          {index > 0 && <span className={styles.none}>{t('settings.shortcuts.or')}</span>}
          <Keycaps parts={comboKeycaps(combo, { isMac: isMacPlatform(), t })} />
        </Fragment>
      ))}
    </span>
  )
}

/**
 * The icon is hidden from screen readers, so the button's name carries the command's label; this
 * tells the reset buttons of different rows apart.
 */
export function ResetShortcutButton({ label, onReset }: { label: string; onReset: () => void }) {
  const t = useTranslation()
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          iconOnly
          aria-label={t('settings.shortcuts.resetNamed', { label })}
          onClick={onReset}
        >
          <RotateCcw aria-hidden size={14} />
        </Button>
      </TooltipTrigger>
      <TooltipContent>{t('settings.shortcuts.reset')}</TooltipContent>
    </Tooltip>
  )
}

export function ShortcutsSaveFailure() {
  const t = useTranslation()
  // Tracks the key of the overrides as a whole, so the failure isn't tied to a single command.
  const status = useSaveTracker(hotkeyOverridesKey, t('settings.shortcuts'))
  if (status.state !== 'failed') return null
  // The reason is added only when the tracker has one.
  return (
    <p role="alert" className={styles.failure}>
      {status.error ? t('saveStatus.failedReason', { reason: status.error }) : t('saveStatus.failed')}
    </p>
  )
}
