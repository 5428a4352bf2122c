/*
 * Words the reasons why resources were left out of an archive or removal, and builds the error
 * toast that reports them. One skipped resource is named in the title, while several are counted
 * there and listed below. Nothing is shown from here; the caller passes the result to the toast.
 */
import type { ResourceSkipReason } from '#common/tasks/resource-changes.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { Translator } from '#contract/messages/translator.ts'
import type { ToastOptions } from '#ui/components/toasts/toast-options.ts'
import { resourceLabel } from '#ui/work/rows/resource-label.ts'
import type { SkippedResource } from '#ui/tasks/resources/actions/partition-resources.ts'

export type SkipReason = ResourceSkipReason | SkippedResource['reason']

/**
 * "folder-in-use" is absent because its text needs a count, so skipReasonText handles it first.
 * Any other reason left out of this table fails to compile at the lookup there.
 */
const reasonKeys = {
  'not-found': 'taskDetail.resources.skip.notFound',
  protected: 'taskDetail.resources.skip.protected',
  'prompt-note': 'taskDetail.resources.skip.protected',
  unsupported: 'taskDetail.resources.skip.worktree',
  worktree: 'taskDetail.resources.skip.worktree',
  'not-held': 'taskDetail.resources.skip.notHeld',
} as const satisfies Partial<Record<SkipReason, string>>

/** `count`: how many sessions work in the place. */
export const skipReasonText = (t: Translator, reason: SkipReason, count: number): string =>
  reason === 'folder-in-use' ? t('taskDetail.resources.skip.folderInUse', { count }) : t(reasonKeys[reason])

export interface SkippedRow {
  resource: TaskResourceRecord
  reason: SkipReason
  /**
   * Only read when the reason is "folder-in-use".
   */
  count: number
}

/** Nothing when all went well. */
export function skippedRowsToast(
  t: Translator,
  action: 'archive' | 'remove',
  skipped: readonly SkippedRow[],
): ToastOptions | undefined {
  const [first, ...others] = skipped
  if (!first) return undefined
  if (others.length === 0) {
    const title = resourceLabel(t, first.resource)
    return {
      title: t(`taskDetail.resources.skipped.${action}One`, { title }),
      message: skipReasonText(t, first.reason, first.count),
    }
  }
  // Three skipped rows give a title with the count 3 and three items, each with its own reason.
  return {
    title: t(`taskDetail.resources.skipped.${action}`, { count: skipped.length }),
    items: skipped.map(({ resource, reason, count }) => ({
      primary: resourceLabel(t, resource),
      detail: skipReasonText(t, reason, count),
    })),
  }
}
