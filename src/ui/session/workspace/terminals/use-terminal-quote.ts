/*
 * Finds the session that should receive terminal output and returns an action that puts the
 * selected text into its draft. The choice is made anew on each render from the task's sessions,
 * the agents and the session on screen. The action waits for the draft to load, then rewrites its
 * text and confirms with a toast.
 */
import { useQuery } from '@tanstack/react-query'
import type { TerminalRecord } from '#common/terminal/records.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { agentsQuery } from '#ui/foundation/cache/agents-query.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { sessionDrafts } from '#ui/session/composer/drafts/session-drafts.ts'
import { useTaskSessions } from '#ui/session/data/roster.ts'
import { chooseQuoteTarget, quoteTargetOption } from '#ui/session/transcript/requests/reviews/quote-target.ts'
import { quotePassage } from '#ui/session/view/chat/quote-reply.ts'

export interface TerminalQuote {
  /** No session can take the quote now. */
  disabled: boolean
  quote: (passage: string) => void
}

/**
 * Quotes selected terminal output in a composer: that of the session on screen, or else of one that works in the same
 * folder. Null where there is no task.
 */
export function useTerminalQuote(
  { taskId, worktreeId }: TerminalRecord,
  shownSessionId: string | undefined,
): TerminalQuote | null {
  const client = useBackendClient()
  const { data: sessions } = useTaskSessions(taskId ?? undefined)
  const { data: agents = [] } = useQuery(agentsQuery(client))
  // Sessions that yield no option drop out. The list stays undefined until the sessions are there,
  // which differs from an empty one.
  const options = sessions?.flatMap((session) => quoteTargetOption(session, agents) ?? [])
  // The session on screen is preferred only while it is live.
  const shown = options?.find(({ id, live }) => live && id === shownSessionId)
  const target = chooseQuoteTarget({ taskId: taskId ?? '', worktreeId, options, shown })
  if (target.kind === 'no-conversation') return null
  return {
    disabled: target.kind !== 'session',
    quote(passage) {
      // Repeats the disabled check for callers that invoke the action anyway, and narrows the type
      // for the option below.
      if (target.kind !== 'session') return
      // A selection of blanks alone counts as nothing, and leaves the draft untouched.
      if (!passage.trim()) return void toast.info({ id: 'terminal-quote', title: translate('terminal.quoteNothing') })
      const { id, label } = target.option
      const draft = sessionDrafts.draftOf(id)
      // The stored text is read only after loading, so that the quote is combined with what the
      // draft already holds.
      void draft.loaded.then(() => {
        draft.setText(quotePassage(passage, draft.storedText()))
        toast.success({ id: `terminal-quoted:${id}`, title: translate('terminal.quoted', { name: label }) })
      })
    },
  }
}
