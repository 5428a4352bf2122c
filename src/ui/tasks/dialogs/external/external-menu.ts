import type { Translator } from '#contract/messages/translator.ts'
import type { MenuEntry, MenuSection } from '#ui/tasks/menus/menu-section.ts'
import { conversationIdOf, workingDirectoryOf, type ExternalTarget } from './external-target.ts'

interface ExternalMenuOptions {
  target: ExternalTarget
  /** Another conversation is being moved right now. */
  movePending: boolean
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
  const action = (id: string, label: string, onSelect: () => void, lockReason?: string): MenuEntry => ({
    type: 'action',
    id,
    label,
    onSelect,
    ...(lockReason !== undefined && { lockReason }),
  })
  const pendingReason = movePending ? t('taskDetail.rail.externalFlightPending') : undefined
  const continueReason = conversationId === undefined ? t('taskDetail.rail.externalContinueUnavailable') : pendingReason
  const open = [
    onOpenPreview && action('open-preview', t('taskDetail.rail.externalOpenPreview'), onOpenPreview),
    onContinueInTask &&
      action('continue-in-task', t('taskDetail.rail.externalContinueInTask'), onContinueInTask, continueReason),
    action('create-task', t('session.createTask.action'), onCreateTask, pendingReason),
  ]
  const copy = [
    conversationId !== undefined &&
      action('copy-session-id', t('taskDetail.rail.externalCopySessionId'), () => onCopyText(conversationId)),
    action('copy-working-directory', t('taskDetail.rail.externalCopyWorkingDirectory'), () => onCopyText(directory)),
  ]
  const reveal = [onReveal && action('reveal-working-directory', revealLabel, () => onReveal(directory))]
  return [
    { id: 'open', items: open.filter((item) => item !== undefined) },
    { id: 'copy', items: copy.filter((item) => item !== false) },
    { id: 'reveal', items: reveal.filter((item) => item !== undefined) },
  ]
}
