/*
 * Lets the person pick which key combination sends a message, and tells them which one then begins
 * a new line. The choice and its help text work from the same stored value: it is the picked
 * segment, and it selects the combination named in the hint. `nameKeys` turns both kinds of
 * combination into text in the platform's style.
 */
import { sendKeys } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { comboKeycaps } from '#ui/components/primitives/hotkeys/combo-text.ts'
import { isMacPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { SegmentedChoice } from '#ui/components/settings/choices.tsx'
import { ControlField, settingsTextStyles } from '#ui/components/settings/setting-field.tsx'
import { useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SettingAnchor, SettingsFieldGroup } from '#ui/components/settings/setting-anchor.tsx'
import styles from './chat-terminal.module.css'

const { key } = settings['composer.send-key']
const id = 'composer-send-key'
const helpId = `${id}-help`
/** What begins a new line, as the other one sends. */
const newlineCombos = { enter: 'Shift+Enter', 'mod-enter': 'Enter' } as const
/**
 * `sendCombos` and `newlineCombos` are both indexed with the values of `sendKeys`, so a new value
 * needs an entry in each. With 'mod-enter', Mod+Enter sends and plain Enter breaks the line.
 */
const sendCombos = { enter: 'Enter', 'mod-enter': 'Mod+Enter' } as const

export function SendKeyControl() {
  const t = useTranslation()
  const [sendKey, choose] = useChoiceSetting(key, sendKeys, 'enter')
  const label = t('settings.composerSendKey.label')
  // Keycap symbols stand side by side on a Mac and are joined by "+" elsewhere, so a combination
  // of two keys has one "+" between them there.
  const nameKeys = (combo: string) =>
    comboKeycaps(combo, { isMac: isMacPlatform(), t })
      .map((part) => part.symbol)
      .join(isMacPlatform() ? '' : '+')
  return (
    <SettingAnchor settingId="composer.send-key">
      <SettingsFieldGroup label={label}>
        <ControlField controlId={id} helpId={helpId} settingKey={key} saveLabel={label} className={styles.sendKey!}>
          <SegmentedChoice
            id={id}
            ariaLabel={label}
            value={sendKey}
            options={sendKeys.map((value) => ({ value, label: nameKeys(sendCombos[value]) }))}
            onChange={choose}
          />
        </ControlField>
        <div id={helpId} className={settingsTextStyles.help}>
          <p>{t('settings.composerSendKey.newlineHint', { combo: nameKeys(newlineCombos[sendKey]) })}</p>
          <p>{t('settings.composerSendKey.touchHint')}</p>
        </div>
      </SettingsFieldGroup>
    </SettingAnchor>
  )
}
