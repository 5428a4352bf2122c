import { useEffect, useEffectEvent, useRef } from 'react'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { isBlankDraft } from '#ui/session/composer/attachments/composer-attachment.ts'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import type { TaskContents } from '../data/task-contents.ts'

/** Another device or an automation may put a session away while a person writes to it: its tab goes, with their words. */
export function useArchivedWhileWriting(
  { sessions, archivedSessions }: Pick<TaskContents, 'sessions' | 'archivedSessions'>,
  restore: (sessionId: string) => void,
): void {
  const t = useTranslation()
  const seen = useRef(new Set<string>())
  const lookForArchived = useEffectEvent(() => {
    const open = new Set(sessions?.map(({ id }) => id))
    for (const { sessionId, label } of archivedSessions ?? []) {
      if (open.has(sessionId) || !seen.current.delete(sessionId)) continue
      const written = sessionDrafts.draftOf(sessionId).read()
      if (isBlankDraft(written)) continue
      toast.info({
        // As when the person does it, whose notice takes the place of this one.
        id: `session-archived:${sessionId}`,
        title: t('session.archived'),
        message: label,
        showCopy: written.text !== '',
        copyPayload: written.text,
        duration: Infinity,
        actions: [{ label: t('common.undo'), onClick: () => restore(sessionId) }],
      })
    }
    open.forEach((id) => seen.current.add(id))
  })
  useEffect(() => lookForArchived(), [sessions, archivedSessions])
}
