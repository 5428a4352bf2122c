/*
 * Looks up the thing a selection points to in the task's lists, and returns its name as text
 * together with the element the tab draws. The hook closes over the current lists and returns the
 * lookup as a function. Sessions and previews build their own labels, while the other kinds share
 * a helper that draws the plain name and turns a missing one into undefined.
 */
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { keyOf } from '#ui/foundation/drafts/local-drafts.ts'
import { DraftTabLabel, TabLabel } from '#ui/session/workspace/strips/tab-labels.tsx'
import type { ReactNode } from 'react'
import type { TaskContents } from '../data/task-contents.ts'
import { parsePreviewId } from '../preview-ids.ts'
import { railItemLabel } from '../rail/rail-sections.ts'
import { SessionStatusDot } from '../rail/session-status-dot.tsx'
import type { TaskSelection } from '../selection.ts'
import styles from './content.module.css'

export interface TabName {
  name: string
  /** As the tab draws it. */
  label: ReactNode
}

/** How tabs name what they show. Nothing for something that the task no longer has, or that is not read yet. */
export function useTabNames(contents: TaskContents): (selection: TaskSelection) => TabName | undefined {
  const t = useTranslation()
  const { sessions = [], archivedSessions = [], terminals = [], resources = [] } = contents
  // Lets callers pass the result of an optional lookup straight in: only undefined means no name,
  // so an empty text would still give one.
  const plain = (name: string | undefined) =>
    name === undefined ? undefined : { name, label: <TabLabel label={name} /> }

  return (selection) => {
    switch (selection.kind) {
      case 'session': {
        const session = sessions.find(({ id }) => id === selection.sessionId)
        if (!session) return undefined
        const label = (
          <span className={styles.tabLabel}>
            <SessionStatusDot session={session} />
            <TabLabel label={session.label} />
          </span>
        )
        return { name: session.label, label }
      }
      case 'terminal':
        return plain(terminals.find(({ id }) => id === selection.terminalId)?.label)
      case 'resource': {
        const resource = resources.find(({ id }) => id === selection.resourceId)
        return plain(
          resource && railItemLabel(t, { selection: { kind: 'resource', id: resource.id }, resource }, () => undefined),
        )
      }
      case 'branch-pr':
        return plain(selection.url.replace(/^https?:\/\//, ''))
      case 'session-preview': {
        const target = parsePreviewId(selection.previewId)
        if (target?.kind === 'draft') {
          const name = t('taskDetail.session.new')
          // The label gets the key of the stored draft, with the translated text as its fallback;
          // `name` stays that text whatever was written.
          const draftKey = keyOf({ taskId: target.taskId, draftId: target.draftId ?? '' })
          return { name, label: <DraftTabLabel draftKey={draftKey} fallback={name} /> }
        }
        const archived =
          target?.kind === 'archived' && archivedSessions.find(({ sessionId }) => sessionId === target.sessionId)
        // Reached by every target that is no draft, and also without a target. Only a listed
        // archived session gets past it.
        if (!archived) return undefined
        return { name: archived.label, label: <TabLabel label={archived.label} qualifier={t('chat.tab.preview')} /> }
      }
    }
  }
}
