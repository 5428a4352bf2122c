/*
 * Sends the request that starts a panel chat and sorts out its failure. A refusal for want of a
 * sign-in is handed to `onAuthRequired` and shows no toast, quiet errors are dropped, and whatever
 * else fails gets a toast whose wording `describeFailure` picks. A success may bring up the
 * notification intro, which the mutation does not wait for.
 */
import { useMutation, useQueryClient } from '@tanstack/react-query'
import { textOf } from '#common/json/read.ts'
import { toast, type ToastOptions } from '#ui/components/toasts/toast.tsx'
import { useBackendClient, type BackendClient } from '#ui/foundation/client/backend-client.ts'
import { errorCodeOf, errorDataOf } from '#ui/foundation/client/errors.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { useLatest } from '#ui/foundation/helpers/use-latest.ts'
import { signInAttemptOfRefusal, type SignInAttempt } from '#ui/work/agents/attempt-dialog.ts'
import { isFailure, isQuiet } from '#ui/work/agents/error-kinds.ts'
import { orgBlockedTitles } from '#ui/work/agents/organisation.ts'
import { agentErrorText } from '#ui/session/view/status/agent-error-text.ts'
import { maybeShowNotificationIntro } from '#ui/shell/notifications/notification-intro.ts'

type PanelStart = Parameters<BackendClient['agent']['startPanelSession']>[0]

/** Starts a chat with Ask Orvane, which belongs to no task. */
export function useStartPanelSession(onAuthRequired: (attempt: SignInAttempt) => void) {
  const client = useBackendClient()
  const queryClient = useQueryClient()
  // Read through `.current` at the time of the failure, not captured when the request was sent.
  const latest = useLatest(onAuthRequired)
  return useMutation({
    mutationFn: (request: PanelStart) => client.agent.startPanelSession(request),
    onSuccess: () => void maybeShowNotificationIntro(client, queryClient),
    onError(error, request) {
      if (errorCodeOf(error) === 'auth_failed') latest.current(signInAttemptOfRefusal(error, request))
      else if (!isQuiet(error)) toast.error({ ...describeFailure(error), cause: error })
    },
  })
}

/**
 * The first match wins: an account that is being removed, a missing requirement, an organisation's
 * block, a source that can't be read, and last the general title with the detail from the error
 * data.
 */
function describeFailure(error: Error): Pick<ToastOptions, 'title' | 'message'> {
  if (isFailure(error, 'accountRemoving')) return { title: translate('agent.error.accountRemoving'), message: null }
  const { adapterName, detail } = errorDataOf(error)
  const code = errorCodeOf(error) ?? ''
  const name = textOf(adapterName)
  // Needs both a listed code and the agent's name: `binary_missing` without a name gives null and
  // falls through to the checks below.
  const missing = missingRequirements.has(code) && name ? agentErrorText(translate, code, name) : null
  const blocked = missing ?? orgBlockedTitles(translate, error)
  if (blocked) return { title: blocked, message: null }
  if (code === 'resume_not_found') {
    return {
      title: translate('taskDetail.newSessionFromSource.unreadableTitle'),
      message: translate('taskDetail.newSessionFromSource.unreadableMessage'),
    }
  }
  return { title: translate('askOrvane.startFailed'), message: textOf(detail) ?? null }
}

const missingRequirements: ReadonlySet<string> = new Set(['binary_missing', 'incompatible_runtime'])
