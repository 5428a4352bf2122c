import { useMutation, useQueryClient } from '@tanstack/react-query'
import { useId } from 'react'
import { toast } from '#ui/components/toasts/toast.tsx'

interface GitHubWrite<Answer extends { ok: boolean }, Variables> {
  send: (variables: Variables) => Promise<Answer>
  describeSuccess: (answer: Extract<Answer, { ok: true }>) => string
  onClose: () => void
}

/** The write of a dialog, which closes once GitHub has done it. One at a time. */
export function useGitHubWrite<Answer extends { ok: boolean }, Variables = void>({
  send,
  describeSuccess,
  onClose,
}: GitHubWrite<Answer, Variables>) {
  const queryClient = useQueryClient()
  const mutationKey = ['githubWrite', useId()]
  const { mutate, data, isPending, variables } = useMutation({
    mutationKey,
    mutationFn: send,
    onSuccess(answer) {
      if (!answer.ok) return
      toast.success({ title: describeSuccess(answer as Extract<Answer, { ok: true }>) })
      onClose()
    },
  })
  return {
    /** A second press can come before the page knows that the first is pending. */
    write: (next: Variables) => {
      if (queryClient.isMutating({ mutationKey }) === 0) mutate(next)
    },
    answer: data,
    isPending,
    variables,
  }
}
