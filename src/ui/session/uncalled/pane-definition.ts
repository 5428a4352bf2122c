import type { ReactNode } from 'react'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'

export interface PaneDefinition {
  id: string
  title: PaneTitle
  /** Of its body, in pixels. */
  size?: { initial?: number; min?: number; max?: number }
  /** It gets the room that the others leave. */
  flexible?: boolean
  /** False for a pane that is defined and not shown now. */
  visible?: boolean
  /** False for a pane that is always open. */
  collapsible?: boolean
  content: ReactNode
}

export interface PaneTitle {
  icon?: IconComponent
  label: string
  detail?: ReactNode
  actions?: ReactNode
}

export interface StoredPaneState {
  expanded: boolean
  /** The last height of its body, in pixels. */
  bodySize?: number
}

export type StoredPaneStates = Readonly<Record<string, StoredPaneState>>
