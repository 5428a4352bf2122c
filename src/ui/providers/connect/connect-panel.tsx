import type { ReactNode } from 'react'
import { providerNames } from '#common/providers/provider-ids.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import styles from './connect.module.css'

interface ConnectPanelProps {
  title?: string
  subtitle: string
  /** What stands below, such as the providers' tiles. */
  children: ReactNode
}

/** Stands where lists of issues and pull requests would, as long as nothing is connected that has any. */
export function ConnectPanel({ title, subtitle, children }: ConnectPanelProps) {
  const t = useTranslation()
  const { data: providers = [] } = useProvidersQuery()
  const connected = providers.filter((provider) => provider.connected).map(({ id }) => providerNames[id])
  return (
    <section className={styles.panel} aria-label={title ?? subtitle}>
      {title && <h2>{title}</h2>}
      <p>{subtitle}</p>
      {connected.length > 0 && (
        <p className={styles.connectedLine}>
          {t('providers.connect.connectedLine', { providers: new Intl.ListFormat(t.locale).format(connected) })}
        </p>
      )}
      {children}
    </section>
  )
}
