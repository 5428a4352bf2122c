/*
 * Keeps whether the name of a resource is being edited, and saves the new one. Editing begins with
 * the rename key, with `start` or with a request for the resource's id; the view then shows an
 * editor that calls `save` and, when it is done, `end`. A failed save is told in a toast, in the
 * words of `renameRefusalText` where the reason is a known one, and then thrown on to the editor.
 */
import { useState, type KeyboardEvent } from 'react'
import { recordOf } from '#common/json/read.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import type { PlainMessageKey } from '#contract/messages/english.ts'
import type { Translator } from '#contract/messages/translator.ts'
import { errorMessage } from '#common/text/error-message.ts'
import { isRenameKey } from '#ui/components/primitives/hotkeys/rename-key.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { useTranslation } from '#ui/foundation/settings/locale.tsx'
import { useResourceActionSource } from '#ui/providers/add-dialog/resource-actions.ts'
import { isQuiet } from '#ui/work/agents/error-kinds.ts'
import { useRenameRequests } from './rename-requests.ts'

/** A task's prompt, and what has its name elsewhere, can't be renamed from the task. */
export function canRenameResource(resource: TaskResourceRecord): boolean {
  if (resource.kind === 'file') return resource.owned
  if (resource.kind === 'note') return resource.origin !== 'prompt'
  // Worktrees and folders end up here as well, and give false.
  return resource.kind === 'link' && resource.linkKind !== 'issue' && resource.linkKind !== 'pr'
}

/**
 * The keys are the reasons as the error's data spells them. A reason that isn't listed leaves the
 * toast with the error's own message.
 */
const refusals: Readonly<Record<string, PlainMessageKey>> = {
  empty: 'taskDetail.resource.renameRefused.empty',
  separator: 'taskDetail.resource.renameRefused.separator',
  reserved: 'taskDetail.resource.renameRefused.reserved',
  collision: 'taskDetail.resource.renameRefused.collision',
  missing: 'taskDetail.resource.renameRefused.missing',
  'too-long': 'taskDetail.resource.renameRefused.too-long',
}

/** Why the back end refused a name; null for any other error. */
export function renameRefusalText(error: unknown, t: Translator): string | null {
  const { code, data } = recordOf(error) ?? {}
  const reason = code === 'owned_file_rename_refused' ? recordOf(data)?.reason : undefined
  // The reason is untyped data, so it must prove to be a string first. `hasOwn` keeps a reason
  // such as `toString` from finding a member that each object inherits.
  const text = typeof reason === 'string' && Object.hasOwn(refusals, reason) ? refusals[reason] : undefined
  return text ? t(text) : null
}

export interface ResourceRename {
  canRename: boolean
  renaming: boolean
  start: () => void
  /** Rejects when it fails, once the person was told. */
  save: (name: string) => Promise<void>
  end: () => void
  onKeyDown: (event: KeyboardEvent) => void
}

interface RenameOptions {
  /** Whether the view takes what menus and tabs ask for. */
  listenForRequests?: boolean
}

export function useResourceRename(
  taskId: string,
  resource: TaskResourceRecord | undefined,
  { listenForRequests = true }: RenameOptions = {},
): ResourceRename {
  const t = useTranslation()
  const actions = useResourceActionSource({ mode: 'task', taskId })
  const [renaming, setRenaming] = useState(false)
  const canRename = resource !== undefined && canRenameResource(resource)
  // For a resource that can't be renamed this sets false, so callers needn't check before they
  // call it.
  const start = () => setRenaming(canRename)
  useRenameRequests(resource?.id ?? '', canRename && listenForRequests, start)
  // `renaming` is joined with `canRename` on each render, so the editor goes away if the resource
  // stops being renamable while its name is edited.
  return {
    canRename,
    renaming: renaming && canRename,
    start,
    end: () => setRenaming(false),
    async save(name) {
      if (!resource) return
      try {
        await actions.rename(resource, name)
      } catch (err) {
        if (!isQuiet(err)) {
          const message = renameRefusalText(err, t) ?? errorMessage(err)
          toast.error({ title: t('taskAction.failed.rename'), message, cause: err })
        }
        // Thrown even when a quiet error brought no toast; otherwise the editor would take the
        // name as saved.
        throw err
      }
    },
    onKeyDown(event) {
      // Other keys pass untouched. The browser's own action is prevented only when a rename really
      // starts.
      if (!canRename || !isRenameKey(event)) return
      event.preventDefault()
      start()
    },
  }
}
