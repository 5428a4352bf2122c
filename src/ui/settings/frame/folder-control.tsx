/*
 * Offers one path setting as a text field with a browse button beside it. Both ways write to the
 * same `settingKey`: typed text goes through `SettingTextInput`, and a folder from the picker is
 * stored directly by `browse`.
 */
import { FolderOpen } from 'lucide-react'
import { useId } from 'react'
import { useDirectoryPicker } from '#ui/components/directory-picker/use-directory-picker.ts'
import { IconButton } from '#ui/components/primitives/button/icon-button.tsx'
import { SettingField } from '#ui/components/settings/setting-field.tsx'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { useSetSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import styles from '#ui/components/settings/frame.module.css'
import { SettingTextInput } from './setting-text.tsx'

interface FolderControlProps {
  settingKey: string
  label: string
  help: string
}

/** A folder of the back end's machine, typed or chosen. An empty one is the default. */
export function FolderControl({ settingKey: key, label, help }: FolderControlProps) {
  const t = useTranslation()
  const id = useId()
  const { mutate: store } = useSetSetting()
  const { pick } = useDirectoryPicker()
  // A picker that yields no folder leaves the stored value as it was. Failures of picking reach
  // `logFailure` through the promise that the click handler passes on.
  async function browse() {
    const folder = await pick({ title: label })
    // Values are stored as JSON text, so the path /srv/work is written with its quotation marks,
    // as "/srv/work".
    if (folder) store({ key, value: JSON.stringify(folder) })
  }
  return (
    <SettingField label={label} htmlFor={id} help={help} settingKey={key} layout="stack">
      <div className={styles.withButton}>
        <SettingTextInput
          id={id}
          setting={{ key, type: { kind: 'path' } }}
          placeholder={t('settings.font.default')}
          clearsWhenEmpty
        />
        <IconButton label={t('settings.browse')} onClick={() => logFailure('choosing a folder', browse())}>
          <FolderOpen aria-hidden />
        </IconButton>
      </div>
    </SettingField>
  )
}
