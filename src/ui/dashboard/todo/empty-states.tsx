import { ArrowRight } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass, type IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { ConnectPanel } from '#ui/providers/connect/connect-panel.tsx'
import { ProviderTiles } from '#ui/providers/connect/provider-tiles.tsx'
import styles from './todo.module.css'

export interface EmptyRoomState {
  busy: boolean
  title: string
  subtitle?: string
  /**
   * Without `primary` and `secondary` the row of buttons is left out altogether.
   */
  primary?: { label: string; icon: IconComponent; onClick: () => void; disabled?: boolean }
  secondary?: { label: string; onClick: () => void } | undefined
}

/** In place of a list that has nothing to show. */
export function EmptyRoom({ state: { busy, title, subtitle, primary, secondary } }: { state: EmptyRoomState }) {
  // Busy wins over the rest: the title becomes the spinner's label, and a subtitle or buttons in
  // the same state are not drawn.
  if (busy) {
    return (
      <div className={styles.busy}>
        <LoadingStatus label={title} />
      </div>
    )
  }
  return (
    <div className={styles.room}>
      <h2>{title}</h2>
      {subtitle && <p>{subtitle}</p>}
      {(primary || secondary) && (
        <div className={styles.choices}>
          {primary && (
            <Button size="sm" disabled={primary.disabled} onClick={primary.onClick}>
              <primary.icon aria-hidden className={iconClass()} />
              {primary.label}
            </Button>
          )}
          {secondary && (
            <Button variant="ghost" size="sm" onClick={secondary.onClick}>
              {secondary.label}
            </Button>
          )}
        </div>
      )}
    </div>
  )
}

interface TodoConnectEmptyStateProps {
  isConnected: boolean
  /** Leads on to the list, once something is connected. */
  onShowTodo: () => void
}

/** Where the issues and pull requests will be, as long as nothing that has any is connected. */
export function TodoConnectEmptyState({ isConnected, onShowTodo }: TodoConnectEmptyStateProps) {
  const t = useTranslation()
  // The button that leads on is there from the start but stays disabled until `isConnected`, so
  // the person sees the next step before they can take it.
  return (
    <div className={styles.connect}>
      <ConnectPanel title={t('dashboard.todo.noProvidersTitle')} subtitle={t('dashboard.todo.noProvidersSubtitle')}>
        <ProviderTiles />
        <Button variant="primary" size="sm" disabled={!isConnected} className={styles.show} onClick={onShowTodo}>
          {t('dashboard.todo.intro.show')}
          <ArrowRight aria-hidden />
        </Button>
      </ConnectPanel>
    </div>
  )
}
