import type { ReactNode } from 'react'
import { mergeClassNames } from '../primitives/class-names.ts'
import { settingsTextStyles } from './setting-field.tsx'
import { settingAnchorId } from '#ui/foundation/settings/settings-entries.ts'
import { unreadSettings } from '#contract/settings/unread-settings.ts'
import styles from './frame.module.css'

interface SettingAnchorProps {
  /** As the catalogue has it. */
  settingId: string
  children: ReactNode
  className?: string
}

/** Around the control of a setting: where links to that setting land. One that nothing follows yet isn't drawn. */
export const SettingAnchor = ({ settingId, children, className }: SettingAnchorProps) =>
  unreadSettings.has(settingId) ? null : (
    <div id={settingAnchorId(settingId)} className={mergeClassNames(styles.anchor, className)}>
      {children}
    </div>
  )

interface SettingsFieldGroupProps {
  label: string
  children: ReactNode
  className?: string
}

/** Several controls of one matter, under its label. */
export const SettingsFieldGroup = ({ label, children, className }: SettingsFieldGroupProps) => (
  <div role="group" aria-label={label} className={mergeClassNames(styles.fieldGroup, className)}>
    <p className={settingsTextStyles.label}>{label}</p>
    {children}
  </div>
)
