import type { LinkAttachment } from '#common/tasks/resource-changes.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { taskAction } from './task-action.ts'

interface BindingOfTask {
  taskId: string
  bindingId: string
}

/** Links an address to the task. */
export const useTaskLinkMutation = taskAction(
  'taskAction.failed.add',
  ({ app }, { taskId, input }: { taskId: string; input: LinkAttachment }) => app.addTaskLink(taskId, input),
)

/** Sets a link aside, so that Orvane doesn't find it for the task again. */
export const useSetAsideTaskLink = taskAction(
  'taskAction.failed.remove',
  ({ app }, { taskId, input }: { taskId: string; input: LinkAttachment }) => app.setAsideTaskLink(taskId, input),
)

export const useRemoveTaskLinks = taskAction(
  'taskAction.failed.remove',
  ({ app }, { taskId, bindingIds }: { taskId: string; bindingIds: string[] }) =>
    app.removeTaskLinks(taskId, bindingIds),
)

/** Sets a link's label; null restores its own title. */
export const useSetTaskLinkLabel = taskAction(
  'taskAction.failed.rename',
  ({ app }, { taskId, bindingId, label }: BindingOfTask & { label: string | null }) =>
    app.setTaskLinkLabel(taskId, bindingId, label),
)

interface LinksToRefresh {
  taskId: string
  linkKind?: 'pr' | 'issue'
  /** Read again also what was read a moment ago. */
  force?: boolean
  bindingId?: string
}

const hostIsSilent = () => new Error(translate('taskDetail.action.refreshLinkNoAnswer'))

/** Reads links from their hosts again. Fails when no host answers. */
export const useRefreshTaskLinks = taskAction(
  'taskAction.failed.refreshLinks',
  async ({ app }, { taskId, linkKind, force, bindingId }: LinksToRefresh) => {
    const { status, rateLimited } = await app.refreshTaskLinks(taskId, linkKind, force, bindingId)
    // A host that has limited requests is not asked again for a while.
    if (status === 'failed' || rateLimited.length > 0) throw hostIsSilent()
  },
)

/**
 * Reads links again, and looks for new pull requests of the task's branches. The answer names hosts that limit
 * requests.
 */
export const useRefreshTaskProviderData = taskAction(
  'taskAction.failed.refreshLinks',
  async ({ app }, { taskId }: { taskId: string }) => {
    const answer = await app.refreshTaskProviderData(taskId)
    if (answer.status === 'failed' && answer.rateLimited.length === 0) throw hostIsSilent()
    return answer
  },
)
