/*
 * Draws the row of a proposed plan: its text, what a failed call reported, a button to open the
 * plan and, while a review is held, the answers to it. The session's stream decides about the
 * answers: the request id found there for this call both brings up the buttons and tells the
 * mutation which request is answered. A request that already has a permission row gets no answers
 * here, so it isn't offered twice.
 */
import { use } from 'react'
import type { PermissionChoice } from '#common/agents/permission-choices.ts'
import { planTextOfToolCall } from '#common/agents/tool-input.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { OpenPlanButton } from '#ui/session/plan/open-plan-button.tsx'
import { PlanOfferContext } from '#ui/session/plan/open-plan.ts'
import { UnsentPlanNotes } from '#ui/session/plan/unsent-plan-notes.tsx'
import { MessageMarkdown } from '#ui/session/transcript/rows/content/message-markdown.tsx'
import { Task, TaskContent, TaskTrigger } from '#ui/session/transcript/rows/elements/task.tsx'
import { useSectionOpenState } from '#ui/session/transcript/rows/section-open-state.tsx'
import { useTranscriptScope } from '#ui/session/transcript/rows/transcript-scope.ts'
import type { ToolCallEntry } from '#ui/session/transcript/stream/entries.ts'
import type { SessionStreamState } from '#ui/session/transcript/stream/stream-state.ts'
import { useSessionStream } from '#ui/session/transcript/stream/use-session-transcript.ts'
import { useAnswerRequest } from '../permissions/answers.ts'
import { ApprovalActionRow } from '../permissions/approval-action-row.tsx'
import { outputOf } from './call-output.ts'
import styles from './plan-tool-call-row.module.css'

/** The row of a plan that an agent proposes. While the agent waits for an answer, the row offers the answers. */
export function PlanToolCallRow({ call }: { call: ToolCallEntry }) {
  const t = useTranslation()
  // An offer names one tool call, so among several plans only the row with the matching id gets
  // the button.
  const offer = use(PlanOfferContext)
  const plan = planTextOfToolCall(call)
  // What the person has answered stands in the row of that permission, in place of what the agent was told of it.
  const isDenied = useTranscriptScope().permissions.deniedByToolCallId.has(call.toolCallId)
  // This is false or an empty string when there is nothing to tell, and React draws neither.
  const refusal = call.status === 'failed' && !isDenied && outputOf(call)
  const [isOpen, setOpen, segment] = useSectionOpenState(call.id, { defaultOpen: true })
  return (
    <Task open={isOpen} onOpenChange={setOpen}>
      <TaskTrigger title={t('chat.plan')} />
      <TaskContent {...segment}>
        {plan ? <MessageMarkdown source={plan} /> : <em className={styles.missing}>{t('chat.plan.noPlanProvided')}</em>}
        {refusal && (
          <p data-chat-search-skip className={styles.refusal}>
            {refusal}
          </p>
        )}
        {offer?.toolCallId === call.toolCallId && (
          <div>
            <OpenPlanButton onOpen={offer.open} />
          </div>
        )}
        <PlanReviewActions call={call} />
      </TaskContent>
    </Task>
  )
}

/**
 * The answers for agents that wait for a review of the plan itself. Most ask for a permission instead, which has a row
 * of its own.
 */
function PlanReviewActions({ call: { sessionId, toolCallId } }: { call: ToolCallEntry }) {
  // The selector reduces the stream to one id or null, which is all that this part needs from it.
  const { data: requestId } = useSessionStream(sessionId, (stream) => findHeldReview(stream, toolCallId), {
    enabled: false,
  })
  // The key mounts the answers afresh for each request. Without it, the success of an earlier
  // answer would carry over and leave the buttons of the next review pending.
  return requestId && <PlanReviewAnswers key={requestId} sessionId={sessionId} requestId={requestId} />
}

function PlanReviewAnswers({ sessionId, requestId }: { sessionId: string; requestId: string }) {
  const t = useTranslation()
  const { mutate, isPending, isSuccess } = useAnswerRequest(sessionId, requestId)
  const once = { persistence: 'once' } as const
  const actions: PermissionChoice[] = [
    {
      id: 'accept',
      label: t('permission.planApprove'),
      decision: 'allow',
      ...once,
      onClick: () => mutate({ kind: 'plan', decision: { kind: 'accept' } }),
    },
    {
      id: 'reject',
      label: t('permission.planReject'),
      decision: 'reject',
      ...once,
      onClick: () => mutate({ kind: 'plan', decision: { kind: 'reject' } }),
    },
  ]
  // Success counts as pending too: the answer has been sent, but the buttons remain until the
  // stream no longer holds the review.
  return (
    <>
      <UnsentPlanNotes sessionId={sessionId} />
      <ApprovalActionRow actions={actions} isPending={isPending || isSuccess} />
    </>
  )
}

/**
 * Gives the id of the request that waits for a review of this very call, or null when there is
 * none to answer here.
 */
function findHeldReview({ pendingPlanReview, messages }: SessionStreamState, toolCallId: string): string | null {
  // Without a pending review the optional chain gives undefined, which equals no call id, so this
  // check also guards the destructuring below.
  if (pendingPlanReview?.sourceId !== toolCallId) return null
  const { requestId } = pendingPlanReview
  const isPermission = messages.some((row) => row.type === 'permission_request' && row.requestId === requestId)
  return isPermission ? null : requestId
}
