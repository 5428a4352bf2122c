/*
 * Lets the user pick the language of the interface from the known locales. The locale hook
 * supplies both the current value and the setter, so the control keeps no state of its own. Each
 * name carries its own lang attribute, which lets a screen reader pronounce it in that language.
 */
import { locales } from '#contract/messages/locales.ts'
import { settings } from '#contract/settings/values.ts'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { SettingField } from '#ui/components/settings/setting-field.tsx'
import { useLocale, useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'

const id = 'locale-select'

export function LanguageControl() {
  const t = useTranslation()
  const { locale, setLocale } = useLocale()
  const choose = (next: string) => {
    // The select hands over a plain string. Looking it up narrows it to a known tag, and a string
    // that isn't in the list leaves the language as it is.
    const known = locales.find(({ tag }) => tag === next)
    if (known) setLocale(known.tag)
  }
  return (
    <SettingAnchor settingId="general.language">
      <SettingField
        label={t('settings.locale')}
        hideLabel
        htmlFor={id}
        help={t('settings.catalog.general.language.description')}
        settingKey={settings['general.language'].key}
      >
        <Select value={locale} onValueChange={choose}>
          <SelectTrigger id={id}>
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {locales.map(({ tag, name }) => (
              <SelectItem key={tag} value={tag}>
                <span lang={tag}>{name}</span>
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </SettingField>
    </SettingAnchor>
  )
}
