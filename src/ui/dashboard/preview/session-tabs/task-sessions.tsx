/*
 * Shows a task's own session or the tab opened in its place, with the tab strip above and the
 * picker among the controls of whichever is shown. Picks in the picker become changes to the tabs,
 * which the caller holds, and the active tab id comes back as the state that decides what is
 * drawn. When a session is archived or restored, an effect moves its tab over to the other kind.
 * The own session never gets a tab through the session list: choosing it there just clears the
 * active tab.
 */
import { useRouter } from '@tanstack/react-router'
import { useEffect, useEffectEvent, useId, type ReactNode } from 'react'
import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { TaskSummary } from '#common/tasks/task-summary.ts'
import { HiddenScope } from '#ui/components/panes/hidden-scope.tsx'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { useRestoreArchivedSession } from '#ui/session/view/actions/lifecycle.ts'
import { usePageCommand } from '#ui/tasks/page/commands/use-workspace-commands.ts'
import { previewIdOf } from '#ui/work/tasks/preview-ids.ts'
import { SessionPicker } from './session-picker.tsx'
import { SessionTabStrip } from './session-tab-strip.tsx'
import { SessionTabView } from './session-tab-view.tsx'
import { archivedTabId, discoveredTabId, liveTabId } from './session-target.ts'
import type { SessionPreviewTabs } from './use-session-previews.ts'
import { useTaskPreviewHosts } from './use-session-target.ts'
import styles from './session-tabs.module.css'

interface DrawnSession {
  active: boolean
  /** No tab above names it. */
  isNamed: boolean
  /**
   * False for the own session while a tab covers it, so that the picker is drawn only once.
   */
  controls: ReactNode
}

interface TaskSessionsProps {
  task: TaskSummary
  sessions: readonly SessionRecord[]
  /** The one that the task shows without anybody choosing another one. */
  own: SessionRecord | undefined
  tabs: SessionPreviewTabs
  /** The person works in this column, and sees its sessions. */
  active: boolean
  renderSession: (session: SessionRecord, drawn: DrawnSession) => ReactNode
}

/** The sessions of a task beside the list: its own one, and those that the person has opened in tabs. */
export function TaskSessions({ task, sessions, own, tabs, active, renderSession }: TaskSessionsProps) {
  const { id: taskId } = task
  const panelId = useId()
  const router = useRouter()
  const hosts = useTaskPreviewHosts(task)
  const { mutateAsync: restoreSession } = useRestoreArchivedSession()
  const { state, anyOpen } = tabs
  // Undefined when no tab is active, and everything below takes that to mean the own session.
  const shownTab = state.tabs.find(({ id }) => id === state.activeId)

  // Takes only id and label, because an adopted conversation comes with no more than these.
  function openSession({ id, label }: Pick<SessionRecord, 'id' | 'label'>) {
    if (id === own?.id) tabs.activate(taskId, undefined)
    else tabs.open(taskId, liveTabId(id), { kind: 'live', title: label })
  }
  const openArchived = ({ sessionId, label }: ArchivedSession) =>
    tabs.open(taskId, archivedTabId(sessionId), { kind: 'archived', title: label })
  /** What a tab showed goes on as something else. */
  function replaceTab(tabId: string, open: () => void) {
    const wasShown = state.activeId === tabId
    tabs.close(taskId, tabId)
    if (wasShown) open()
  }
  const followSessions = useEffectEvent(() => {
    const isOpen = (tabId: string) => state.tabs.some(({ id }) => id === tabId)
    // A live session whose archived tab is open has been restored, so the archived tab gives way
    // to the live one, or to the own view if it is the task's own session.
    const restored = sessions.find(({ archived, id }) => !archived && isOpen(archivedTabId(id)))
    if (restored) replaceTab(archivedTabId(restored.id), () => openSession(restored))
    // For a moment after it was restored, a session is in both lists.
    const isLive = (sessionId: string) => sessions.some(({ archived, id }) => !archived && id === sessionId)
    // The opposite way: a live tab whose session now stands among the archived ones. Without the
    // isLive check, a session just restored would match here while it is in both lists, and its
    // new live tab would be turned back into an archived one.
    const putAway = hosts.archived.find(({ sessionId }) => isOpen(liveTabId(sessionId)) && !isLive(sessionId))
    if (putAway) replaceTab(liveTabId(putAway.sessionId), () => openArchived(putAway))
  })
  // Runs when one of the lists changes, not when tabs do. The event function still reads the tabs
  // of the latest render.
  useEffect(() => followSessions(), [sessions, hosts.archived])
  // Closes the shown tab. The command is on only while the person works in this column and a tab
  // is shown, as the own session can't be closed.
  usePageCommand('close-tab', () => shownTab && tabs.close(taskId, shownTab.id), active && shownTab !== undefined)

  // For an archived or discovered tab no session matches, so shownId is undefined and the picker
  // marks none and uses its general label.
  const picker = (
    <SessionPicker
      sessions={sessions}
      shownId={shownTab ? sessions.find(({ id }) => liveTabId(id) === shownTab.id)?.id : own?.id}
      archived={hosts.archived}
      hostPaths={hosts.hostPaths}
      onOpen={openSession}
      onOpenArchived={openArchived}
      onOpenConversation={(conversation) => {
        const { target, title } = conversation
        // A conversation that a session here already holds gets the id of that session, and so
        // shares its tab instead of opening a second one for the same thing. One without a key has
        // no id, and picking it opens nothing.
        const id = target.kind === 'live' ? liveTabId(target.session.id) : discoveredTabId(conversation)
        const kind = target.kind === 'live' ? 'live' : 'discovered'
        if (id !== undefined) tabs.open(taskId, id, { kind, title: title ?? '' })
      }}
      onOpenAllConversations={() => {
        // Leads to the task's own page with a draft preview of this task.
        const search = { draft: previewIdOf({ kind: 'draft', taskId }) }
        void toPlace(router, 'task', { to: '/task-detail/$taskId', params: { taskId }, search })
      }}
      // A failure has its own notice.
      onRestore={(sessionId) => void restoreSession({ sessionId }).catch(() => {})}
    />
  )
  // The own session stays mounted under a hidden element while a tab is shown, so coming back does
  // not build it anew. Tabs are mounted only while shown, and the key makes React start afresh for
  // each, so that no state passes from one to the next. The panel id moves to whichever element is
  // visible, because the strip refers to its panel by that id and two elements must not share it.
  return (
    <div className={styles.sessions}>
      {anyOpen && (
        <SessionTabStrip
          own={own}
          sessions={sessions}
          tabs={state.tabs}
          activeId={shownTab?.id}
          panelId={panelId}
          onActivate={(id) => tabs.activate(taskId, id)}
          onClose={(id) => tabs.close(taskId, id)}
        />
      )}
      {own && (
        <div id={shownTab ? undefined : panelId} hidden={shownTab !== undefined} className={styles.session}>
          <HiddenScope hidden={shownTab !== undefined} reason="out-of-view">
            {renderSession(own, { active: active && !shownTab, isNamed: !anyOpen, controls: !shownTab && picker })}
          </HiddenScope>
        </div>
      )}
      {shownTab && (
        <div id={panelId} className={styles.session}>
          <SessionTabView
            key={shownTab.id}
            taskId={taskId}
            tab={shownTab}
            known={state.targets.get(shownTab.id)}
            hosts={hosts}
            onResolve={(target) => tabs.resolve(taskId, shownTab.id, target)}
            onClose={() => tabs.close(taskId, shownTab.id)}
            onAdopted={(id) => replaceTab(shownTab.id, () => openSession({ id, label: shownTab.title }))}
            renderSession={(session) => renderSession(session, { active, isNamed: false, controls: picker })}
          />
        </div>
      )}
    </div>
  )
}
