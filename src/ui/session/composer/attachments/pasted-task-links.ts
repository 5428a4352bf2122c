import { linkUrlKey } from '#common/providers/addresses/link-keys.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import type { BackendClient } from '#ui/foundation/client/backend-client.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { recognizePastedLink } from '#ui/providers/data/pasted-link.ts'
import { useProvidersQuery } from '#ui/work/hosts/providers-query.ts'
import { useTask } from '#ui/work/tasks/tasks.ts'
import { itemRefOf } from '#ui/work/launch/launch-task.ts'
import type { PromptDraft } from '../drafts/session-drafts.ts'
import { createId } from './composer-attachment.ts'

/**
 * Answers a composer's `addPastedText`. The address of an issue or pull request becomes an attachment, and is linked to
 * the task when the prompt is sent.
 */
export function usePastedTaskLinks(taskId: string | undefined, draft: PromptDraft): (text: string) => boolean {
  const { data: task } = useTask(taskId)
  const { data: providers } = useProvidersQuery(taskId !== undefined)
  return (text) => {
    const pasted = taskId === undefined ? undefined : recognizePastedLink(text, providers ?? [])
    if (pasted) {
      const { kind, link } = pasted
      const { url } = link
      const { attachments } = draft.read()
      const known = [...(task?.issueLinks ?? []), ...(task?.prLinks ?? [])].map((each) => each.url)
      const pending = attachments.flatMap(({ pastedLink }) => pastedLink?.link ?? [])
      if (![...known, ...pending].some((each) => linkUrlKey(each, kind) === linkUrlKey(url, kind))) {
        const name = itemRefOf(link) ?? url
        const attachment = { id: createId(), name, mimeType: 'text/uri-list', pastedLink: { link: url } }
        draft.setAttachments([...attachments, attachment])
      }
    }
    // The address is pasted into the text as well, since the agent reads it there.
    return false
  }
}

/** Answers a function that links an address to the task. The prompt doesn't wait for the link's host. */
export const linkAttacherOf = ({ app }: Pick<BackendClient, 'app'>, taskId: string | undefined) =>
  taskId === undefined
    ? undefined
    : async (url: string): Promise<void> => {
        app.addTaskLink(taskId, { url }).catch((err: unknown) => {
          toast.error({ title: translate('taskAction.failed.add'), cause: err })
        })
      }
