/*
 * Shows a switch for trust in a place, with a help text for its state and an indicator for the
 * save. A toggle runs `write` through `useSaveStatus`. Trust that comes from another folder is
 * shown as on but can't be changed in this row, and the help names that folder.
 */
import { useId } from 'react'
import { Switch } from '#ui/components/inputs/switch.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { SaveIndicator } from '#ui/components/save-status/save-indicator.tsx'
import { useSaveStatus } from '#ui/components/save-status/use-save-status.ts'
import { settingsTextStyles } from '#ui/components/settings/setting-field.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '../repositories.module.css'

interface RepoTrustRowProps {
  trusted: boolean
  /** The trusted folder that grants it. */
  via: string | null
  /** What the place is called. */
  record: string
  /**
   * Gets the wanted state, not a toggle, so repeating a call asks for the same result.
   */
  write: (trusted: boolean) => Promise<unknown>
}

/** Whether Orvane may run the code of a place. What a trusted folder grants is taken back there. */
export function RepoTrustRow({ trusted, via, record, write }: RepoTrustRowProps) {
  const t = useTranslation()
  const id = useId()
  const label = t('repo.trust.label')
  // Joins the place's name with the field's, so that the status tells which record it is about.
  const saveLabel = t('saveStatus.recordField', { record, field: label })
  const { run, status } = useSaveStatus(write, { label: saveLabel })
  // `via` counts only while `trusted` is true; an untrusted place can be switched on here whatever
  // `via` holds. The switch is marked with `aria-disabled` rather than disabled, so the change
  // handler has to ignore toggles itself.
  const isInherited = trusted && via !== null
  return (
    <div className={styles.switchRow}>
      <div>
        <label htmlFor={id} className={settingsTextStyles.label}>
          {label}
        </label>
        <p id={`${id}-help`} className={settingsTextStyles.help}>
          {isInherited
            ? t('repo.trust.shieldInheritedTip', { folder: via })
            : t(trusted ? 'repo.trust.descriptionOn' : 'repo.trust.descriptionOff')}
        </p>
      </div>
      <SaveIndicator status={status} label={saveLabel} />
      <Switch
        id={id}
        aria-label={label}
        aria-describedby={`${id}-help`}
        aria-disabled={isInherited || undefined}
        checked={trusted}
        className={mergeClassNames(isInherited && styles.inherited)}
        onCheckedChange={(next) => !isInherited && void run(next)}
      />
    </div>
  )
}
