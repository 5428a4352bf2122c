/*
 * Offers the allowed retention periods in a select and stores the one that is picked. The numbers
 * of days become strings on the way into the select and are matched against the same list on the
 * way out, so only a listed number reaches the setting. The labels are made by Intl in the
 * language of the interface.
 */
import type { LocaleTag } from '#contract/messages/locales.ts'
import { insightsRetentionDays } from '#contract/settings/choices.ts'
import { settings } from '#contract/settings/values.ts'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#ui/components/inputs/select.tsx'
import { SettingField } from '#ui/components/settings/setting-field.tsx'
import { useChoiceSetting } from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SettingAnchor } from '#ui/components/settings/setting-anchor.tsx'

const { key, defaultValue } = settings['insights.retention-days']
const id = 'insights-retention-select'

export function InsightsRetentionControl() {
  const t = useTranslation()
  const [days, choose] = useChoiceSetting(key, insightsRetentionDays, defaultValue)
  return (
    <SettingAnchor settingId="insights.retention-days">
      <SettingField
        label={t('settings.insights.retention.label')}
        htmlFor={id}
        help={t('settings.insights.retention.help')}
        settingKey={key}
      >
        <Select
          value={String(days)}
          onValueChange={(text) => {
            // The select reports text, so it has to be turned into one of the numbers again. Text
            // that matches no entry changes nothing.
            const chosen = insightsRetentionDays.find((each) => String(each) === text)
            if (chosen) choose(chosen)
          }}
        >
          <SelectTrigger id={id}>
            <SelectValue />
          </SelectTrigger>
          <SelectContent>
            {insightsRetentionDays.map((each) => (
              <SelectItem key={each} value={String(each)}>
                {formatDays(each, t.locale)}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </SettingField>
    </SettingAnchor>
  )
}

function formatDays(days: number, locale: LocaleTag): string {
  // Whole multiples of 365 read as years: 730 gives 2 and 'year', while 90 stays 90 and 'day'. The
  // unit is singular because Intl chooses the plural form itself.
  const [amount, unit] = days % 365 === 0 ? [days / 365, 'year'] : [days, 'day']
  return new Intl.NumberFormat(locale, { style: 'unit', unit, unitDisplay: 'long' }).format(amount)
}
