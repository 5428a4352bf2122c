import { ShieldQuestion } from 'lucide-react'
import { useRef } from 'react'
import type { PermissionChoice } from '#common/agents/permission-choices.ts'
import type { ExposedAttention } from '#common/session/attention.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Popover, PopoverContent, PopoverTrigger } from '#ui/components/primitives/popover/popover.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { permissionQuestion, useAnswerRequest } from '#ui/session/transcript/requests/permissions/answers.ts'
import { ApprovalActionRow, pressByNumber } from '#ui/session/transcript/requests/permissions/approval-action-row.tsx'
import { allowAlwaysLabel, PermissionRuleList } from '#ui/session/transcript/requests/permissions/permission-rules.tsx'
import { PermissionSubject } from '#ui/session/transcript/requests/permissions/permission-subject.tsx'
import styles from './terminal-permission.module.css'

type HookPermission = Extract<ExposedAttention, { kind: 'permission' }>

/** Whether the request can be answered here. Some can only be answered in the program's own dialog. */
const isAnsweredHere = (request: ExposedAttention): request is HookPermission =>
  request.kind === 'permission' && !request.answerInTerminal && request.options.length > 0

interface TerminalPermissionProps {
  session: SessionRecord
  /** Moves the focus on when the last request is answered. */
  focusNext: () => void
}

/**
 * Answers permission requests of a program without its terminal, which is hard to use on a phone. It lies over the
 * terminal instead of taking room from it, because a program redraws everything when its size changes.
 */
export function TerminalPermission({ session, focusNext }: TerminalPermissionProps) {
  const t = useTranslation()
  const trigger = useRef<HTMLButtonElement>(null)
  const request = session.pendingRequests?.find(isAnsweredHere)
  if (!request) return null
  const question = t(permissionQuestion(request.toolKind))
  return (
    <Popover key={request.requestId}>
      <PopoverTrigger asChild>
        <Button ref={trigger} size="sm" className={styles.trigger}>
          <ShieldQuestion aria-hidden />
          {t('permission.answer')}
        </Button>
      </PopoverTrigger>
      <PopoverContent
        side="top"
        aria-label={question}
        className={styles.panel}
        onCloseAutoFocus={(event) => {
          // When the request is gone, so is the button that would get the focus back.
          if (trigger.current) return
          event.preventDefault()
          focusNext()
        }}
      >
        <PermissionAnswers sessionId={session.id} request={request} question={question} />
      </PopoverContent>
    </Popover>
  )
}

interface PermissionAnswersProps {
  sessionId: string
  request: HookPermission
  question: string
}

function PermissionAnswers({ sessionId, request, question }: PermissionAnswersProps) {
  const t = useTranslation()
  const { description, requestId, suggestions = [], title, toolCallId, toolInput: input, toolKind: kind } = request
  const content = request.toolCall?.content ?? []
  const { isPending, isSuccess, mutate } = useAnswerRequest(sessionId, requestId)
  return (
    // oxlint-disable-next-line jsx-a11y/no-static-element-interactions -- the keys are those of the buttons in it
    <div data-slot="confirmation" className={styles.request} onKeyDown={pressByNumber}>
      <h3>
        <ShieldQuestion aria-hidden className={iconClass()} />
        {question}
      </h3>
      {description && <p>{description}</p>}
      <PermissionSubject sessionId={sessionId} call={{ toolCallId, title, kind, input, content }} />
      <PermissionRuleList options={[]} suggestions={suggestions} />
      <ApprovalActionRow
        actions={answersOf(t, request, (optionId) => mutate({ kind: 'permission', optionId }))}
        isPending={isPending || isSuccess}
      />
    </div>
  )
}

/** The answers that the program offers. None are added, because it keeps its permission rules itself. */
function answersOf(
  t: Translator,
  { options, suggestions = [] }: HookPermission,
  answer: (optionId: string) => void,
): PermissionChoice[] {
  const hasSeveral = options.filter(({ kind }) => kind === 'allow_always').length > 1
  return options.map(({ kind, name, optionId }) => {
    // With several lasting rules, only the program's own names tell them apart.
    const always = hasSeveral ? name : allowAlwaysLabel(t, {}, suggestions[0])
    const isOnce = kind === 'allow_once' || kind === 'reject_once'
    return {
      id: optionId,
      label: kind === 'allow_always' ? always : t(kind === 'allow_once' ? 'permission.allow' : 'permission.reject'),
      decision: kind.startsWith('allow') ? 'allow' : 'reject',
      persistence: isOnce ? 'once' : 'always',
      onClick: () => answer(optionId),
    }
  })
}
