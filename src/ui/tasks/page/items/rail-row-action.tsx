/*
 * Picks the single action that a row of the rail offers beside its name: archiving a session, or
 * closing a terminal. Undefined means that the row has none, as for external sessions and for
 * items that are neither.
 */
import { Archive, CircleX, Trash2 } from 'lucide-react'
import type { Translator } from '#contract/messages/translator.ts'
import type { RailRowAction } from '../rail/rail-row.tsx'
import type { RailItem } from '../rail/rail-sections.ts'
import type { TaskPage } from '../task-page.ts'

/** The one thing that is done with a row most often. */
export function railRowAction(
  t: Translator,
  item: RailItem,
  { archiveSession, closeTerminal, forceCloseTerminal }: TaskPage['itemActions'],
): RailRowAction | undefined {
  if ('session' in item) {
    const { session } = item
    if (session.external) return undefined
    return {
      label: t('taskDetail.action.archiveSession'),
      icon: <Archive aria-hidden />,
      disabled: session.stopping === true,
      onSelect: () => archiveSession(session),
    }
  }
  if (!('terminal' in item)) return undefined
  const { id, closing, exited } = item.terminal
  // Tested before anything else about the terminal: once a close is under way, the row offers to
  // force it, even if the terminal has exited meanwhile.
  if (closing) {
    const icon = <CircleX aria-hidden />
    return { label: t('terminal.forceClose'), icon, destructive: true, onSelect: () => forceCloseTerminal(id) }
  }
  // A terminal that has exited closes without the destructive look, since nothing runs in it any
  // more.
  return {
    label: t('taskDetail.action.closeTerminal'),
    icon: <Trash2 aria-hidden />,
    destructive: !exited,
    onSelect: () => closeTerminal(id),
  }
}
