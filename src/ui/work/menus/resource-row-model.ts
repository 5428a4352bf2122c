import type { ReactNode } from 'react'

export type ResourceTone =
  | 'session'
  | 'terminal'
  | 'worktree'
  | 'folder'
  | 'file'
  | 'note'
  | 'issue'
  | 'pr'
  | 'url'
  | 'artifact'

/** How a task's resource is shown in the rail, in lists, in the switcher and on tabs. */
export interface ResourceRowModel {
  tone: ResourceTone
  icon: ReactNode
  name: string
  /** The resource asks for attention. */
  emphasis?: boolean
  meta: ReactNode
  /** The text of `meta`, when `meta` is an element. */
  metaText?: string
  tip?: { title: string; rows: readonly (ResourceTipRow | null | undefined | false)[] }
  /** Shown at the end of the row. */
  dot?: ReactNode
}

export interface ResourceTipRow {
  label?: string
  value: string
  tone?: 'warning'
}
