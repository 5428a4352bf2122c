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
  /** The mutation key, by which views find running calls of the action. */
  key?: readonly string[]
  /** Calls with the same scope run one after another. */
  scope?: string
  /** Called after a success. The mutation ends only when the answered promise resolves. */
  succeeded?: (answer: Answer, variables: Variables, context: TaskActionContext) => unknown
}

interface FailureNotice {
  /** Replaces the title of the failure notice; null for callers that tell of the failure themselves. */
  failed?: PlainMessageKey | null
}

/** Makes the mutation hook for one change of a task. A failure is shown in a notice with the title `failedTitle`. */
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

/** Shows the notice for a failed action. What the person has cancelled is no failure. */
export function reportTaskFailure(title: PlainMessageKey, error: Error): void {
  if (isQuiet(error)) return
  toast.error({ title: translate(title), cause: error })
}
