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

/** Something that a task holds, as rail, lists, switcher and tabs name it. */
export interface ResourceRowModel {
  tone: ResourceTone
  icon: ReactNode
  name: string
  /** It asks for attention. */
  emphasis?: boolean
  meta: ReactNode
  /** What `meta` says, where it is more than a text. */
  metaText?: string
  tip?: { title: string; rows: readonly (ResourceTipRow | null | undefined | false)[] }
  /** At the row's end. */
  dot?: ReactNode
}

export interface ResourceTipRow {
  label?: string
  value: string
  tone?: 'warning'
}
