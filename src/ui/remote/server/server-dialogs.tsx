/*
 * Holds the confirmations for updating, replacing and stopping a host's server, and turns a
 * restart cost into what the update dialog lists. Both dialogs go through one shared frame, which
 * sets the host's name in bold between two pieces of translated text and puts warnings beneath.
 * They only report the choice through onConfirm and onClose; the action itself is the caller's.
 */
import { TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import type { RestartCost, StoppedWork } from '#common/remote/restart-cost.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { RunningWork } from '#ui/shell/updates/running-work.ts'
import styles from './server.module.css'

/** What ends when a server restarts. Null when nothing is to be said of it. */
export type UpdateStopsContent =
  | { kind: 'unknown' }
  | { kind: 'stops'; shown: readonly StoppedWork[]; more: number; hasAgents: boolean }

/**
 * Longer lists are cut here and end with a line that counts the rest.
 */
const maxShown = 5

/** Null for a server on which nothing would stop. */
export function toStopsContent(cost: RestartCost | null): UpdateStopsContent | null {
  // A missing cost is not the same as an empty one: not knowing leads to a warning, while an empty
  // list gives null and no warning.
  if (!cost) return { kind: 'unknown' }
  const { stops } = cost
  if (stops.length === 0) return null
  // With 7 stops, 5 are shown and more is 2; with 3, all are shown and more is 0. Agents are
  // looked for in the whole list, so the note on them appears even if the only agent is among
  // those cut off.
  return {
    kind: 'stops',
    shown: stops.slice(0, maxShown),
    more: Math.max(0, stops.length - maxShown),
    hasAgents: stops.some(({ kind }) => kind === 'agent'),
  }
}

interface ServerDialogProps {
  open: boolean
  configName: string
  onClose: () => void
  onConfirm: () => void
}

interface ServerActionConfirmDialogProps extends ServerDialogProps {
  title: string
  confirmLabel: string
  destructive?: boolean
  /** Before and after the name. Without a lead, nothing is said of it. */
  lead?: ReactNode
  /**
   * Shown only together with a lead, as the two are halves of one sentence around the name.
   */
  tail: ReactNode
  children?: ReactNode
}

/**
 * The name is taken out here for the sentence, and the remaining props go on to ConfirmDialog as
 * they are. A caller that wants the name elsewhere, as the warnings do, has to read it from its
 * own props.
 */
function ServerActionConfirmDialog({ lead, configName, tail, children, ...props }: ServerActionConfirmDialogProps) {
  return (
    <ConfirmDialog
      {...props}
      description={
        <span className={styles.body}>
          {lead && (
            <span>
              {lead} <strong>{configName}</strong> {tail}
            </span>
          )}
          {children}
        </span>
      }
    />
  )
}

interface UpdateServerDialogProps extends ServerDialogProps {
  /**
   * Null leaves only the sentence about the update, without warning or list.
   */
  content: UpdateStopsContent | null
  /** Replace the server's build by exactly that of this application. */
  replace?: boolean
}

/**
 * The replace flag changes title, button and sentence together; what is said of stopped work
 * depends on content alone.
 */
export function UpdateServerDialog({ content, replace = false, ...props }: UpdateServerDialogProps) {
  const t = useTranslation()
  return (
    <ServerActionConfirmDialog
      {...props}
      destructive
      title={t(replace ? 'remote.server.replaceTitle' : 'remote.server.updateTitle')}
      confirmLabel={t(replace ? 'remote.server.replace' : 'remote.server.update')}
      lead={t(replace ? 'remote.server.replaceBodyPrefix' : 'remote.server.updateBodyPrefix')}
      tail={t(replace ? 'remote.server.replaceBodySuffix' : 'remote.server.updateBodySuffix')}
    >
      {content?.kind === 'unknown' && (
        <Warning>{t('remote.server.updateState.unknown', { name: props.configName })}</Warning>
      )}
      {content?.kind === 'stops' && <UpdateStopsList {...content} />}
    </ServerActionConfirmDialog>
  )
}

/**
 * The lead counts shown and cut entries together, so 5 shown and 2 more read as 7. A stop without
 * a label is told by its kind only. The index serves as key because the entries carry no id that
 * could be used here, and the rows hold no state.
 */
function UpdateStopsList({ shown, more, hasAgents }: Extract<UpdateStopsContent, { kind: 'stops' }>) {
  const t = useTranslation()
  return (
    <>
      <Warning>{t('remote.server.updateState.stopsLead', { count: shown.length + more })}</Warning>
      <span role="list" className={styles.stops}>
        {shown.map(({ kind, label }, index) => (
          <span key={index} role="listitem">
            <span className={styles.kind}>{t(`remote.server.updateState.${kind}`)}</span>
            {label && ` ${label}`}
          </span>
        ))}
        {more > 0 && (
          <span role="listitem" className={styles.more}>
            {t('remote.server.updateState.more', { count: more })}
          </span>
        )}
      </span>
      {hasAgents && <span>{t('remote.server.updateState.agentsResume')}</span>}
    </>
  )
}

interface StopServerDialogProps extends ServerDialogProps {
  /** What ends with it. Null while that isn't known. */
  work: RunningWork | null
  /**
   * Set below the standing note, for what only the caller knows.
   */
  extraNote?: string
}

export function StopServerDialog({ work, extraNote, ...props }: StopServerDialogProps) {
  const t = useTranslation()
  // One turn, no active orbiter and two idle agents make 3. Unknown work counts as 0 here, so the
  // lead further down checks work itself before it says that nothing runs.
  const sessionCount = work ? work.interruptedAgentTurns + work.orbiterActive + work.idleAgents : 0
  // False for unknown work too, which has its own warning. With terminals but no sessions there is
  // no lead at all, and the terminal warning speaks instead.
  const hasTerminals = work !== null && work.openTerminals + work.keptTerminals > 0
  return (
    <ServerActionConfirmDialog
      {...props}
      destructive
      title={t('remote.server.stopTitle')}
      confirmLabel={t('remote.server.stop')}
      lead={
        sessionCount > 0 ? (
          <>
            <TriangleAlert aria-hidden className={iconClass('sm', styles.warningIcon)} />{' '}
            {t('remote.server.stopBodyPrefix', { count: sessionCount })}
          </>
        ) : (
          work && !hasTerminals && t('remote.server.stopBodyNonePrefix')
        )
      }
      tail={t('remote.server.stopBodySuffix')}
    >
      {!work && <Warning>{t('remote.server.updateState.unknown', { name: props.configName })}</Warning>}
      {hasTerminals && <Warning>{t('remote.popover.updateState.closesTerminals')}</Warning>}
      <span>{t('remote.server.stopBodyNote')}</span>
      {extraNote && <span>{extraNote}</span>}
    </ServerActionConfirmDialog>
  )
}

/**
 * The icon is hidden from screen readers, as the text beside it carries the meaning.
 */
const Warning = ({ children }: { children: ReactNode }) => (
  <span className={styles.warning}>
    <TriangleAlert aria-hidden className={iconClass('sm')} />
    {children}
  </span>
)
