/*
 * Decides whether a draft's tab may close at once or has to ask first, then clears away what
 * belongs to the draft. Two texts count: the draft itself and the prompt written for the session
 * it was becoming. Both ways of closing end in the same clean-up, and the caller has to render the
 * returned dialog for the question to appear.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useState, type ReactNode } from 'react'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { emptyDraft, type ComposerDraft } from '#ui/foundation/drafts/composer-draft.ts'
import { refOf, type DraftRef } from '#ui/foundation/drafts/local-drafts.ts'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { cachedSessions } from '#ui/foundation/helpers/place-context.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import { draftStarts } from '#ui/work/composer/draft-starts.ts'
import { readDraft } from '#ui/session/composer/drafts/start-from-draft.ts'

/** Choices alone are quickly made again. */
export const isWorthKeeping = ({ text, attachments, reviewItemIds }: ComposerDraft): boolean =>
  text.trim() !== '' || attachments.length > 0 || Boolean(reviewItemIds?.length)

interface DiscardDraftOptions {
  /** Closes a draft's tab. */
  closeDraft: (tabKey: string) => void
  /** The draft's key (`keyOf`), where tabs have keys of their own. */
  resolveKey?: (tabKey: string) => string
}

interface DiscardDraft {
  onCloseDraft: (tabKey: string, afterClose?: () => void) => void
  dialog: ReactNode
}

/** Closes drafts. What somebody has written is asked about first. */
export function useDiscardDraft({ closeDraft, resolveKey = (key) => key }: DiscardDraftOptions): DiscardDraft {
  const t = useTranslation()
  const queryClient = useQueryClient()
  // Keeps the tab and its follow-up until the person answers. Turning the question down drops
  // both, and the follow-up is not called.
  const [asked, ask] = useState<{ tabKey: string; afterClose: (() => void) | undefined } | null>(null)

  /** What was written while the agent was being started. It belongs to a session that stays when the draft goes. */
  function nextPromptOf(ref: DraftRef) {
    const { sessionId } = readDraft(ref).startIds ?? {}
    // A session that is already in the cache with no start under way keeps its prompt. While a
    // start is under way, the prompt goes with the draft even if the session is cached.
    const staysWithout = !draftStarts.isUnderWay(ref) && cachedSessions(queryClient).some(({ id }) => id === sessionId)
    return sessionId === undefined || staysWithout ? undefined : sessionDrafts.draftOf(sessionId)
  }

  function close(tabKey: string, afterClose: (() => void) | undefined): void {
    const ref = refOf(resolveKey(tabKey))
    if (ref) {
      // This has to come before the abort and the removal, because finding the prompt needs the
      // draft's start ids and whether its start is under way.
      nextPromptOf(ref)?.clear()
      draftStarts.abort(ref)
      taskDrafts.remove(ref)
    }
    closeDraft(tabKey)
    afterClose?.()
  }
  return {
    onCloseDraft(tabKey, afterClose) {
      const ref = refOf(resolveKey(tabKey))
      const draft = ref ? readDraft(ref) : emptyDraft
      const next = (ref && nextPromptOf(ref)?.read()) ?? emptyDraft
      // A draft of two spaces, without attachments or review items, closes unasked unless its next
      // prompt holds something.
      if (isWorthKeeping(draft) || isWorthKeeping(next)) ask({ tabKey, afterClose })
      else close(tabKey, afterClose)
    },
    dialog: asked && (
      <ConfirmDialog
        open
        destructive
        title={t('taskDetail.session.discardDraftTitle')}
        description={t('taskDetail.session.discardDraftBody')}
        confirmLabel={t('taskDetail.session.discardDraftConfirm')}
        onClose={() => ask(null)}
        onConfirm={() => {
          ask(null)
          close(asked.tabKey, asked.afterClose)
        }}
      />
    ),
  }
}
