import { useState } from 'react'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import {
  anyRepository,
  needsConfirmation,
  scopeConnectionKey,
  type RepoScope,
  type SelectionIdentity,
} from './repo-scope.ts'

interface ChosenScope {
  repoScope: RepoScope
  selectionIdentity: SelectionIdentity | undefined
}

export interface RepoScopeState extends ChosenScope {
  /** The connection has changed since the repositories were chosen. */
  needsConfirmation: boolean
  /** Also confirms the same repositories for the connection that is there now. */
  setRepoScope: (scope: RepoScope) => ChosenScope | undefined
}

/** Where a provider is searched. Nothing can be chosen while it isn't connected. */
export function useRepoScope(provider: ProviderSummary, initial: ChosenScope | undefined): RepoScopeState {
  const [chosen, choose] = useState<ChosenScope>(initial ?? { repoScope: anyRepository, selectionIdentity: undefined })
  const { repoScope, selectionIdentity } = chosen
  return {
    ...chosen,
    needsConfirmation: needsConfirmation(repoScope, selectionIdentity, provider),
    setRepoScope(scope) {
      if (!provider.connected) return undefined
      const connectionKey = scope.mode === 'custom' ? scopeConnectionKey(scope, provider) : undefined
      const next = {
        repoScope: scope,
        selectionIdentity: connectionKey ? { providerId: provider.id, connectionKey } : undefined,
      }
      choose(next)
      return next
    },
  }
}
