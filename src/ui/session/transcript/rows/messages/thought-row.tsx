/*
 * Draws a thought as a section that can be unfolded. The text is paced first, and both the check
 * and the display work on that paced text.
 */
import { memo } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { MessageMarkdown } from '../content/message-markdown.tsx'
import { Reasoning, ReasoningContent, ReasoningTrigger } from '../elements/reasoning.tsx'
import type { RowProps } from '../entry-row.tsx'
import { usePacedValue } from '../paced-value.ts'
import { useSectionOpenState } from '../section-open-state.tsx'
import { showsThought, thoughtDisplayText } from './thought-text.ts'

export function ThoughtRow({ entry }: RowProps<'thought'>) {
  const t = useTranslation()
  const [isOpen, setOpen] = useSectionOpenState(entry.id)
  const text = usePacedValue(entry.text)
  // Asks about the paced text, not the entry's, so the row stays away until there are words to
  // show.
  if (!showsThought(text)) return null
  return (
    <Reasoning open={isOpen} onOpenChange={setOpen}>
      <ReasoningTrigger getThinkingMessage={() => t('chat.thought.label')} />
      <ReasoningContent>
        <ThoughtText text={text} />
      </ReasoningContent>
    </Reasoning>
  )
}

/**
 * The memo spares the Markdown work when the row renders again with the same text.
 */
const ThoughtText = memo(({ text }: { text: string }) => <MessageMarkdown source={thoughtDisplayText(text)} />)
