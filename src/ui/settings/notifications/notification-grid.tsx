/*
 * Draws a grid of switches with a row for each kind of notification and a column for each channel.
 * The stored values are resolved into the preferences in force, which set the switches. A click
 * doesn't change the grid directly: it saves a setting, and the grid follows the stored values.
 */
import { resolveNotificationPreferences } from '#common/settings/notification-preferences.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { notificationKey, notificationKinds, type NotificationKind } from '#contract/settings/notifications.ts'
import { unreadSettings } from '#contract/settings/unread-settings.ts'
import { Switch } from '#ui/components/inputs/switch.tsx'
import { ControlField } from '#ui/components/settings/setting-field.tsx'
import { useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useNotificationSettingValues } from '#ui/foundation/settings/notification-values.ts'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'
import styles from './notifications.module.css'

/**
 * Two spellings of one channel: id picks the resolved preference and forms the storage key, entry
 * appears in setting ids and message keys. For the second channel they differ, inApp against
 * in-app, so they can't be swapped.
 */
const channels = [
  { id: 'desktop', entry: 'desktop', label: 'settings.notifications.columnDesktop' },
  { id: 'inApp', entry: 'in-app', label: 'settings.notifications.columnInApp' },
] as const

/**
 * The desktop key alone decides for the whole row: if it is listed as unread, the kind loses both
 * of its switches.
 */
const kinds = notificationKinds.filter((kind) => !unreadSettings.has(`notifications.${kind}.desktop`))

/**
 * Covers kinds that the filter above leaves out, too. The Record type makes a new kind without a
 * label fail to compile.
 */
const rowLabels: Record<NotificationKind, PlainMessageKey> = {
  replies: 'settings.notifications.rowReplies',
  questions: 'settings.notifications.rowQuestions',
  permissions: 'settings.notifications.rowPermissions',
  approvals: 'settings.notifications.rowApprovals',
  errors: 'settings.notifications.rowErrors',
  limits: 'settings.notifications.rowLimits',
  offers: 'settings.notifications.rowOffers',
}

/** What the person is told of, and where. A cell that was never set follows the others, as the notifications do. */
export function NotificationGridConnected() {
  const t = useTranslation()
  const stored = useNotificationSettingValues()
  const { mutate } = useSetSetting()
  // Before the stored values arrive, an empty object is resolved instead, so the grid is drawn at
  // once with the preferences that apply when nothing is set.
  const inForce = resolveNotificationPreferences(stored ?? {}, true)
  return (
    <div className={styles.grid}>
      <NotificationGridHeader />
      {kinds.map((kind) => (
        <div key={kind} role="group" aria-label={t(rowLabels[kind])} className={styles.row}>
          <span className={styles.label}>{t(rowLabels[kind])}</span>
          {channels.map(({ id: channel, entry, label }) => {
            // The same key is the control's id, the setting that the field watches and the one
            // that is saved. Values are stored as text, so a switch turned on is saved as "true".
            const key = notificationKey(kind, channel)
            // Names the row and the column, as in "Questions, Desktop", because the column
            // headings are hidden from screen readers.
            const name = `${t(rowLabels[kind])}, ${t(label)}`
            const helpId = `${key}-help`
            return (
              <SettingAnchor key={channel} settingId={`notifications.${kind}.${entry}`} className={styles.cell!}>
                <ControlField controlId={key} helpId={helpId} settingKey={key} saveLabel={name}>
                  <Switch
                    id={key}
                    aria-label={name}
                    aria-describedby={helpId}
                    checked={inForce[kind][channel]}
                    onCheckedChange={(checked) => mutate({ key, value: JSON.stringify(checked) })}
                  />
                </ControlField>
                <span id={helpId} hidden>
                  {t(`settings.catalog.notifications.${kind}.${entry}.description`)}
                </span>
              </SettingAnchor>
            )
          })}
        </div>
      ))}
    </div>
  )
}

/**
 * Hidden from assistive technology, as the switches carry the column in their names. The empty
 * span fills the place above the row labels, so the headings stand over their switches.
 */
function NotificationGridHeader() {
  const t = useTranslation()
  return (
    <div aria-hidden className={styles.row}>
      <span />
      {channels.map(({ id, label }) => (
        <span key={id} className={styles.column}>
          {t(label)}
        </span>
      ))}
    </div>
  )
}
