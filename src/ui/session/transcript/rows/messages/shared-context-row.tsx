/*
 * Draws the shared context as a section: the trigger tells whether it was added or updated and how
 * much changed, and the content lists the titles of the items. Removed items are only counted, as
 * the entry carries just their ids.
 */
import { BookOpen } from 'lucide-react'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { Tool, ToolContent, ToolTrigger } from '../elements/tool.tsx'
import type { RowProps } from '../entry-row.tsx'
import { useSectionOpenState } from '../section-open-state.tsx'
import styles from './shared-context-row.module.css'

/** Lists the notes and files of the task that the agent was given. */
export function SharedContextRow({ entry: { id, items, removedIds } }: RowProps<'shared_context'>) {
  const t = useTranslation()
  const [isOpen, setOpen, segment] = useSectionOpenState(id)
  const removed = removedIds.length
  // A count of zero leaves false in the list, which is filtered out before joining. With 3 items
  // and none removed, only the first text remains, without a stray dot.
  const counts = [
    items.length > 0 && t('chat.sharedContext.itemCount', { count: items.length }),
    removed > 0 && t('chat.sharedContext.itemCountRemoved', { count: removed }),
  ]
  return (
    <Tool open={isOpen} onOpenChange={setOpen}>
      <ToolTrigger>
        <BookOpen aria-hidden className={iconClass()} />
        {t(removed > 0 ? 'chat.sharedContext.updated' : 'chat.sharedContext.added')}
        <span className={styles.counts}>{counts.filter(Boolean).join(' · ')}</span>
      </ToolTrigger>
      <ToolContent {...segment}>
        {items.length === 0 ? (
          t('chat.sharedContext.noItems')
        ) : (
          <ul className={styles.items}>
            {items.map((item) => (
              <li key={item.id}>{item.title}</li>
            ))}
          </ul>
        )}
      </ToolContent>
    </Tool>
  )
}
