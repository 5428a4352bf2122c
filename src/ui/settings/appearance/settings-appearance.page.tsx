/*
 * Lays out the appearance settings in four sections: theme, code, dashboard tabs and `orv`. Each
 * control is bound to its setting by id alone, so this page holds no values and handles no
 * changes. The choices made by picture take their options from the contract's lists, or from a
 * fixed pair for the tab style, and give each a small sketch as its preview.
 */
import { diffStyles, railSizes, tabPlacements } from '#contract/settings/choices.ts'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ThemeSettings } from '#ui/shell/theme/settings/theme-settings.tsx'
import { SettingChoice, SettingSwitch } from '#ui/components/settings/setting-controls.tsx'
import { SettingText } from '../frame/setting-text.tsx'
import { useSettingsSections } from '#ui/shell/hooks/use-settings-sections.ts'
import { DiffSketch, PlacementSketch, TabLookSketch } from './sketches.tsx'

/**
 * The options are mapped from the lists, so a value added to `tabPlacements` or `railSizes`
 * appears here by itself, but needs a translation under the matching key. The diff styles differ:
 * `split` gets its own label and every other value the stacked one, so a third style would need a
 * case of its own.
 */
export default function AppearanceSettingsPage() {
  const t = useTranslation()
  // Turns a section id into the props that are spread on `SettingsSection`. The ids passed below
  // are the ones declared in `settings-appearance.sections.ts`, and have to be renamed in both
  // places.
  const section = useSettingsSections()
  return (
    <>
      <SettingsSection {...section('appearance')} surface="plain">
        <ThemeSettings />
      </SettingsSection>
      <SettingsSection {...section('code')}>
        <SettingText settingId="code.font-family" placeholder={t('settings.font.default')} />
        <SettingText settingId="code.font-size" placeholder="13" />
        <SettingChoice
          settingId="diff.style"
          as="pictures"
          help={t('settings.diffStyle.hint')}
          fallback="unified"
          options={diffStyles.map((value) => ({
            value,
            label: t(value === 'split' ? 'git.splitView' : 'git.stackedView'),
            preview: <DiffSketch layout={value} />,
          }))}
        />
      </SettingsSection>
      <SettingsSection {...section('dashboard-tabs')}>
        <SettingChoice
          settingId="appearance.tab-placement"
          as="pictures"
          fallback="row"
          options={tabPlacements.map((value) => ({
            value,
            label: t(`settings.dashboardTabs.placement.${value}`),
            preview: <PlacementSketch placement={value} />,
          }))}
        />
        <SettingChoice
          settingId="appearance.tab-style"
          as="pictures"
          fallback="folder"
          options={(['folder', 'rounded'] as const).map((value) => ({
            value,
            label: t(`settings.dashboardTabs.style.${value}`),
            preview: <TabLookSketch look={value} />,
          }))}
        />
        <SettingChoice
          settingId="appearance.rail-icon-size"
          as="segments"
          fallback="large"
          options={railSizes.map((value) => ({ value, label: t(`settings.dashboardTabs.railSize.${value}`) }))}
        />
        <SettingSwitch settingId="appearance.tab-counts" />
        <SettingSwitch settingId="appearance.mute-quiet-titles" />
      </SettingsSection>
      <SettingsSection {...section('orv')}>
        <SettingSwitch settingId="appearance.seasonal-touches" />
      </SettingsSection>
    </>
  )
}
