import { createContext, use } from 'react'
import type { ProviderId } from '#common/providers/provider-ids.ts'
import type { ExplorerCandidate } from '../candidate.ts'
import type { LinkedFilter } from '../criteria/active-filters.ts'

/** What all lists of a panel share, so that it stays when somebody looks at another provider. */
export interface ExplorerPanel {
  kind: 'issue' | 'pr'
  /** The search as it was when nobody typed any more. */
  text: string
  /** The person goes on typing. */
  isTyping: boolean
  linked: LinkedFilter
  setLinked: (linked: LinkedFilter) => void
  /** The `linkUrlKey`s of what the task has. */
  heldKeys: ReadonlySet<string>
  pickedKeys: ReadonlySet<string>
  toggle: (candidate: ExplorerCandidate) => void
  point: (candidate: ExplorerCandidate) => void
  /** Missing where the item to which the list points is shown beside it. */
  showDetails: ((candidate: ExplorerCandidate, opener: HTMLElement) => void) | undefined
  chooseProvider: (providerId: ProviderId | undefined) => void
  providerPicked: boolean
}

export const ExplorerPanelContext = createContext<ExplorerPanel | null>(null)

export function useExplorerPanel(): ExplorerPanel {
  const panel = use(ExplorerPanelContext)
  if (!panel) throw new Error('Lists of issues and pull requests stand in a ProviderPanel')
  return panel
}
