import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { MessageMarkdown } from '../content/message-markdown.tsx'
import { Reasoning, ReasoningContent, ReasoningTrigger } from '../elements/reasoning.tsx'
import type { RowProps } from '../entry-row.tsx'
import { useOpenState } from '../open-states.ts'
import { useTranscriptScope } from '../transcript-scope.ts'
import { thoughtDisplayText } from './thought-text.ts'

export function ThoughtRow({ entry }: RowProps<'thought'>) {
  const t = useTranslation()
  const [isOpen, setOpen] = useOpenState(useTranscriptScope().openStates, entry.id)
  const text = thoughtDisplayText(entry.text)
  if (!text) return null
  return (
    <Reasoning open={isOpen} onOpenChange={setOpen}>
      <ReasoningTrigger getThinkingMessage={() => t('chat.thought.label')} />
      <ReasoningContent>
        <MessageMarkdown source={text} />
      </ReasoningContent>
    </Reasoning>
  )
}
