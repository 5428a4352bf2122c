/*
 * Lists the agent sessions that run on a host and opens the task of one in a window there. A
 * connected host is asked straight away, another only after the button is pressed. The state of
 * the query is turned into one of several named states, and each has its own piece of the section.
 * A warning can stand below whichever of them carries one.
 */
import { useState } from 'react'
import type { DaemonAgentSession } from '#common/remote/cleanup-report.ts'
import type { ConnectionConfig } from '#common/remote/connection-config.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { SettingsSection } from '#ui/components/settings/settings-section.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isSshNetworkFailure } from '#ui/remote/data/connect-failures.ts'
import { useDaemonUsageProbe } from '#ui/work/machines/reads.ts'
import { isSshAuthFailure } from '../removal/cleanup-gating.ts'
import styles from '../remote-settings.module.css'
import { describeProbeSessions } from './probe-sessions.ts'

interface HostSessionsProps {
  config: ConnectionConfig
  /** Some window of this desktop has it open. Otherwise the host is asked only when the person wants to know. */
  isConnected: boolean
  password: string | undefined
  /** Opens a window on the host with that page. */
  onOpen: (route: string) => void
}

export function HostSessions({ config, isConnected, password, onOpen }: HostSessionsProps) {
  const t = useTranslation()
  // Stays true once set, so later presses ask again and do not merely switch the query on.
  const [isAsked, setAsked] = useState(false)
  // Enables the query. Until then the state is idle, and the section is drawn plain, without a
  // card around nothing.
  const isRequested = isConnected || isAsked
  const { data, error, isFetching, refetch } = useDaemonUsageProbe(config, isRequested, password)
  const probed = describeProbeSessions({ isRequested, error, data }, t('remote.probe.genericFailure'))
  // Turns the two failures that the person can act on into plain words: a refused sign-in is
  // looked for first, then a host out of reach. Any other message is shown as it came.
  const explain = (message: string) =>
    isSshAuthFailure(message)
      ? t('remote.sessions.signInFirst')
      : isSshNetworkFailure(message)
        ? t('remote.connect.unreachable')
        : message
  // The first press on an unconnected host only sets the flag, and the query starts by itself. On
  // a connected host even the first press fetches anew.
  const ask = () => (isRequested ? void refetch() : setAsked(true))
  return (
    <SettingsSection
      id="host-sessions"
      title={t('remote.sessions.title')}
      description={t('remote.sessions.hint')}
      surface={probed.state === 'idle' ? 'plain' : 'card'}
      aside={
        <Button size="sm" loading={isFetching} onClick={ask}>
          {t('remote.sessions.show')}
        </Button>
      }
    >
      {probed.state === 'loading' && <LoadingStatus label={t('remote.probe.loadingHint')} />}
      {probed.state === 'failed' && <p className={styles.problem}>{explain(probed.message)}</p>}
      {probed.state === 'empty' && <p className={styles.empty}>{t('remote.sessions.empty')}</p>}
      {probed.state === 'sessions' && (
        <ul aria-label={t('remote.sessions.title')} className={styles.sessions}>
          {probed.sessions.map((session) => (
            <SessionRow key={session.id} session={session} onOpen={onOpen} />
          ))}
        </ul>
      )}
      {'warning' in probed && probed.warning && <p className={styles.problem}>{probed.warning}</p>}
    </SettingsSection>
  )
}

interface SessionRowProps extends Pick<HostSessionsProps, 'onOpen'> {
  session: DaemonAgentSession
}

/**
 * A row can be clicked only if its session belongs to a task, since the route leads to the page of
 * that task.
 */
function SessionRow({ session, onOpen }: SessionRowProps) {
  const t = useTranslation()
  const { id, label, adapterName, worktreePath, createdAt, taskId } = session
  // Follows the language of the interface, not that of the system.
  const started = new Date(createdAt).toLocaleString(t.locale, { dateStyle: 'medium', timeStyle: 'short' })
  const words = (
    <>
      <span className={styles.name}>{label || t('remote.sessions.untitled')}</span>
      <span className={styles.address}>
        {adapterName} · {started}
      </span>
      <span className={styles.address}>{worktreePath}</span>
    </>
  )
  // The same words as in the button, but as plain text.
  if (!taskId) return <li className={styles.session}>{words}</li>
  return (
    <li>
      <button
        type="button"
        className={styles.session}
        onClick={() => onOpen(`#/task-detail/${encodeURIComponent(taskId)}?session=${encodeURIComponent(id)}`)}
      >
        {words}
      </button>
    </li>
  )
}
