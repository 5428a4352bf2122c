/*
 * Turns the own session and the opened tabs of a task into one tab strip. The own session has no
 * tab id, so it goes into the strip under the empty string, and that is turned back to undefined
 * on the way out. The caller owns which tab is active and what closing does.
 */
import { Archive, MessagesSquare } from 'lucide-react'
import type { SessionRecord } from '#common/session/record.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { SessionStatusDot } from '#ui/tasks/page/rail/session-status-dot.tsx'
import { PanelTabStrip } from '../panel-tab-strip.tsx'
import { liveTabId } from './session-target.ts'
import type { SessionPreviewTab } from './session-tabs.ts'

interface SessionTabStripProps {
  /** The session that the task shows without anybody choosing one. */
  own: SessionRecord | undefined
  sessions: readonly SessionRecord[]
  tabs: readonly SessionPreviewTab[]
  activeId: string | undefined
  panelId: string
  /**
   * Undefined asks for the task's own session.
   */
  onActivate: (id: string | undefined) => void
  onClose: (id: string) => void
}

/** The task's own session, and the others that the person has opened beside it. */
export function SessionTabStrip(props: SessionTabStripProps) {
  const { own, sessions, tabs, activeId, panelId, onActivate, onClose } = props
  const t = useTranslation()
  // The id is passed apart from the session, because the same session record is drawn under the
  // empty id when it is the own one and under its tab id otherwise.
  const tabOf = (id: string, session: SessionRecord) => ({
    id,
    title: session.label,
    mark: <SessionStatusDot session={session} />,
  })
  const others = tabs.map(({ id, kind, title }) => {
    // Compares tab ids, so only a live tab can match. A match uses the current label and status of
    // the session, and a renamed session shows its new name although the tab has stored the old
    // one.
    const session = sessions.find((each) => liveTabId(each.id) === id)
    if (session) return { ...tabOf(id, session), closable: true }
    // Reached by archived and discovered tabs, and by a live tab whose session is not in the list;
    // that one gets the conversation icon and its stored title.
    const Icon = kind === 'archived' ? Archive : MessagesSquare
    const mark = <Icon aria-hidden className={iconClass('sm')} />
    return { id, title: title || t('continueExternal.untitled'), mark, closable: true }
  })
  return (
    <PanelTabStrip
      aria-label={t('taskPreview.sessions')}
      tabs={[...(own ? [{ ...tabOf('', own), closable: false }] : []), ...others]}
      activeId={activeId ?? ''}
      panelId={panelId}
      onActivate={(id) => onActivate(id || undefined)}
      onClose={onClose}
    />
  )
}
