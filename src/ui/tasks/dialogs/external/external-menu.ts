/*
 * Builds the context menu of an external conversation as plain data, in sections for opening,
 * copying and revealing. An optional entry is left out when its handler or the conversation's id
 * is missing. One that merely can't be used now stays in the menu and carries the reason why it is
 * locked.
 */
import { ArrowRightToLine, Copy, Eye, FolderOpen, ListPlus } from 'lucide-react'
import type { Translator } from '#contract/messages/translator.ts'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'
import { entriesOf, type MenuEntry, type MenuSection } from '#ui/work/menus/menu-section.ts'
import { conversationIdOf, workingDirectoryOf, type ExternalTarget } from './external-target.ts'

interface ExternalMenuOptions {
  target: ExternalTarget
  /** Another conversation is being moved right now. */
  movePending: boolean
  /**
   * Used for the reveal entry alone, so it has no effect without onReveal.
   */
  revealLabel: string
  onOpenPreview?: (() => void) | undefined
  onContinueInTask?: (() => void) | undefined
  onCreateTask: () => void
  onCopyText: (text: string) => void
  onReveal?: ((path: string) => void) | undefined
}

/** The menu of a conversation that was begun outside of Orvane. */
export function externalSessionMenuSections(t: Translator, options: ExternalMenuOptions): MenuSection[] {
  const { target, movePending, revealLabel, onOpenPreview, onContinueInTask, onCreateTask, onCopyText, onReveal } =
    options
  const conversationId = conversationIdOf(target)
  const directory = workingDirectoryOf(target)
  // An entry that isn't locked doesn't carry the lockReason property at all.
  const action = (id: string, label: string, icon: IconComponent, onSelect: () => void, lockReason?: string) =>
    ({ type: 'action', id, label, icon, onSelect, ...(lockReason !== undefined && { lockReason }) }) satisfies MenuEntry
  const pendingReason = movePending ? t('taskDetail.rail.externalFlightPending') : undefined
  // A missing id outranks a move that is under way, since waiting for the move would not help.
  // With no id and a move pending, continuing names the missing id as its reason, while creating a
  // task names the move.
  const continueReason = conversationId === undefined ? t('taskDetail.rail.externalContinueUnavailable') : pendingReason
  const continueLabel = t('taskDetail.rail.externalContinueInTask')
  // Takes the id as an argument because it is called behind the check for undefined, where the id
  // is known to be text.
  const copyId = (text: string) =>
    action('copy-session-id', t('taskDetail.rail.externalCopySessionId'), Copy, () => onCopyText(text))
  // A section is returned even when nothing is in it: without onReveal the last one has no items.
  return [
    {
      id: 'open',
      items: entriesOf(
        onOpenPreview && action('open-preview', t('taskDetail.rail.externalOpenPreview'), Eye, onOpenPreview),
        onContinueInTask &&
          action('continue-in-task', continueLabel, ArrowRightToLine, onContinueInTask, continueReason),
        action('create-task', t('session.createTask.action'), ListPlus, onCreateTask, pendingReason),
      ),
    },
    {
      id: 'copy',
      items: entriesOf(
        conversationId !== undefined && copyId(conversationId),
        action('copy-working-directory', t('taskDetail.rail.externalCopyWorkingDirectory'), Copy, () =>
          onCopyText(directory),
        ),
      ),
    },
    {
      id: 'reveal',
      items: entriesOf(
        onReveal && action('reveal-working-directory', revealLabel, FolderOpen, () => onReveal(directory)),
      ),
    },
  ]
}
