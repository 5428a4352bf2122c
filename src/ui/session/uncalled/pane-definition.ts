import type { ReactNode } from 'react'
import type { IconComponent } from '#ui/components/primitives/icons/icon-class.ts'

export interface PaneDefinition {
  id: string
  title: PaneTitle
  /** The height of the pane's body, in pixels. */
  size?: { initial?: number; min?: number; max?: number }
  /** The pane gets the height that the others leave. */
  flexible?: boolean
  /** False for a pane that isn't shown now. */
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
  /** The last height of the pane's body, in pixels. */
  bodySize?: number
}

export type StoredPaneStates = Readonly<Record<string, StoredPaneState>>
