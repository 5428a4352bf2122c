import type { ReactElement, ReactNode } from 'react'

/** How a tab looks where its plain name is not enough. */
export interface TabChrome {
  label?: ReactNode
  /** The colour of what the tab shows, so that both look like one piece. */
  surface?: string
  /** Stands beside the name in the list of tabs that have no room. */
  hiddenListActions?: ReactNode
  /** Puts something around the tab, such as its menu. */
  wrapTab?: (tab: ReactElement) => ReactElement
}

export interface TabDefinition {
  id: string
  name: string
  /** What it shows stays mounted while it is hidden, once it was shown. */
  keepAlive?: boolean
  /** False for a tab that is never closed. */
  closable?: boolean
  /** It can't be closed now, such as while it is closing already. */
  closeDisabled?: boolean
  chrome?: TabChrome
  content: ReactNode
}

export type TabCloseReason = 'delete-key' | 'button'

/** The tabs of several groups, left to right, as the page keeps them. */
export interface TabGroupModel {
  id: string
  activeId: string | null
  tabs: readonly { id: string; pinned: boolean }[]
}
