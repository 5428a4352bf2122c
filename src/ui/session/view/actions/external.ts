/*
 * Runs two requests on conversations kept by an outside agent program: discarding an imported
 * session and taking a conversation over. Both go through useSessionAction, and after a success
 * they mark cached lists as stale, so that the page reads them again.
 */
import type { ExternalSessionMove } from '#common/agents/discovered-conversation.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { readSessionsAgain, useSessionAction } from './session-action.ts'

/** Actions on conversations that belong, or belonged, to an agent program outside of Orvane. */

export const useDiscardImportedSession = () =>
  useSessionAction(
    (agent, { sessionId }: { sessionId: string; cwd: string }) => agent.discardImportedSession(sessionId),
    {
      failed: 'session.import.discardFailed',
      tellsQuietFailures: true,
      // The request sends only the session's id; cwd serves to pick the cached list of that
      // directory.
      succeeded(answer, { cwd }, { queryClient }) {
        void queryClient.invalidateQueries({ queryKey: queryKeys.discoveredSessions(cwd) })
        void queryClient.invalidateQueries({ queryKey: queryKeys.resumableSessions() })
        if (answer?.deletedTaskId) toast.info({ title: translate('session.import.taskRemoved') })
      },
    },
  )

/** Takes over a conversation from an agent program. The caller reports a failure. */
export const useAdoptExternalSession = () =>
  useSessionAction(
    (agent, { move }: { move: ExternalSessionMove; worktreePath: string }) => agent.adoptExternalSession(move),
    {
      // The conversation has become a session here, so both the session list and the worktree's
      // list of discovered conversations are out of date.
      succeeded(_answer, { worktreePath }, { queryClient }) {
        readSessionsAgain(queryClient)
        void queryClient.invalidateQueries({ queryKey: queryKeys.discoveredSessions(worktreePath) })
      },
    },
  )
