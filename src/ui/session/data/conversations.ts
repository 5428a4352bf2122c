/*
 * Identifies, previews and continues conversations that an agent program has stored. The preview
 * picks one of two back-end methods, depending on how precisely the reference names the
 * conversation, and turns a missing method into one coded error. Continuing one refreshes the
 * cached lists that it affects: the sessions on success, and the conversations of the folder
 * concerned.
 */
import { queryOptions, useMutation, useQueryClient } from '@tanstack/react-query'
import type { ConversationIdentity, DiscoveredConversation } from '#common/agents/discovered-conversation.ts'
import { recordOf, textOf } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import type { StartedFrom } from '#common/tasks/launch.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { withAbortSignal } from '#ui/foundation/client/abort-signal.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { isMethodNotOffered } from '#ui/foundation/client/errors.ts'
import { restartFailureText } from '#ui/session/view/actions/lifecycle.ts'

/** What is known of a conversation that an agent program has stored. */
export type ConversationReference = Omit<ConversationIdentity, 'cwd'> & { cwd?: string }

/** A key that is the same wherever a conversation is found, and different for each conversation. */
export function sessionIdentityKey(reference: ConversationReference): string {
  // A plain reference gives 'one:abc'. With a scope 's' and no source, the key is the JSON of
  // "one", "abc", three nulls and "s". JSON keeps the parts apart whatever characters they
  // contain.
  const { adapterId, sessionId, conversationScope, resumeSource } = reference
  // Missing parts become null instead of being left out, so each part keeps its position and two
  // different sources can't give the same list.
  const source = [resumeSource?.version ?? null, resumeSource?.store ?? null, resumeSource?.family ?? null]
  const file = resumeSource?.version === 2 ? [resumeSource.filePath] : []
  if (conversationScope !== undefined) {
    return JSON.stringify([adapterId, sessionId, ...source, ...file, conversationScope])
  }
  return resumeSource ? JSON.stringify([adapterId, sessionId, ...source, ...file]) : `${adapterId}:${sessionId}`
}

/**
 * Exported so that callers can recognise this case by its code instead of its message.
 */
export const previewUnavailableCode = 'conversation_preview_unavailable'
const unavailable = (message: string) => new CodedError(previewUnavailableCode, message, { kind: 'unavailable' })

/** The text of a stored conversation, to read before continuing it. */
export function discoveredSessionHistoryQuery(
  agent: BackendClient['agent'],
  reference: ConversationReference | undefined,
) {
  // The empty defaults let the query key be built without a reference. The query is disabled then.
  const { adapterId = '', sessionId = '', accountId, conversationScope, resumeSource, cwd = '' } = reference ?? {}
  // An account, a scope or a source makes the reference qualified. The plain request is used only
  // when all three are missing, and an `accountId` of null counts as missing.
  const isQualified = accountId != null || conversationScope !== undefined || resumeSource !== undefined
  return queryOptions({
    queryKey: [
      ...queryKeys.discoveredSessionHistory(adapterId, sessionId),
      accountId != null,
      accountId ?? null,
      conversationScope ?? null,
      cwd,
      resumeSource ?? null,
      isQualified ? 'qualified' : 'legacy',
    ],
    async queryFn({ signal }) {
      const client = withAbortSignal(agent, { signal })
      // The query is enabled only with a reference, which the `!` relies on.
      const identity = { ...reference!, cwd }
      if (!isQualified) return client.getDiscoveredSessionHistory(identity)
      // The client of an older back end may lack this method.
      if (typeof agent.getQualifiedDiscoveredSessionHistory !== 'function') {
        throw unavailable('Qualified conversation preview is unavailable.')
      }
      try {
        return await client.getQualifiedDiscoveredSessionHistory(identity)
      } catch (err) {
        // Only a back end that doesn't know the method counts as unavailable. Other failures, an
        // aborted request among them, pass through unchanged.
        if (!isMethodNotOffered(err)) throw err
        throw unavailable('Update Orvane on the connected host to preview this saved conversation.')
      }
    },
    enabled: reference !== undefined,
    staleTime: 30_000,
    refetchOnWindowFocus: false,
  })
}

export interface ContinueConversationInput {
  taskId: string | null
  /** `live`: the conversation is open in an agent program now. */
  target: { kind: 'live'; sessionId: string } | { kind: 'stored'; session: DiscoveredConversation }
  worktreeId?: string
  repoId?: string
  startedFrom?: StartedFrom
}

/** Continues a conversation in Orvane that was begun in an agent program. */
export function useContinueConversation() {
  const { agent } = useBackendClient()
  const queryClient = useQueryClient()
  // Does nothing without a folder. The refresh isn't awaited, so the mutation doesn't take longer
  // because of it.
  const readFolderAgain = (folder: string | undefined) =>
    folder !== undefined && void queryClient.invalidateQueries({ queryKey: queryKeys.discoveredSessions(folder) })
  return useMutation({
    async mutationFn(input: ContinueConversationInput) {
      try {
        return await agent.continueConversation(input)
      } catch (err) {
        // A failure with a known explanation gets that text and keeps the original error as its
        // cause. Others are thrown as they are.
        const text = err instanceof Error ? restartFailureText(err) : undefined
        throw text === undefined ? err : new Error(text, { cause: err })
      }
    },
    onSuccess(session) {
      void queryClient.invalidateQueries({ queryKey: queryKeys.agentSessions() })
      // The path is read with checks, so an answer without a textual `worktreePath` just skips the
      // folder's refresh.
      readFolderAgain(textOf(recordOf(session)?.worktreePath))
    },
    // A failed attempt may mean that the list is out of date, so the folder is read again. A live
    // target names no folder.
    onError: (_error, { target }) => target.kind === 'stored' && readFolderAgain(target.session.cwd),
  })
}
