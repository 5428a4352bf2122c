import { useMutation } from '@tanstack/react-query'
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
  const { mutate, data, isPending, variables } = useMutation({
    mutationFn: send,
    onSuccess(answer) {
      if (!answer.ok) return
      // That a pull request was created is no news once it is merged.
      toast.success({ id: 'github-write', title: describeSuccess(answer as Extract<Answer, { ok: true }>) })
      onClose()
    },
  })
  return {
    write: (next: Variables) => {
      if (!isPending) mutate(next)
    },
    answer: data,
    isPending,
    variables,
  }
}
