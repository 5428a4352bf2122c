/*
 * Holds back an action until the task's resources have been compared with the items that the
 * action mentions. `guard` either calls `proceed` at once or stores a question in state, and the
 * returned `dialog` shows that question until one of its callbacks is chosen. The caller therefore
 * has to render `dialog`, or a stored question is never seen.
 */
import { useQueryClient } from '@tanstack/react-query'
import { useState, type ReactNode } from 'react'
import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import { ConfirmDialog } from '#ui/components/primitives/dialog/confirm-dialog.tsx'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { taskResourcesQuery } from '#ui/work/tasks/task-resources.ts'
import type { LinkItem } from '#ui/work/uncalled/link-items.ts'

type GuardedItem = Pick<LinkItem, 'kind' | 'url' | 'ref'>

interface GuardQuestion {
  missing: readonly GuardedItem[]
  proceed: () => void
  cancel: (() => void) | undefined
}

/** Asks before an agent is told of items that its task doesn't hold: it would find nothing of them there. */
export function useTaskResourcesGuard(): {
  /**
   * The promise doesn't wait for the person: it resolves as soon as the question is stored.
   */
  guard: (taskId: string, items: readonly GuardedItem[], proceed: () => void, cancel?: () => void) => Promise<void>
  dialog: ReactNode
} {
  const t = useTranslation()
  const client = useBackendClient()
  const queryClient = useQueryClient()
  const [question, ask] = useState<GuardQuestion | null>(null)

  function answer(run: (() => void) | undefined): void {
    // Cleared first, so that the dialog closes even if the callback throws.
    ask(null)
    run?.()
  }
  return {
    async guard(taskId, items, proceed, cancel) {
      if (items.length === 0) return proceed()
      // Cached resources could lack a link that was just added, so they count as stale; without
      // retries a failure is known at once.
      const query = { ...taskResourcesQuery(client, taskId), staleTime: 0, retry: false }
      // A failed fetch doesn't block the action: `resources` stays undefined, nothing counts as
      // missing, and `proceed` runs.
      const resources = await queryClient.fetchQuery(query).catch(() => undefined)
      const held = new Set(
        resources?.flatMap((each) => (each.kind === 'link' ? linkUrlKey(each.url, each.linkKind) : [])),
      )
      const missing = resources ? items.filter(({ kind, url }) => !held.has(linkUrlKey(url, kind))) : []
      if (missing.length === 0) proceed()
      else ask({ missing, proceed, cancel })
    },
    dialog: question && (
      <ConfirmDialog
        open
        title={t('actions.guard.title', { count: question.missing.length })}
        description={t('actions.guard.body', {
          items: new Intl.ListFormat(t.locale).format(question.missing.map(({ ref }) => ref)),
        })}
        confirmLabel={t('actions.guard.proceed')}
        onConfirm={() => answer(question.proceed)}
        onClose={() => answer(question.cancel)}
      />
    ),
  }
}
