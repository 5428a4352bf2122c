/*
 * Shows the top of a settings page: its title, a chip for the remote host and a description, each
 * if there is a reason for it. `useLocationBadge` decides whether the chip appears, and the
 * window's connection gives its look. An open subpage takes over the heading through `introSlot`.
 */
import type { Ref } from 'react'
import { isWindowsPlatform } from '#ui/components/primitives/hotkeys/key-combo.ts'
import { settingsTextStyles } from '#ui/components/settings/setting-field.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { RemoteHostChip } from '#ui/remote/chip/host-chip.tsx'
import { useWindowConnection } from '#ui/remote/data/window-values.ts'
import type { SettingsPage } from '#ui/foundation/settings/settings-registry.ts'
import styles from '#ui/components/settings/frame.module.css'
import { useLocationBadge } from './location-badge.ts'

interface SettingsPageHeaderProps {
  page: SettingsPage
  showTitle: boolean
  /** The name of an open subpage, whose own header goes into `introSlot`. */
  subpage: string | null
  introSlot: Ref<HTMLSpanElement>
}

/**
 * Read once when the module loads, as the platform doesn't change while the page is open.
 */
const isWindows = isWindowsPlatform()

export function SettingsPageHeader({ page, showTitle, subpage, introSlot }: SettingsPageHeaderProps) {
  const t = useTranslation()
  const badge = useLocationBadge(page.sections)
  const host = useWindowConnection()
  const { descriptionKey, descriptionWindowsKey } = page
  // An open subpage drops the page's description. Otherwise Windows gets its own text if the page
  // has one, and falls back to the general text if not.
  const describedBy = subpage === null ? (isWindows && descriptionWindowsKey) || descriptionKey : undefined
  // Returns before the header is drawn, so a page with nothing to say leaves no empty element. The
  // hooks stand above this line because they must run on each render.
  if (!showTitle && !describedBy && !badge) return null
  const title = t(page.titleKey)
  return (
    <header className={styles.pageHeader}>
      {(showTitle || badge) && (
        <div>
          {showTitle && (
            <h2 aria-label={subpage === null ? undefined : `${title}, ${subpage}`}>
              {subpage === null && title}
              <span ref={introSlot} />
            </h2>
          )}
          {badge && <RemoteHostChip name={badge} type={host?.type ?? 'ssh'} accent={host?.accent} />}
        </div>
      )}
      {describedBy && <p className={settingsTextStyles.help}>{t(describedBy)}</p>}
    </header>
  )
}
