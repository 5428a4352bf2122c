import type { ReactElement, ReactNode } from 'react'

/** How a tab is drawn when its name alone isn't enough. */
export interface TabChrome {
  label?: ReactNode
  /** The background colour of the tab's content, so that both look like one surface. */
  surface?: string
  /** Shown beside the name in the list of hidden tabs. */
  hiddenListActions?: ReactNode
  /** Wraps the tab, for example in its menu. */
  wrapTab?: (tab: ReactElement) => ReactElement
}

export interface TabDefinition {
  id: string
  name: string
  /** Keep the content mounted while it is hidden. */
  keepAlive?: boolean
  /** False for a tab that can never be closed. */
  closable?: boolean
  /** The tab can't be closed now, for example because it is closing already. */
  closeDisabled?: boolean
  chrome?: TabChrome
  content: ReactNode
}

export type TabCloseReason = 'delete-key' | 'button'

/** The tabs of each group from left to right, as the page stores them. */
export interface TabGroupModel {
  id: string
  activeId: string | null
  tabs: readonly { id: string; pinned: boolean }[]
}
