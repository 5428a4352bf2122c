import { ClipboardList } from 'lucide-react'
import { planTextOfToolCall } from '#common/agents/tool-input.ts'
import { Button } from '#ui/components/primitives/button/button.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { MessageMarkdown } from '../../rows/content/message-markdown.tsx'
import { Task, TaskContent, TaskTrigger } from '../../rows/elements/task.tsx'
import type { ToolCallEntry } from '../../stream/entries.ts'
import styles from './plan-tool-call-row.module.css'

/** The plan that an agent proposes. */
export function PlanToolCallRow({ call }: { call: ToolCallEntry }) {
  const t = useTranslation()
  const plan = planTextOfToolCall(call)
  return (
    <Task>
      <TaskTrigger title={t('chat.plan')} />
      <TaskContent>
        {plan ? <MessageMarkdown source={plan} /> : <em className={styles.missing}>{t('chat.plan.noPlanProvided')}</em>}
      </TaskContent>
    </Task>
  )
}

export function OpenPlanButton({ onOpen }: { onOpen: () => void }) {
  const t = useTranslation()
  return (
    <Button variant="outline" size="xs" onClick={onOpen}>
      <ClipboardList aria-hidden />
      {t('chat.plan.open')}
    </Button>
  )
}
