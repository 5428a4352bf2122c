import { useMutation, useQueryClient, type QueryClient, type UseMutationResult } from '@tanstack/react-query'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { isQuiet } from '../agents/error-kinds.ts'

export interface TaskActionContext {
  client: BackendClient
  queryClient: QueryClient
}

interface TaskActionOptions<Variables, Answer> {
  /** Finds the action's running calls in the cache of mutations. */
  key?: readonly string[]
  /** Calls of one scope run one after another. */
  scope?: string
  /** Whoever waits for the action waits for what this answers, too. */
  succeeded?: (answer: Answer, variables: Variables, context: TaskActionContext) => unknown
}

interface FailureNotice {
  /** The title of the notice, in place of the action's own; null for callers that tell of a failure themselves. */
  failed?: PlainMessageKey | null
}

/** Makes the hook for one change of a task. A failure is told in one notice that bears the title `failedTitle`. */
export const taskAction = <Variables, Answer>(
  failedTitle: PlainMessageKey,
  request: (client: BackendClient, variables: Variables) => Promise<Answer>,
  { key, scope, succeeded }: TaskActionOptions<Variables, Answer> = {},
) =>
  function useTaskAction({ failed = failedTitle }: FailureNotice = {}): UseMutationResult<Answer, Error, Variables> {
    const client = useBackendClient()
    const queryClient = useQueryClient()
    return useMutation({
      ...(key && { mutationKey: key }),
      ...(scope !== undefined && { scope: { id: scope } }),
      mutationFn: (variables: Variables) => request(client, variables),
      onSuccess: (answer, variables) => succeeded?.(answer, variables, { client, queryClient }),
      onError: (error) => failed && reportTaskFailure(failed, error),
    })
  }

/** The one notice of a failed action. What a person has ended themselves is no failure. */
export function reportTaskFailure(title: PlainMessageKey, error: Error): void {
  if (isQuiet(error)) return
  toast.error({ title: translate(title), cause: error })
}
