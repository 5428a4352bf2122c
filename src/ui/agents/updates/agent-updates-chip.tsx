/*
 * Draws the notice about updates from a finished `AgentUpdateState`: a hidden status text, an icon
 * button and a popover with the card. It fetches nothing itself; names and actions come in as
 * props, which the view hands on to the card unchanged. The kind of the state decides on the icon,
 * the list of versions and the buttons on offer, and with `none` just the silent status element
 * remains.
 */
import { CircleArrowUp, LoaderCircle, TriangleAlert } from 'lucide-react'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { mergeClassNames } from '#ui/components/primitives/class-names.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { spinning } from '#ui/components/primitives/status/spinner.tsx'
import { VisuallyHidden } from '#ui/components/primitives/visually-hidden.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { agentUpdateCardTitle, agentUpdateChipLabel, type AgentUpdateState } from './agent-update-state.ts'
import styles from './agent-updates.module.css'

interface AgentUpdateIconProps {
  /**
   * `none` is ruled out by type, since no icon stands for it; the view checks for it before it
   * renders the icon.
   */
  kind: Exclude<AgentUpdateState['kind'], 'none'>
  className?: string
}

export const AgentUpdateIcon = ({ kind, className }: AgentUpdateIconProps) => {
  if (kind === 'updating')
    return <LoaderCircle aria-hidden className={iconClass(undefined, mergeClassNames(spinning, className))} />
  if (kind === 'failed')
    return <TriangleAlert aria-hidden className={iconClass(undefined, mergeClassNames(styles.failed, className))} />
  // What is left here is `pending`, as the two other kinds have returned above.
  return <CircleArrowUp aria-hidden className={iconClass(undefined, className)} />
}

export interface AgentUpdatesChipViewProps {
  state: AgentUpdateState
  nameOf: (adapterId: string) => string
  /**
   * Gets the ids the card shows, so a retry after a failure runs for the failed agents alone.
   */
  onUpdate: (adapterIds: readonly string[]) => void
  /** Cancels the running update and those that wait behind it. */
  onCancel: () => void
  /** Hides the notice until there are newer versions than those on offer now. */
  onDismiss: () => void
  /** Missing where there is no settings page for agents. */
  onOpenSettings: (() => void) | undefined
}

/** Tells that agents have newer versions, and brings them up to date. */
export function AgentUpdatesChipView(props: AgentUpdatesChipViewProps) {
  const { state, nameOf } = props
  const t = useTranslation()
  // One text serves both the live region and the button's name, so what is announced and what the
  // button is called can't differ.
  const label = agentUpdateChipLabel(t, state, nameOf)
  // The status element is rendered even with nothing to tell, because screen readers announce
  // changes within a live region that is already there, and may miss one that appears together
  // with its text. The popover is rendered under the condition, so it goes away, open or not, once
  // the state turns to `none`.
  return (
    <>
      <VisuallyHidden role="status" aria-live="polite" aria-atomic>
        {label}
      </VisuallyHidden>
      {state.kind !== 'none' && (
        <Popover>
          <PopoverTrigger asChild>
            <Button size="sm" variant="quiet" iconOnly data-hit-area aria-label={label}>
              <AgentUpdateIcon kind={state.kind} />
            </Button>
          </PopoverTrigger>
          <PopoverContent align="end" aria-label={t('agentUpdate.card.label')} className={styles.card}>
            <AgentUpdatesCard {...props} state={state} />
          </PopoverContent>
        </Popover>
      )}
    </>
  )
}

function AgentUpdatesCard(props: AgentUpdatesChipViewProps) {
  const { state, nameOf, onCancel, onDismiss, onOpenSettings, onUpdate } = props
  const t = useTranslation()
  // The agents that a press on the main button would update. While an update runs the list is
  // empty, and that alone hides the note, the dismiss button and the update button, leaving the
  // cancel button in their place.
  const ids =
    state.kind === 'pending'
      ? state.pending.map(({ adapterId }) => adapterId)
      : state.kind === 'failed'
        ? state.adapterIds
        : []
  // A version that isn't known is dropped before the join: 1.0 and 2.0 give "1.0 → 2.0", while a
  // missing installed version gives just "2.0", without an arrow.
  return (
    <>
      <h3>{agentUpdateCardTitle(t, state, nameOf)}</h3>
      {state.kind === 'pending' && (
        <ul className={styles.versions}>
          {state.pending.map(({ adapterId, installedVersion, latestVersion }) => (
            <li key={adapterId}>
              <span>{nameOf(adapterId)}</span>
              <small>{[installedVersion, latestVersion].filter(Boolean).join(' → ')}</small>
            </li>
          ))}
        </ul>
      )}
      {ids.length > 0 && <p className={styles.note}>{t('agentUpdate.card.running')}</p>}
      <div className={styles.actions}>
        {onOpenSettings && (
          <Button size="sm" variant="quiet" onClick={onOpenSettings}>
            {t('agentUpdate.card.settings')}
          </Button>
        )}
        {state.kind === 'updating' && (
          <Button size="sm" onClick={onCancel}>
            {t('common.cancel')}
          </Button>
        )}
        {ids.length > 0 && (
          <>
            <Button size="sm" onClick={onDismiss}>
              {t('agentUpdate.card.dismiss')}
            </Button>
            <Button size="sm" variant="primary" onClick={() => onUpdate(ids)}>
              {t(state.kind === 'failed' ? 'agentUpdate.card.retry' : 'agentUpdate.card.update')}
            </Button>
          </>
        )}
      </div>
    </>
  )
}
