import type { TaskGroup } from '#common/tasks/organising.ts'

export interface GroupForm {
  name: string
  color: string | null
}

export type NameRefusal = 'empty' | 'taken'

/** Whether two names are the same group: people don't tell "Release" from "release". */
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

/** The changed fields of a group; undefined when nothing has changed. */
export function groupPatch(group: GroupForm, name: string, color: string | null): Partial<GroupForm> | undefined {
  const patch = { ...(name !== group.name && { name }), ...(color !== group.color && { color }) }
  return Object.keys(patch).length > 0 ? patch : undefined
}

/** What was typed in forms that were closed without saving; kept until the page closes. */
const groupFormDrafts = new Map<string, GroupForm>()

export const createDraftKey = (taskIds: readonly string[]): string => `create:${taskIds.toSorted().join()}`
export const editDraftKey = (groupId: string): string => `edit:${groupId}`

export const getGroupFormDraft = (key: string): GroupForm | undefined => groupFormDrafts.get(key)
export const setGroupFormDraft = (key: string, form: GroupForm): void => void groupFormDrafts.set(key, form)
export const deleteGroupFormDraft = (key: string): void => void groupFormDrafts.delete(key)
