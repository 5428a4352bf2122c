/*
 * Offers the menu of a conversation begun elsewhere, and turns such a conversation into a task.
 * Creating goes through one of two mutations, by the kind of the target, and both lead to showing
 * the new task. The menu hook adds what the host can do to the actions of its caller and leaves
 * the sections to `externalSessionMenuSections`.
 */
import { copyTextToClipboard } from '#ui/components/primitives/clipboard/clipboard.ts'
import { revealLabelKey, useShellCapabilities } from '#ui/foundation/host/shell-capabilities.ts'
import { useShowTask, type ShowTaskRequest } from '#ui/foundation/routes/show-task.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useRevealInFileManager } from '#ui/shell/hosts/host-operations.ts'
import { useOrvanizeExternalSession, useOrvanizeStoredSession } from '#ui/work/tasks/tasks.ts'
import type { MenuSection } from '#ui/work/menus/menu-section.ts'
import { externalSessionMenuSections } from './external-menu.ts'
import type { ExternalTarget } from './external-target.ts'

/** Makes a task of a conversation, and shows it there. */
export function useCreateTaskFromExternal(showTask: (request: ShowTaskRequest) => void): {
  createTask: (target: ExternalTarget) => void
  isPending: boolean
} {
  const live = useOrvanizeExternalSession()
  const stored = useOrvanizeStoredSession()

  // A live session is sent by id and label, a stored one with its whole record, where a `null`
  // title becomes `undefined`. The task is shown only once the mutation has resolved, so a failed
  // one leads nowhere.
  async function createTask(target: ExternalTarget): Promise<void> {
    const { task, sessionId } =
      target.kind === 'live'
        ? await live.mutateAsync({ sessionId: target.session.id, name: target.session.label })
        : await stored.mutateAsync({ ...target.discovered, title: target.discovered.title ?? undefined })
    showTask({ taskId: task.id, sessionId })
  }
  return {
    // A failure has its own notice.
    createTask: (target) => void createTask(target).catch(() => {}),
    isPending: live.isPending || stored.isPending,
  }
}

interface ExternalMenuActions {
  /** A conversation is on its way into the task. */
  movePending: boolean
  onContinueInTask: () => void
  onOpenPreview?: (() => void) | undefined
}

/** What can be done with a conversation that was begun outside of Orvane. */
export function useExternalMenu(): (target: ExternalTarget, actions: ExternalMenuActions) => MenuSection[] {
  const t = useTranslation()
  const { reveal: canReveal } = useShellCapabilities()
  const { mutate: reveal } = useRevealInFileManager()
  const { createTask, isPending } = useCreateTaskFromExternal(useShowTask())
  // `movePending` is taken out of the actions because they are spread last: left in, it would
  // replace the value that also counts a task being created.
  return (target, { movePending, ...actions }) =>
    externalSessionMenuSections(t, {
      target,
      movePending: movePending || isPending,
      revealLabel: t(revealLabelKey()),
      onCreateTask: () => createTask(target),
      onCopyText: (text) => void copyTextToClipboard(text),
      onReveal: canReveal ? reveal : undefined,
      ...actions,
    })
}
