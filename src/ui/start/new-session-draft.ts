import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { mergeIntoDraft } from '#ui/session/composer/drafts/merge-drafts.ts'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'

/** What stands in the form for a session that belongs to no task. */
export const newSessionDraft = sessionDrafts.draftOf('new-session')

/** Whoever goes on in another session has there what they have written in this one. */
export function moveDraftToNewSession(sessionId: string): void {
  const own = sessionDrafts.draftOf(sessionId)
  const written = own.read()
  if (written.text.trim() === '' && written.attachments.length === 0) return
  newSessionDraft.write(mergeIntoDraft(newSessionDraft.read(), written))
  const moved = newSessionDraft.save().then(() => {
    if (own.read().text === written.text) own.clear()
  })
  logFailure('moving what was written to another session', moved)
}
