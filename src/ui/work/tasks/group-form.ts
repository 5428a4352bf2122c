import type { TaskGroup } from '#common/tasks/organising.ts'

export interface GroupForm {
  name: string
  color: string | null
}

export type NameRefusal = 'empty' | 'taken'

/** People read "Release" and "release" as one group. */
export const taskGroupNamesEqual = (one: string, other: string): boolean =>
  one.trim().toLocaleLowerCase() === other.trim().toLocaleLowerCase()

export function nameRefusal(
  text: string,
  groups: readonly Pick<TaskGroup, 'id' | 'name'>[],
  edited?: Pick<TaskGroup, 'id' | 'name'>,
): NameRefusal | undefined {
  const name = text.trim()
  if (name === '') return 'empty'
  if (name === edited?.name) return undefined
  return groups.some((group) => group.id !== edited?.id && taskGroupNamesEqual(group.name, name)) ? 'taken' : undefined
}

/** What has changed; nothing when nothing has. */
export function groupPatch(group: GroupForm, name: string, color: string | null): Partial<GroupForm> | undefined {
  const patch = { ...(name !== group.name && { name }), ...(color !== group.color && { color }) }
  return Object.keys(patch).length > 0 ? patch : undefined
}

/** Forms that were left unfinished, for as long as the page lives. */
const groupFormDrafts = new Map<string, GroupForm>()

export const createDraftKey = (taskIds: readonly string[]): string => `create:${taskIds.toSorted().join()}`
export const editDraftKey = (groupId: string): string => `edit:${groupId}`

export const getGroupFormDraft = (key: string): GroupForm | undefined => groupFormDrafts.get(key)
export const setGroupFormDraft = (key: string, form: GroupForm): void => void groupFormDrafts.set(key, form)
export const deleteGroupFormDraft = (key: string): void => void groupFormDrafts.delete(key)
