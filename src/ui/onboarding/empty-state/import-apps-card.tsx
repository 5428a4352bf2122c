/*
 * Offers to bring over work from other apps. `ImportOffer` picks the sources that have something
 * and renders nothing if there are none; `ImportAppsCard` names them in its title and opens the
 * import dialog.
 */
import { Import } from 'lucide-react'
import type { ImportSourceInfo } from '#common/onboarding/import.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { openImportAppsDialog } from '../import/import-apps-request.ts'
import { useImportSources } from '../import/import-queries.ts'
import styles from './empty-state.module.css'

interface ImportAppsCardProps {
  sources: readonly ImportSourceInfo[]
  className?: string
}

export function ImportAppsCard({ sources, className }: ImportAppsCardProps) {
  const t = useTranslation()
  // Joins the names by the rules of the language, such as "A, B, and C" in American English.
  const apps = new Intl.ListFormat(t.locale, { type: 'conjunction' }).format(sources.map(({ label }) => label))
  return (
    <section className={mergeClassNames(styles.card, className)}>
      <Import aria-hidden />
      <div>
        <h3>{t('importApps.card.title', { apps })}</h3>
        <p>{t('importApps.card.body')}</p>
      </div>
      <Button size="sm" onClick={() => openImportAppsDialog()}>
        {t('importApps.card.open')}
      </Button>
    </section>
  )
}

/** Only for apps that have something to import. */
export function ImportOffer() {
  const { sources, counts } = useImportSources()
  // `counts` is matched to the sources by position. A count without data reads as 0, so counts of
  // 3, undefined and 0 offer just the first source.
  const offered = (sources.data ?? []).filter((_, at) => (counts[at]?.data ?? 0) > 0)
  return offered.length > 0 && <ImportAppsCard sources={offered} />
}
