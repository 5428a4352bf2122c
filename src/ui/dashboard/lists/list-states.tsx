/*
 * Draws what stands in for a list's rows: a message when there are none, and a spinner while they
 * load. Neither part keeps state, and the caller decides through the props which texts and which
 * button appear.
 */
import type { ReactNode } from 'react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Mascot } from '#ui/components/mascot/mascot.tsx'
import styles from './list-states.module.css'

interface DashboardEmptyStateProps {
  message: ReactNode
  note?: ReactNode
  /** There is something, but none of it fits. */
  noMatch?: boolean
  queryActive?: boolean
  filtersActive?: boolean
  /** Shows all that a search or filters hide. */
  onClearFilters?: (() => void) | undefined
}

/** In place of a list without rows: why, and what leads on. */
export function DashboardEmptyState(props: DashboardEmptyStateProps) {
  const { message, note, noMatch = false, queryActive = false, filtersActive = false, onClearFilters } = props
  const t = useTranslation()
  // The button's text follows what hides the rows: both, the filters alone, or the search. With
  // neither flag set it is the search's text too, and it is seen only with `onClearFilters`.
  const hidden = queryActive && filtersActive ? 'clearBoth' : filtersActive ? 'clearFilters' : 'clearQuery'
  return (
    <div className={styles.empty}>
      {noMatch && <Mascot mood="asleep" size={112} />}
      <p>{message}</p>
      {note && <p className={styles.note}>{note}</p>}
      {onClearFilters && (
        <Button size="sm" onClick={onClearFilters}>
          {t(`dashboard.empty.${hidden}`)}
        </Button>
      )}
    </div>
  )
}

/**
 * The label is there for screen readers, which get nothing from the spinner's picture.
 */
export const LoadingRow = ({ label }: { label: string }) => (
  <div role="presentation" className={styles.loading}>
    <Spinner />
    <VisuallyHidden>{label}</VisuallyHidden>
  </div>
)
