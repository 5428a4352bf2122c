/*
 * Ends, restarts, reconnects, restores and renames sessions. The hooks hand their request to
 * useSessionAction, which runs `before`, then the request, then `succeeded` or `handlesFailure`. A
 * restart also drives the terminal replacement: beginReplacement must come before the request and
 * endReplacement after its outcome, or views that wait for the promise never hear how it went.
 * Restart and reconnect share the notice ids of startFailureIds, so a new attempt by either one
 * clears what both left behind. Restore and reconnect pass their errors to settleGone, which deals
 * with a session that no longer exists.
 */
import { textOf } from '#common/json/read.ts'
import type { SessionRecord } from '#common/session/record.ts'
import { errorDataOf, errorCodeOf } from '#ui/foundation/client/errors.ts'
import { useQueryClient, type QueryClient } from '@tanstack/react-query'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { logFailure } from '#ui/foundation/diagnostics/page-log.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { confirmStopAgents } from '#ui/shell/hosts/stop-agents.host.tsx'
import { noteDeletedHere } from '#ui/session/composer/drafts/use-deleted-while-writing.ts'
import { isFailure, isQuiet } from '#ui/work/agents/error-kinds.ts'
import { orgBlockedTitles } from '#ui/work/agents/organisation.ts'
import { agentErrorText } from '../status/agent-error-text.ts'
import { liveWorkOf } from '../status/session-facts.ts'
import { busyWorkOf } from './continuation.ts'
import { readSessionsAgain, useSessionAction, whatIsSet } from './session-action.ts'
import { beginReplacement, endReplacement } from './terminal-replacement.ts'

interface OfSession {
  sessionId: string
}

/** Asks before a working agent ends with its session. Undoing that restores the conversation, but not the work. */
export const mayEndWork = async (session: SessionRecord): Promise<boolean> =>
  liveWorkOf(session) === null || confirmStopAgents({ kind: 'stop', count: 1 })

/** Archives a session. It can be restored. */
export const useArchiveSession = () =>
  useSessionAction((agent, { sessionId }: OfSession) => agent.closeSession(sessionId), {
    failed: 'session.archiveFailed',
    tellsQuietFailures: true,
  })

/**
 * The id is noted before the request leaves, so the note is already there when news of the
 * deletion arrives ahead of the answer.
 */
function deleteHere(agent: BackendClient['agent'], { sessionId }: OfSession & { cwd?: string }) {
  noteDeletedHere([sessionId])
  return agent.deleteSession(sessionId)
}

export const useDeleteSession = () =>
  useSessionAction(deleteHere, {
    failed: 'session.deleteFailed',
    succeeded(_answer, { cwd }, { queryClient }) {
      // The conversation may still be among those of the agent's program.
      if (cwd !== undefined) void queryClient.invalidateQueries({ queryKey: queryKeys.discoveredSessions(cwd) })
    },
  })

export const useRenameSession = () =>
  useSessionAction((agent, { sessionId, name }: OfSession & { name: string }) => agent.renameSession(sessionId, name), {
    failed: 'session.renameFailed',
  })

/**
 * whatIsSet drops values that are false as well as missing ones, so `force: false` equals leaving
 * it out. With neither set, the back end gets undefined instead of an options object.
 */
export interface StopVariables extends OfSession {
  force?: boolean
  /** The person confirms that the agent has ended, which Orvane can't find out. */
  confirmHostAgentEnded?: boolean
}

export const useStopSession = () =>
  useSessionAction(
    (agent, { sessionId, force, confirmHostAgentEnded }: StopVariables) =>
      agent.stopSession(sessionId, whatIsSet({ force, confirmHostAgentEnded })),
    { failed: 'session.stopFailed' },
  )

/** The ids of the notices about a session's failed start. */
const startFailureIds = ({ sessionId }: OfSession) => ({
  restart: `session-restart-failed:${sessionId}`,
  reconnect: `session-reconnect-failed:${sessionId}`,
})

/** Closes the notices about a failed start, because the agent is being started again. */
const forgetStartFailures = (session: OfSession): void =>
  Object.values(startFailureIds(session)).forEach((id) => toast.dismiss(id))

/** Restarts the agent with the same conversation. It asks first when that would stop the agent's work. */
export function useRestartSession() {
  // Taken here because the request function receives only the agent, yet it must announce a second
  // replacement halfway through.
  const queryClient = useQueryClient()
  return useSessionAction(
    async (agent, { sessionId, reloadEnv }: OfSession & { reloadEnv?: boolean }) => {
      // Spreading undefined below adds nothing, so without reloadEnv the first call sends just `{
      // unlessAtWork: true }` and the second sends no options.
      const options = reloadEnv === true ? { reloadEnv } : undefined
      try {
        // With unlessAtWork the back end itself decides whether the agent is busy, and refuses
        // then. This doesn't depend on the page's cached state, which may be behind.
        await agent.restartSession(sessionId, { ...options, unlessAtWork: true })
      } catch (error) {
        if (!isFailure(error, 'busy')) throw error
        // The terminal is shown again while the person decides, since it shows what would be lost.
        endReplacement(sessionId, { failure: undefined })
        // Declining throws the busy error on, so the mutation ends as failed; handlesFailure below
        // recognises it and shows no notice.
        if (!(await confirmStopAgents({ kind: 'restart', work: busyWorkOf(error) }))) throw error
        // The first replacement was settled before the question, so the views need a new
        // announcement before the terminal really goes. The second request omits unlessAtWork,
        // because the person has agreed to stop the work.
        beginReplacement(queryClient, sessionId, 'restarting')
        await agent.restartSession(sessionId, options)
      }
    },
    {
      failed: 'session.restartFailed',
      failureMessage: restartFailureText,
      toastId: (session) => startFailureIds(session).restart,
      before(session) {
        forgetStartFailures(session)
        beginReplacement(queryClient, session.sessionId, 'restarting')
      },
      succeeded(_answer, { sessionId }) {
        endReplacement(sessionId)
        readSessionsAgain(queryClient)
      },
      // After a declined question the replacement has already ended, and ending it again does
      // nothing. Other failures reject the promise here, and returning false lets useSessionAction
      // show the notice with restartFailureText.
      handlesFailure(error, { sessionId }) {
        endReplacement(sessionId, { failure: error })
        return isFailure(error, 'busy')
      },
    },
  )
}

/**
 * Prefers a text made from the error's code and the adapter's name. Without a name, or without a
 * known text, the error's own message is used; an empty message becomes undefined, so the notice
 * shows its title alone.
 */
export function restartFailureText(error: Error): string | undefined {
  const name = textOf(errorDataOf(error).adapterName)
  const known = name ? agentErrorText(translate, errorCodeOf(error) ?? '', name) : null
  return known ?? (error.message || undefined)
}

/** Removes a session from the page that no longer exists, and tells the person why. */
function settleGone(
  error: Error,
  sessionId: string,
  queryClient: QueryClient,
  agent?: BackendClient['agent'],
): boolean {
  // False means that the error is of another kind and the caller still has to report it.
  if (!isFailure(error, 'gone')) return false
  // Only reconnecting passes the agent, so only then is the session closed in the back end too.
  // The result isn't awaited and a rejection is swallowed, since the person is told the same
  // either way.
  if (agent)
    logFailure(
      'closing a session that is gone',
      agent.closeSession(sessionId).catch(() => {}),
    )
  readSessionsAgain(queryClient)
  toast.info({ id: `session-gone:${sessionId}`, title: translate('session.gone') })
  return true
}

export const useRestoreArchivedSession = () =>
  useSessionAction((agent, { sessionId }: OfSession) => agent.restoreSession(sessionId), {
    failed: 'taskDetail.chat.archivedRestoreFailedTitle',
    succeeded(_answer, _variables, { queryClient }) {
      readSessionsAgain(queryClient)
      void queryClient.invalidateQueries({ queryKey: queryKeys.archivedSessions() })
    },
    // The order matters: a session that is gone gets its own notice and fresh archive lists, a
    // refused restore gets a fixed explanation, and anything else returns false for the general
    // notice.
    handlesFailure(error, { sessionId }, { queryClient }) {
      if (settleGone(error, sessionId, queryClient)) {
        void queryClient.invalidateQueries({ queryKey: queryKeys.archivedSessions.all() })
        void queryClient.invalidateQueries({ queryKey: queryKeys.archivedSessions.loose() })
        return true
      }
      if (!isFailure(error, 'restoreRefused')) return false
      toast.error({
        id: `archived-restore-refused:${sessionId}`,
        title: translate('taskDetail.chat.archivedRestoreFailedTitle'),
        message: translate('taskDetail.chat.archivedRestoreFailed'),
        showCopy: false,
      })
      return true
    },
  })

/**
 * Asks only for the agent part of the client, so a caller can pass its own way to reconnect while
 * the notices and refreshes stay the same.
 */
type Reconnect = (client: Pick<BackendClient, 'agent'>, sessionId: string) => Promise<unknown>

const reconnectSession: Reconnect = ({ agent }, sessionId) => agent.reconnectSession(sessionId)

/** Starts the agent of a dormant session. */
export const useReconnectSession = (reconnect = reconnectSession) =>
  useSessionAction((agent, { sessionId }: OfSession) => reconnect({ agent }, sessionId), {
    before: forgetStartFailures,
    succeeded: (_answer, _variables, { queryClient }) => readSessionsAgain(queryClient),
    // A block by the organisation is checked first and shown by its title alone. Then comes a
    // session that is gone, and last the general notice, which quiet errors skip. The answer is
    // true in every case, because this hook sets no `failed` title.
    handlesFailure(error, { sessionId }, { agent, queryClient }) {
      const blocked = orgBlockedTitles(translate, error)
      if (blocked) toast.error({ title: blocked })
      else if (!settleGone(error, sessionId, queryClient, agent) && !isQuiet(error)) {
        // This is the id that forgetStartFailures dismisses, so the next restart or reconnect of
        // the session closes the notice.
        const id = startFailureIds({ sessionId }).reconnect
        toast.error({ id, title: translate('agent.resumeFailed'), message: restartFailureText(error), cause: error })
      }
      return true
    },
  })
