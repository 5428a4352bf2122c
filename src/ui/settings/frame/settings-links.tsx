import { useQuery } from '@tanstack/react-query'
import { Link } from '@tanstack/react-router'
import type { ReactNode } from 'react'
import { settingsTextStyles } from '#ui/components/settings/setting-field.tsx'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { usePages } from '#ui/foundation/routes/page-directory.ts'
import type { PlaceNavigation } from '#ui/foundation/routes/to-place.ts'
import { findSettingLocation, settingsLocation } from '#ui/foundation/settings/settings-entries.ts'
import styles from '#ui/components/settings/frame.module.css'

/** Answers the way to a setting of the catalogue, for a `SettingsPointer` or `Link`; nothing when no page shows it. */
export function useSettingLink(): (settingId: string) => PlaceNavigation | undefined {
  const pages = usePages()
  const { data: adapters = [] } = useQuery(agentsQuery(useBackendClient()))
  return (settingId) => findSettingLocation(pages, adapters, settingId)
}

export function useSectionLink(): (sectionId: string) => PlaceNavigation | undefined {
  const pages = usePages()
  return (sectionId) => settingsLocation(pages, { sectionId })
}

interface SettingsPointerProps {
  help: ReactNode
  linkLabel: string
  /** Without one only the help is shown. */
  link: PlaceNavigation | undefined
}

/** Says that a matter is set on another page, and leads there. */
export const SettingsPointer = ({ help, linkLabel, link }: SettingsPointerProps) => (
  <p className={styles.pointer}>
    <span className={settingsTextStyles.help}>{help}</span>
    {link && <Link {...(link as { to: string })}>{linkLabel}</Link>}
  </p>
)
