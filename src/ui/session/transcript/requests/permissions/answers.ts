/*
 * Carries a person's answer from a button to the waiting agent, and builds the texts and buttons
 * of a permission request. A click runs the `pick` callback, which starts the mutation of
 * `useAnswerRequest`, and that mutation calls the backend. The mutation key holds the request id,
 * so `isAnswerOnItsWay` can find a running answer through the query client alone. A failed or late
 * answer ends in a toast.
 */
import { useMutation, type QueryClient } from '@tanstack/react-query'
import {
  permissionOptionChoice,
  type PermissionChoice,
  type PermissionLabels,
} from '#common/agents/permission-choices.ts'
import type { ToolKind } from '#common/session/acp.ts'
import type { MessageKey, PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { RequestAnswer } from '#contract/requests/signatures.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate, useTranslation } from '#ui/foundation/settings/locale.tsx'
import type { PermissionRequestEntry } from '#ui/session/transcript/stream/entries.ts'
import { toast } from '#ui/components/toasts/toast.tsx'

export const acpActionLabels = (t: Translator): PermissionLabels => ({
  allow: t('permission.allow'),
  allowSession: t('permission.allowSession'),
  allowSimilar: t('permission.allowSimilar'),
  allowAlways: t('permission.allowAlways'),
  reject: t('permission.reject'),
  rejectAlways: t('permission.rejectAlways'),
})

/**
 * `satisfies` demands a title for each kind of `RequestAnswer`, so a new kind doesn't compile
 * until it has one here.
 */
const failureTitles = {
  permission: 'agent.response.permissionFailed',
  question: 'agent.response.questionFailed',
  plan: 'agent.response.planReviewFailed',
} as const satisfies Record<RequestAnswer['kind'], MessageKey>

/**
 * The hook and `isAnswerOnItsWay` must build the same key, or a running answer would not be found.
 */
const answerKey = (requestId: string) => ['answer-request', requestId]

/**
 * Counts only mutations still in flight. It turns false once the backend has replied, while
 * `usePermissionActions` stays pending after the outcome 'answered'.
 */
export const isAnswerOnItsWay = (queryClient: QueryClient, requestId: string): boolean =>
  queryClient.isMutating({ mutationKey: answerKey(requestId) }) > 0

/** Sends a person's answer to the waiting agent. The transcript then shows the outcome. */
export function useAnswerRequest(sessionId: string, requestId: string) {
  const { agent } = useBackendClient()
  return useMutation({
    mutationKey: answerKey(requestId),
    mutationFn: (answer: RequestAnswer) => agent.answerRequest(sessionId, requestId, answer),
    onSuccess(outcome) {
      if (outcome !== 'already-decided') return
      // This callback runs outside rendering, where the `useTranslation` hook can't be called,
      // hence the plain `translate`.
      const title = translate('agent.response.alreadyAnswered.title')
      toast.info({ id: `answer:${requestId}`, title, message: translate('agent.response.alreadyAnswered.message') })
    },
    // The second argument is the answer that was sent, so its `kind` picks the title: a failed
    // 'plan' answer gets 'agent.response.planReviewFailed'.
    onError: (error, { kind }) =>
      toast.error({ id: `answer:${requestId}`, title: translate(failureTitles[kind]), cause: error }),
  })
}

/** The buttons of a permission request, and whether an answer is being sent. */
export function usePermissionActions({ sessionId, requestId, options, toolCall }: PermissionRequestEntry): {
  actions: PermissionChoice[]
  isPending: boolean
} {
  const t = useTranslation()
  const { data: outcome, mutate, isPending } = useAnswerRequest(sessionId, requestId)
  // Spreading an absent `cache` adds no field. With it, the option 'a' is sent as kind
  // 'permission', optionId 'a' and cacheForSession true.
  const pick = (optionId: string, cache?: { cacheForSession: true }) =>
    mutate({ kind: 'permission', optionId, ...cache })
  return {
    // For a plan, only the agent's own labels tell what "always" means.
    actions: permissionOptionChoice(
      options,
      pick,
      toolCall.kind === 'switch_mode' ? undefined : acpActionLabels(t),
      toolCall,
    ),
    // An answered request stays, and takes no second answer, until the transcript says that it was answered.
    isPending: isPending || outcome === 'answered',
  }
}

const questions: Partial<Record<ToolKind, PlainMessageKey>> = {
  read: 'permission.ask.read',
  edit: 'permission.ask.edit',
  delete: 'permission.ask.delete',
  move: 'permission.ask.move',
  search: 'permission.ask.search',
  execute: 'permission.ask.execute',
  fetch: 'permission.ask.fetch',
  switch_mode: 'permission.ask.plan',
}

/**
 * Both a missing kind and a kind without an entry in `questions` end at 'permission.ask.other'.
 */
export const permissionQuestion = (kind: ToolKind | undefined): PlainMessageKey =>
  (kind && questions[kind]) ?? 'permission.ask.other'
