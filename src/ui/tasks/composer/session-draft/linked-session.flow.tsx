import { useRouter } from '@tanstack/react-router'
import { useEffect, useEffectEvent } from 'react'
import { taskDrafts } from '#ui/foundation/drafts/task-drafts.ts'
import { openDraftTab } from '#ui/foundation/drafts/draft-tabs.ts'
import type { FlowProps } from '#ui/shell/frame/flows.ts'
import { previewIdOf } from '#ui/work/tasks/preview-ids.ts'
import { worktreeKeyOf } from '#ui/session/composer/drafts/start-from-draft.ts'

/** Finds the draft of a link. The same link finds the same draft, with what the person has made of it. */
async function draftIdOf(taskId: string, prompt: string): Promise<string> {
  const bytes = new TextEncoder().encode(`${taskId}\0${prompt}`)
  // Pages of an unsafe connection can't digest anything.
  const { subtle } = crypto as Partial<Crypto>
  const digest = subtle ? new Uint8Array(await subtle.digest('SHA-256', bytes)) : bytes
  return `link-${digest.slice(0, 16).toHex()}`
}

/** A link asks for a session: its prompt and place stand in a draft of the task. Only the person starts it. */
export default function LinkedSession({ session, onClose }: FlowProps['linked-session']) {
  const router = useRouter()
  const follow = useEffectEvent(async () => {
    const { taskId, worktreeId, prompt } = session
    const draftId = await draftIdOf(taskId, prompt)
    const ref = { taskId, draftId }
    await taskDrafts.ensure(ref)
    openDraftTab(taskId, draftId, worktreeId ? worktreeKeyOf(taskId, worktreeId) : 'task-folder', 'default')
    taskDrafts.update(ref, (draft) => ({ ...draft, text: draft.text || prompt }))
    onClose()
    const draft = previewIdOf({ kind: 'draft', taskId, draftId })
    await router.navigate({ to: '/task-detail/$taskId', params: { taskId }, search: { draft } })
  })
  useEffect(() => void follow(), [session])
  return null
}
