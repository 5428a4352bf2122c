import { useMutation, useQueryClient, type QueryClient, type UseMutationResult } from '@tanstack/react-query'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { queryKeys } from '#ui/foundation/cache/query-keys.ts'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { isQuiet } from '#ui/work/agents/error-kinds.ts'

export interface ActionContext {
  agent: BackendClient['agent']
  queryClient: QueryClient
}

export interface SessionActionOptions<Variables, Answer> {
  /** The title of the notice about a failure; missing for callers that report it themselves. */
  failed?: PlainMessageKey | ((variables: Variables) => string)
  /** Report also failures that usually need no notice. */
  tellsQuietFailures?: boolean
  /** A later failure replaces the notice with the same id. */
  toastId?: (variables: Variables) => string
  /** Read the sessions again after a failure, so that the page shows their real state. */
  readsSessionsAfterFailure?: boolean
  before?: (variables: Variables, context: ActionContext) => void
  succeeded?: (answer: Answer, variables: Variables, context: ActionContext) => unknown
  /** Answers true when it has handled the failure, so that no notice is shown. */
  handlesFailure?: (error: Error, variables: Variables, context: ActionContext) => boolean
  /** The notice's message, instead of the error's own. */
  failureMessage?: (error: Error) => string | undefined
}

/** Makes the mutation for an action on a session. A failure is shown in one notice. */
export function useSessionAction<Variables, Answer>(
  request: (agent: BackendClient['agent'], variables: Variables) => Promise<Answer>,
  options: SessionActionOptions<Variables, Answer> = {},
): UseMutationResult<Answer, Error, Variables> {
  const { agent } = useBackendClient()
  const queryClient = useQueryClient()
  const context = { agent, queryClient }
  const { failed, toastId } = options
  return useMutation({
    mutationFn: (variables: Variables) => request(agent, variables),
    onMutate: (variables) => options.before?.(variables, context),
    onSuccess: (answer, variables) => void options.succeeded?.(answer, variables, context),
    onError(error, variables) {
      if (options.readsSessionsAfterFailure) readSessionsAgain(queryClient)
      if (options.handlesFailure?.(error, variables, context) || !failed) return
      if (!options.tellsQuietFailures && isQuiet(error)) return
      toast.error({
        title: typeof failed === 'function' ? failed(variables) : translate(failed),
        message: options.failureMessage?.(error),
        cause: error,
        ...(toastId && { id: toastId(variables) }),
      })
    },
  })
}

export const readSessionsAgain = (queryClient: QueryClient): void =>
  void queryClient.invalidateQueries({ queryKey: queryKeys.agentSessions() })

/**
 * Removes options that are undefined. Without any left, the answer is undefined, and the back end uses its defaults.
 */
export function whatIsSet<Options extends Record<string, unknown>>(options: Options): Partial<Options> | undefined {
  const set = Object.entries(options).filter(([, value]) => value)
  return set.length > 0 ? (Object.fromEntries(set) as Partial<Options>) : undefined
}
