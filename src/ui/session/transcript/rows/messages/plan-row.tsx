/*
 * Draws a plan as a section whose title counts the completed steps. The steps are animated only
 * while the turn is active.
 */
import { useState } from 'react'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Task, TaskContent, TaskItem, TaskTrigger } from '../elements/task.tsx'
import type { RowProps } from '../entry-row.tsx'
import { useSectionOpenState } from '../section-open-state.tsx'
import { useTranscriptScope } from '../transcript-scope.ts'

/** The agent's list of steps and its progress. When all are done, the steps show only on demand. */
export function PlanRow({ entry: { id, entries } }: RowProps<'plan'>) {
  const t = useTranslation()
  const { turnActive } = useTranscriptScope()
  const done = entries.filter(({ status }) => status === 'completed').length
  // The state keeps the answer of the first render. A plan first seen with 2 of 3 steps done
  // starts open, and finishing the third doesn't change that default while someone reads. A plan
  // without steps starts closed.
  const [startsOpen] = useState(done < entries.length)
  const [isOpen, setOpen, segment] = useSectionOpenState(id, { defaultOpen: startsOpen })
  return (
    <Task open={isOpen} onOpenChange={setOpen}>
      <TaskTrigger title={t('chat.planEntries.progress', { done, count: entries.length })} />
      <TaskContent {...segment}>
        {entries.map(({ content, status }, index) => (
          <TaskItem key={index} status={status} animate={turnActive}>
            {content}
          </TaskItem>
        ))}
      </TaskContent>
    </Task>
  )
}
