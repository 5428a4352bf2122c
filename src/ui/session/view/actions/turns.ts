/*
 * Acts on the work inside a session: stopping a turn, background task or subagent, writing to a
 * subagent, steering retries, waiting for a limit's reset and reading the inbox. The hooks wrap
 * one agent call in useSessionAction and refresh no cached data themselves. A rejected request is
 * told through `failed`. For some calls the back end can also answer normally that it did nothing;
 * `succeeded` then shows the notice, since the mutation counts as a success.
 */
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useSessionAction } from './session-action.ts'

interface OfSession {
  sessionId: string
}

/** Ends the running turn. The agent keeps running, and takes the next prompt. */
export const useCancelTurn = () =>
  useSessionAction((agent, { sessionId }: OfSession) => agent.cancel(sessionId), { failed: 'session.stopFailed' })

export const useStopBackgroundTask = () =>
  useSessionAction(
    (agent, { sessionId, taskId }: OfSession & { taskId: string }) => agent.stopBackgroundTask(sessionId, taskId),
    {
      failed: 'chat.backgroundWork.stopFailed',
      tellsQuietFailures: true,
      toastId: ({ taskId }) => `stop-failed:${taskId}`,
      // Anything but exactly true counts as not stopped. The notice has the same id as the one for
      // a rejected request, so repeated tries on one task leave a single notice.
      succeeded(isStopped, { taskId }) {
        if (isStopped === true) return
        toast.error({ id: `stop-failed:${taskId}`, title: translate('chat.backgroundWork.stopFailed') })
      },
    },
  )

/**
 * The title is a function because it contains the subagent's name, which is known only when the
 * action is called.
 */
export const useStopSubagent = () =>
  useSessionAction(
    (agent, { sessionId, toolCallId, name }: OfSession & { toolCallId: string; name: string }) =>
      agent.stopSubagent(sessionId, toolCallId, name),
    { failed: ({ name }) => translate('chat.subagentPane.stopFailed', { name }), tellsQuietFailures: true },
  )

interface SubagentMessage extends OfSession {
  toolCallId: string
  name: string
  prompt: string
  promptId: string
}

/** Sends a message to a subagent; answers the message's id. */
export const useSendToSubagent = () =>
  useSessionAction(
    async (agent, { sessionId, promptId, ...message }: SubagentMessage) => {
      // The answer is the caller's own promptId, whatever the back end returns, so the sent
      // message can be matched by the id it was given.
      await agent.sendToSubagent(sessionId, message.toolCallId, message.name, message.prompt, promptId)
      return promptId
    },
    { failed: 'chat.sendFailed.title', tellsQuietFailures: true },
  )

/** Says that the back end did nothing, because the failed turn is gone or is being retried. */
const tellNotTaken = (title: PlainMessageKey) =>
  toast.error({ title: translate(title), message: translate('session.turnRetry.notTaken') })

export const useRetryTurnNow = () =>
  useSessionAction((agent, { sessionId }: OfSession) => agent.retryTurnNow(sessionId), {
    failed: 'session.turnRetry.retryFailed',
    // With `retried` true the expression stops there; with false the person reads that the request
    // wasn't taken.
    succeeded: ({ retried }) => retried || tellNotTaken('session.turnRetry.retryFailed'),
  })

export const useKeepRetryingTurn = () =>
  useSessionAction((agent, { sessionId }: OfSession) => agent.keepRetryingTurn(sessionId), {
    failed: 'session.turnRetry.keepFailed',
    succeeded: ({ armed }) => armed || tellNotTaken('session.turnRetry.keepFailed'),
  })

/**
 * Without tellsQuietFailures, a quiet error here ends without a notice.
 */
export const useStopTurnRetry = () =>
  useSessionAction((agent, { sessionId }: OfSession) => agent.stopTurnRetry(sessionId), {
    failed: 'session.turnRetry.stopFailed',
  })

export const useContinueAfterReset = () =>
  useSessionAction((agent, { sessionId }: OfSession) => agent.continueSessionAfterReset(sessionId), {
    failed: 'session.limitBanner.waitFailed',
  })

export const useCancelContinueAfterReset = () =>
  useSessionAction((agent, { sessionId }: OfSession) => agent.cancelContinueAfterReset(sessionId), {
    failed: 'session.limitBar.cancelWaitFailed',
  })

/** Sends prompts that wait for the reset of a limit, to try the account again. */
export const useSendHeldNow = () =>
  useSessionAction((agent, { sessionId }: OfSession) => agent.releaseQuotaHold(sessionId), {
    failed: 'session.limitBar.sendNowFailed',
  })

export const useResumeInboxWakes = () =>
  useSessionAction((agent, { sessionId }: OfSession) => agent.resumeInboxWakes(sessionId), {
    failed: 'agentReports.notice.resumeFailed',
    tellsQuietFailures: true,
    toastId: ({ sessionId }) => `resume-reports-failed:${sessionId}`,
  })

/**
 * agentName isn't sent to the back end; it only fills the title of the failure notice.
 */
export const useReadInboxNow = () =>
  useSessionAction((agent, { sessionId }: OfSession & { agentName: string }) => agent.readInboxNow(sessionId), {
    failed: ({ agentName }) => translate('agentReports.notice.readFailed', { agent: agentName }),
    tellsQuietFailures: true,
    toastId: ({ sessionId }) => `read-reports-failed:${sessionId}`,
  })
