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
  /** The title of the toast that tells of a failure; none for callers that tell of it themselves. */
  failed?: PlainMessageKey | ((variables: Variables) => string)
  /** Also tells of a failure that usually needs no notice. */
  tellsQuietFailures?: boolean
  /** A later failure takes the place of the toast with the same id. */
  toastId?: (variables: Variables) => string
  /** After a failure, what the page shows of the session is what the back end has. */
  readsSessionsAfterFailure?: boolean
  before?: (variables: Variables, context: ActionContext) => void
  succeeded?: (answer: Answer, variables: Variables, context: ActionContext) => unknown
  /** Answers true when nobody has to be told any more. */
  handlesFailure?: (error: Error, variables: Variables, context: ActionContext) => boolean
  /** The toast's message, in place of the error's own. */
  failureMessage?: (error: Error) => string | undefined
}

/** Asks something of a session's agent, and tells in one toast when that fails. */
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

/** Nothing at all when nothing is set: the back end then does what it does by default. */
export function whatIsSet<Options extends Record<string, unknown>>(options: Options): Partial<Options> | undefined {
  const set = Object.entries(options).filter(([, value]) => value)
  return set.length > 0 ? (Object.fromEntries(set) as Partial<Options>) : undefined
}
