/*
 * Gives the dialog one set of operations on resources, whether they belong to a task or are only
 * collected for one. `useAddDialogSource` turns the props into a `ResourceSource`, and
 * `useResourceActionSource` turns that into actions: requests for a task, or callbacks and a local
 * set of marks for staged resources. Both variants fit `ResourceStateCalls`, so held removals run
 * the same way over either: `removing` first, then `finalize` or `live`.
 */
import { useMemo, useState } from 'react'
import type { ResourceStateOutcome } from '#common/tasks/resource-changes.ts'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { useUpdateTaskNote } from '#ui/work/tasks/notes.ts'
import { useSetTaskLinkLabel } from '#ui/work/tasks/task-links.ts'
import {
  useFinalizeTaskResourceRemovals,
  useRenameOwnedFile,
  useRenewTaskResourceHolds,
  useSetTaskResourceState,
  useTaskResources,
  useUpdateFsResource,
} from '#ui/work/tasks/task-resources.ts'
import type { ResourceStateCalls } from './held-changes.ts'

/** What the dialog changes: a task, or what a composer has collected for one that is still to be started. */
export type ResourceSource =
  | { mode: 'task'; taskId: string }
  | {
      mode: 'collect'
      staged: readonly TaskResourceRecord[]
      onRemove: (ids: readonly string[]) => void
      onDescribe: (id: string, text: string) => void
    }

interface AddDialogProps {
  mode: 'task' | 'collect'
  taskId?: string | undefined
  collect?: {
    staged: readonly TaskResourceRecord[]
    onRemoveStaged: (ids: readonly string[]) => void
    onDescribeStaged: (id: string, text: string) => void
  }
}

export interface AddDialogSource {
  /** Nothing while the task is still to be started. */
  taskId: string | undefined
  /** The dialog works on a task that is there. */
  screen: boolean
  source: ResourceSource
}

export function useAddDialogSource({ collect, mode, taskId }: AddDialogProps): AddDialogSource {
  // Without `collect` there is nothing staged to work on, so the task variant is used even in
  // collect mode, with an empty id if none was given.
  if (mode === 'task' || !collect) return { taskId, screen: true, source: { mode: 'task', taskId: taskId ?? '' } }
  const { onDescribeStaged: onDescribe, onRemoveStaged: onRemove, staged } = collect
  return { taskId: undefined, screen: false, source: { mode: 'collect', staged, onRemove, onDescribe } }
}

/** What the person can do with the resources. Each operation rejects when it fails, and leaves telling of it to the caller. */
export interface ResourceActionSource extends ResourceStateCalls {
  taskId: string | undefined
  resources: readonly TaskResourceRecord[]
  canArchive: boolean
  canRename: boolean
  describe(id: string, text: string): Promise<unknown>
  rename(resource: TaskResourceRecord, name: string): Promise<unknown>
}

export class UnsupportedResourceActionError extends Error {
  override readonly name = 'UnsupportedResourceActionError'

  constructor(action: 'describe' | 'rename') {
    super(`This resource doesn't support "${action}".`)
  }
}

export function useResourceActionSource(source: ResourceSource): ResourceActionSource {
  // Hooks must run in the same order on every render, so the task's hooks are called in collect
  // mode too, with an empty id, and their result is left unused.
  const ofTask = useTaskActions(source.mode === 'task' ? source.taskId : '')
  // Ids of staged resources whose removal can still be undone. They live here because the staged
  // list itself belongs to the caller.
  const [marked, mark] = useState<ReadonlySet<string>>(new Set())
  return source.mode === 'task' ? ofTask : stagedResourceActions(source, marked, mark)
}

/**
 * One shared array, because a new one on each render would change `resources` and make the memo in
 * `useTaskActions` useless while there is no data.
 */
const noResources: readonly TaskResourceRecord[] = []
const quietly = { failed: null }

function useTaskActions(taskId: string): ResourceActionSource {
  const { data: resources = noResources } = useTaskResources(taskId)
  const { mutateAsync: setState } = useSetTaskResourceState(quietly)
  const { mutateAsync: renew } = useRenewTaskResourceHolds(quietly)
  const { mutateAsync: finalize } = useFinalizeTaskResourceRemovals()
  const { mutateAsync: updateFile } = useUpdateFsResource(quietly)
  const { mutateAsync: renameFile } = useRenameOwnedFile(quietly)
  const { mutateAsync: updateNote } = useUpdateTaskNote(quietly)
  const { mutateAsync: setLabel } = useSetTaskLinkLabel(quietly)
  return useMemo(
    () => ({
      taskId,
      resources,
      canArchive: true,
      canRename: true,
      setState: (ids, state) => setState({ taskId, ids, state }),
      renew: (ids) => renew({ taskId, ids }),
      finalize: (ids) => finalize({ taskId, ids }),
      async describe(id, description) {
        const file = resources.find((resource) => resource.id === id)
        // `id` is that of the binding, while the update needs the file's own `resourceId`, so the
        // file has to be in the loaded list. An unknown id is refused like a resource of another
        // kind.
        if (file?.kind !== 'file') throw new UnsupportedResourceActionError('describe')
        return updateFile({ resourceId: file.resourceId, patch: { description } })
      },
      async rename(resource, name) {
        const { id, kind } = resource
        if (kind === 'file' && resource.owned) return renameFile({ taskId, resourceId: resource.resourceId, name })
        if (kind === 'note') {
          const title = noteTitleFromName(name, resource.title)
          // An unchanged or blank title resolves to `undefined` without a request.
          // `expectedVersion` is the version of the record that was passed in, so a caller should
          // pass the current one.
          return title && updateNote({ taskId, noteId: id, title, expectedVersion: resource.version })
        }
        // Links to issues and pull requests fall through to the error below, as do files that
        // aren't owned.
        if (kind === 'link' && resource.linkKind !== 'issue' && resource.linkKind !== 'pr') {
          // A blank name takes the label away by sending null; any other name is sent untrimmed.
          return setLabel({ taskId, bindingId: id, label: name.trim() === '' ? null : name })
        }
        throw new UnsupportedResourceActionError('rename')
      },
    }),
    [taskId, resources, setState, renew, finalize, updateFile, renameFile, updateNote, setLabel],
  )
}

/** Nothing for a name that leaves the note's title as it is. */
export function noteTitleFromName(name: string, title: string | null): string | undefined {
  // For the title `Plan`, both ` Plan ` and an empty name give `undefined`, while ` Plan B ` gives
  // `Plan B`.
  const wanted = name.trim()
  return wanted === '' || wanted === title ? undefined : wanted
}

function stagedResourceActions(
  { onDescribe, onRemove, staged }: Extract<ResourceSource, { mode: 'collect' }>,
  marked: ReadonlySet<string>,
  mark: (update: (before: ReadonlySet<string>) => ReadonlySet<string>) => void,
): ResourceActionSource {
  // Works on the newest marks rather than on `marked`, so that several changes in a row don't
  // overwrite each other. `difference` and `union` return new sets, which React needs to notice
  // the change.
  const unmark = (ids: readonly string[]) => mark((before) => before.difference(new Set(ids)))
  return {
    taskId: undefined,
    resources:
      marked.size === 0
        ? staged
        : staged.map((resource) => (marked.has(resource.id) ? { ...resource, bindingState: 'removing' } : resource)),
    canArchive: false,
    canRename: false,
    // With `a` staged, `removing` for `a` and `x` marks `a`, applies it and skips `x`. The staged
    // list stays as it is; the mark only makes `a` appear as `removing` in `resources`.
    async setState(ids, state): Promise<ResourceStateOutcome> {
      const known = new Set(staged.map(({ id }) => id))
      const applied = ids.filter((id) => known.has(id))
      if (state === 'removing') mark((before) => before.union(new Set(applied)))
      if (state === 'live') unmark(applied)
      return { applied, skipped: ids.filter((id) => !known.has(id)).map((id) => ({ id, reason: 'not-found' })) }
    },
    renew: async () => {},
    // Only here does the caller lose the resources. The marks go as well, so that an id that is
    // staged again doesn't start out as `removing`.
    async finalize(ids) {
      onRemove(ids)
      unmark(ids)
    },
    async describe(id, text) {
      onDescribe(id, text)
    },
    async rename() {
      throw new UnsupportedResourceActionError('rename')
    },
  }
}
