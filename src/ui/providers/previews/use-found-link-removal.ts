/*
 * Removes a link that was found for a task but is not stored as a resource, and offers to undo
 * that. The link is planned and run through the shared removal plan, then a toast confirms it.
 */
import { Unlink } from 'lucide-react'
import type { Translator } from '#contract/messages/translator.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useTaskLinkMutation } from '#ui/work/tasks/task-links.ts'
import type { MenuSection } from '#ui/work/menus/menu-section.ts'
import { bindLink, type ShownLink } from './link-binding.ts'
import { removalPlanOf, useRunRemovalPlan } from './removal-plan.ts'

/** Keeps a link that was found for the task from being found again. It can be had back at once. */
export function useFoundLinkRemoval(taskId: string): (link: ShownLink) => Promise<void> {
  const t = useTranslation()
  const run = useRunRemovalPlan(taskId)
  const { mutate: attach } = useTaskLinkMutation()
  return async (link) => {
    const { url, kind, title } = link
    // With no resources to match, the link stays unbound and is set aside. A failure rejects here,
    // so the toast never claims a removal that did not happen.
    await run(removalPlanOf(bindLink(link, [])))
    // An empty title falls back to the address as well. Undo attaches the link again by address
    // and kind alone.
    toast.success({
      title: t('providers.link.removed', { title: title || url }),
      actions: [
        { label: t('common.undo'), effect: 'in-place', onClick: () => attach({ taskId, input: { url, kind } }) },
      ],
    })
  }
}

export const foundLinkRemovalSection = (t: Translator, onSelect: () => void): MenuSection => ({
  id: 'remove',
  items: [{ id: 'detach-link', type: 'action', label: t('providers.link.remove'), icon: Unlink, onSelect }],
})
