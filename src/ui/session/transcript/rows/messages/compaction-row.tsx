/*
 * Draws a compaction as a section, with a title for its status and the error or summary to unfold.
 * The entry's id is the key under which the open state is kept.
 */
import { ListCollapse } from 'lucide-react'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import { iconClass } from '#ui/components/primitives/icons/icon-class.ts'
import { Spinner } from '#ui/components/primitives/status/spinner.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { MessageMarkdown } from '../content/message-markdown.tsx'
import { Tool, ToolContent, ToolTrigger } from '../elements/tool.tsx'
import type { RowProps } from '../entry-row.tsx'
import { useSectionOpenState } from '../section-open-state.tsx'

/**
 * A status that isn't listed here gets the completed title, so a new one needs its own line unless
 * that title fits.
 */
const titles: Readonly<Record<string, PlainMessageKey>> = {
  in_progress: 'chat.compaction.running',
  failed: 'chat.compaction.failed',
  cancelled: 'chat.compaction.cancelled',
}

/** Marks where the agent has replaced the earlier conversation by a summary. */
export function CompactionRow({ entry: { id, status, summary, error } }: RowProps<'compaction'>) {
  const t = useTranslation()
  const [isOpen, setOpen, segment] = useSectionOpenState(id)
  // The summary shows only when there is no error. Empty details keep the section closed and its
  // trigger disabled.
  const details = error ?? summary
  return (
    <Tool open={isOpen && details !== ''} onOpenChange={setOpen}>
      <ToolTrigger disabled={details === ''}>
        {status === 'in_progress' ? <Spinner /> : <ListCollapse aria-hidden className={iconClass()} />}
        {t(titles[status] ?? 'chat.compaction.completed')}
      </ToolTrigger>
      <ToolContent {...segment}>
        <MessageMarkdown source={details} />
      </ToolContent>
    </Tool>
  )
}
