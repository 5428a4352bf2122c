import type { AttentionNotice } from '#ui/session/view/status/attention.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import type { ToastAction } from '#ui/components/toasts/toast-options.ts'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'

interface AnswerableRequest {
  requestId: string
  /** The option behind each kind of answer that the agent offers. */
  answer?: AttentionNotice['answer']
}

/** Answers a permission request from its notice. */
export function permissionAnswerActions(
  { agent }: Pick<BackendClient, 'agent'>,
  sessionId: string,
  { requestId, answer = {} }: AnswerableRequest,
  onView?: () => void,
): ToastAction[] {
  /** The notice may be gone by now, so a toast of its own tells what went otherwise. */
  async function send(optionId: string): Promise<boolean> {
    const id = `answer:${requestId}`
    try {
      const outcome = await agent.answerRequest(sessionId, requestId, { kind: 'permission', optionId })
      if (outcome === 'already-decided') {
        const title = translate('agent.response.alreadyAnswered.title')
        toast.info({ id, title, message: translate('agent.response.alreadyAnswered.message') })
      }
      return true
    } catch (err) {
      toast.error({ id, title: translate('agent.response.permissionFailed'), cause: err })
      return false
    }
  }
  const answers = (['allow', 'reject'] as const).flatMap((kind): ToastAction[] => {
    const optionId = answer[kind]
    if (optionId === undefined) return []
    return [
      {
        label: translate(`permission.${kind}`),
        emphasis: kind === 'allow' ? 'primary' : 'danger',
        effect: 'in-place',
        onClick: () => send(optionId),
      },
    ]
  })
  return onView ? [...answers, { label: translate('common.view'), effect: 'leaves', onClick: onView }] : answers
}
