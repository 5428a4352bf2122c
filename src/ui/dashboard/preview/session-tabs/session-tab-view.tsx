/*
 * Finds the session that a tab stands for and draws it as a live session, an archived one or a
 * stored conversation. What was found is reported upwards, and comes back as the known target to
 * bridge the time in which the lists are read again. A loading state shows while nothing is known
 * yet, and a note with a close button once the session is known to be gone.
 */
import { useQuery } from '@tanstack/react-query'
import { useEffect, useEffectEvent, type ReactNode } from 'react'
import type { SessionRecord } from '#common/session/record.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { LoadingStatus } from '#ui/components/primitives/status/spinner.tsx'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { recordOfArchived } from '#ui/session/resume/archived-session.tsx'
import { StoredConversation } from '#ui/tasks/dialogs/external/stored-conversation.tsx'
import type { SessionPreviewTarget } from './session-target.ts'
import type { SessionPreviewTab } from './session-tabs.ts'
import { useSessionPreviewTarget, type useTaskPreviewHosts } from './use-session-target.ts'
import styles from './session-tabs.module.css'

interface SessionTabViewProps {
  taskId: string
  tab: SessionPreviewTab
  /** What the tab showed until now, which can have left the lists. */
  known: SessionPreviewTarget | undefined
  hosts: ReturnType<typeof useTaskPreviewHosts>
  onResolve: (target: SessionPreviewTarget) => void
  onClose: () => void
  /** A session of the task has the conversation now. */
  onAdopted: (sessionId: string) => void
  renderSession: (session: SessionRecord) => ReactNode
}

/** What a session's tab shows beside the list. */
export function SessionTabView(props: SessionTabViewProps) {
  const { taskId, tab, known, hosts, onResolve, onClose, onAdopted, renderSession } = props
  const { workdirs, hostPaths, hostsReady } = hosts
  const t = useTranslation()
  const { data: agents } = useQuery(agentsQuery(useBackendClient()))
  const resolution = useSessionPreviewTarget({ taskId, tab, hostPaths, hostsReady })
  // The resolution is either an object with the target or one of the words pending and missing, so
  // the type check is enough to tell them apart.
  const found = typeof resolution === 'object' ? resolution.target : undefined
  // Reads the latest callback without making it a dependency. The caller passes a new function on
  // each render, and as a dependency that would run the effect each time.
  const resolve = useEffectEvent(onResolve)
  // Runs again for each new target object, not only for another session, so the caller keeps the
  // newest state of it.
  useEffect(() => {
    if (found) resolve(found)
  }, [found])

  // The known target helps only while the answer is pending. Once it is missing, the old one must
  // not be drawn any more, or a session that is gone would look as if it were still there.
  const target = found ?? (resolution === 'pending' ? known : undefined)
  switch (target?.kind) {
    case 'live':
      return renderSession(target.session)
    case 'archived': {
      // The name is empty until the agents are loaded, or if the adapter is not among them; the
      // session is drawn without waiting for it.
      const agentName = agents?.find(({ id }) => id === target.session.adapterId)?.name ?? ''
      return renderSession(recordOfArchived(target.session, agentName))
    }
    case 'discovered': {
      const { conversation } = target
      // A conversation can belong to a session that is already running here, and then the session
      // itself is drawn. Past this line the target is a stored one, which the object below spells
      // out again so that its type is narrowed too.
      if (conversation.target.kind === 'live') return renderSession(conversation.target.session)
      return (
        <StoredConversation
          conversation={{ ...conversation, target: conversation.target }}
          source={{ ...workdirs, onConverted: onAdopted }}
        />
      )
    }
    case undefined:
      if (resolution === 'pending') return <LoadingStatus label={t('common.loading')} />
      return (
        <div className={styles.missing}>
          <p>{t('session.gone')}</p>
          <Button onClick={onClose}>{t('taskDetail.action.closeTab')}</Button>
        </div>
      )
  }
}
