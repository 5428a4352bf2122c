import type { JsonRecord } from '#common/json/read.ts'

export type OrderAnchor = { after: string } | { before: string }

export const anchorIdOf = (anchor: OrderAnchor): string => ('after' in anchor ? anchor.after : anchor.before)

/** Tasks that the user keeps together. */
export interface TaskGroup {
  id: string
  name: string
  color: string | null
  archived: boolean
}

export const taskGroupColors = [
  'grey',
  'blue',
  'pink',
  'yellow',
  'green',
  'purple',
  'cyan',
  'orange',
  'teal',
  'indigo',
  'brown',
  'red',
] as const

/** A group of repositories that tasks can belong to. */
export interface Project {
  id: string
  name: string
  createdAt: string
  /** The project's repositories, in the order in which they joined. */
  repos: { id: string }[]
}

/** A tab of the dashboard. What its state and icon mean, the pages know. */
export interface DashboardView {
  id: string
  type: 'tasks' | 'todo'
  name: string
  state: JsonRecord
  icon: unknown
}

export interface DashboardViewPatch extends Partial<Pick<DashboardView, 'name' | 'state' | 'icon'>> {
  /** What changes of the state (`layChanges`). A window that sent all of it would take back what others change meanwhile. */
  stateChanges?: JsonRecord
}

export interface NewDashboardView extends Omit<DashboardView, 'id' | 'icon'> {
  icon?: unknown
  /** The view whose order of tasks it starts with. */
  duplicateOf?: string
  /** The view after which it goes; at the end without one. */
  afterId?: string
}

/** Starter views by a key that names them for good. */
export type DashboardViewSeeds = Record<string, { name: string; state: JsonRecord; icon?: unknown }>

/** Order keys by task id. */
export type TaskOrderKeys = Record<string, string>
