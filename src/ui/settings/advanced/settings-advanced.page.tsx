/*
 * Lists the settings that hold a value, grouped by the page they belong to, with a text filter and
 * a switch for changed ones. useAdvancedRows builds the rows from the registry, useStoredValues
 * gives a reader for what is stored, and groupAdvancedRows joins the two on each render. Filter
 * and switch are local state and are gone when the page closes. Editing happens in the rows, whose
 * changes come back through the settings queries.
 */
import { useQuery } from '@tanstack/react-query'
import { useMemo, useState } from 'react'
import { settingLabel } from '#contract/settings/catalog.ts'
import { isLocalPreference, parsePreference } from '#contract/settings/preferences.ts'
import { Input } from '#ui/components/inputs/text-inputs.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { SwitchRow } from '#ui/components/settings/switch-row.tsx'
import { Badge } from '#ui/components/primitives/badges/badge.tsx'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import {
  findSettingText,
  isKeptOnDevice,
  parseSettingText,
  settingsQuery,
  useLocalSettings,
} from '#ui/foundation/settings/app-settings.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { settingsEntriesForChannel } from '#ui/foundation/settings/settings-entries.ts'
import { findSettingsSection } from '#ui/foundation/settings/settings-registry.ts'
import { developerArea, groupAdvancedRows, type AdvancedRow } from './advanced-rows.ts'
import { AdvancedSettingRow } from './advanced-setting-row.tsx'
import styles from './advanced.module.css'

/** Every setting by its raw value. */
export default function AdvancedSettingsPage() {
  const t = useTranslation()
  const rows = useAdvancedRows()
  const readStored = useStoredValues()
  const [query, setQuery] = useState('')
  const [changedOnly, setChangedOnly] = useState(false)
  // Not memoized: the reader is a new function on each render, so the changed flags and counts
  // follow the latest stored values.
  const areas = groupAdvancedRows(rows, readStored, { query, changedOnly, locale: t.locale })
  // An empty result has two messages. With a query, nothing matched; without one, the cause is
  // taken to be the switch for changed settings.
  return (
    <>
      <div className={styles.filter}>
        <Input
          type="search"
          size="md"
          aria-label={t('settings.advanced.filter')}
          placeholder={t('settings.advanced.filter')}
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
        <SwitchRow checked={changedOnly} onCheckedChange={setChangedOnly} label={t('settings.advanced.changedOnly')} />
      </div>
      {areas.length === 0 && (
        <p role="status" className={styles.nothing}>
          {t(query ? 'settings.advanced.nothing' : 'settings.advanced.nothingChanged')}
        </p>
      )}
      {areas.map((area) => (
        <SettingsSection
          key={area.id}
          id={`advanced-${area.id}`}
          title={area.title}
          surface="plain"
          aside={area.changed > 0 && <Badge>{t('settings.advanced.changed', { count: area.changed })}</Badge>}
        >
          <ul className={styles.list}>
            {area.rows.map(({ entry, name, description, changed }) => (
              <AdvancedSettingRow
                key={entry.id}
                entry={entry}
                name={name}
                description={description}
                changed={changed}
              />
            ))}
          </ul>
        </SettingsSection>
      ))}
    </>
  )
}

/**
 * Rows depend on the agents as well, since both the entries and their labels are made from the
 * known adapters. They are built again when the language, the pages or the adapters change.
 */
function useAdvancedRows(): AdvancedRow[] {
  const t = useTranslation()
  const { settings } = usePages()
  const { data: adapters } = useQuery(agentsQuery(useBackendClient()))
  return useMemo(() => {
    // Until the adapters are read, the rows are built without them. The fallback sits inside the
    // memo because a new empty array among its dependencies would undo the memo on each render.
    const known = adapters ?? []
    return settingsEntriesForChannel(known).flatMap((entry): AdvancedRow[] => {
      // An empty array makes flatMap drop the entry, so entries of another kind get no row.
      if (entry.kind !== 'value') return []
      const page = findSettingsSection(settings, entry.sectionId)?.page
      const description = entry.descriptionKey && t(entry.descriptionKey)
      // A setting takes the id and title of the page that holds its section. If no page has that
      // section, it goes to the developer area, which sorts last.
      const area = page
        ? { areaId: page.id, areaTitle: t(page.titleKey) }
        : { areaId: developerArea, areaTitle: t('settings.advanced.others') }
      return [{ entry, name: settingLabel(entry, known, t), description, ...area }]
    })
  }, [t, settings, adapters])
}

/** Reads a setting from where this window keeps it. */
function useStoredValues(): (key: string) => unknown {
  // Both lists start out empty, so the page can render before the reads are done.
  const { data: stored = [] } = useQuery(settingsQuery(useBackendClient()))
  const { data: local = [], unavailable } = useLocalSettings((settings) => settings)
  // The reader closes over both lists of this render and picks one for each key, so callers
  // needn't know where a setting lives.
  return (key) => {
    // The device's copy counts only if it can be read, the key is a local preference and it is
    // kept on the device. If one of these fails, the back end's value is used.
    if (unavailable || !isLocalPreference(key) || !isKeptOnDevice(key)) {
      return parseSettingText(key, findSettingText(stored, key))
    }
    const text = findSettingText(local, key)
    // There is no fallback to the back end here. Without a text on the device, or with one that
    // parsePreference gives no result for, the setting reads as undefined and so counts as
    // unchanged.
    return text === undefined ? undefined : parsePreference(key, text)?.value
  }
}
