import { useState } from 'react'
import type { ProviderSummary } from '#common/providers/provider-summary.ts'
import { useRepositoryHostMatches } from '#ui/providers/data/repository-matches.ts'
import {
  anyRepository,
  localRepositories,
  needsConfirmation,
  scopeConnectionKey,
  type RepoScope,
  type SelectionIdentity,
} from './repo-scope.ts'
import { repositoryKey, type NamedRepository } from './repository-key.ts'

interface ChosenScope {
  repoScope: RepoScope
  selectionIdentity: SelectionIdentity | undefined
}

export interface RepoScopeState extends ChosenScope {
  /** The provider's repositories that are on this machine. */
  local: readonly NamedRepository[]
  /** The connection has changed since the repositories were chosen. */
  needsConfirmation: boolean
  /** Changes the scope. The same repositories are thereby confirmed for the connection that is there now. */
  setRepoScope: (scope: RepoScope) => ChosenScope | undefined
}

export const scopeOfMachine = (local: readonly NamedRepository[]): RepoScope => ({
  mode: 'orvane',
  repos: new Set(local.map(repositoryKey)),
})

/** Where a provider is searched. Nothing can be chosen while it isn't connected. */
export function useRepoScope(provider: ProviderSummary, initial: ChosenScope | undefined): RepoScopeState {
  const [chosen, choose] = useState<ChosenScope>(initial ?? { repoScope: anyRepository, selectionIdentity: undefined })
  const { selectionIdentity } = chosen
  const local = useRepositoryHostMatches().data.flatMap(({ remotes }) => localRepositories(remotes, provider))
  // Others may have come since somebody chose all that are on this machine.
  const isOfMachine = chosen.repoScope.mode === 'orvane' && local.length > 0
  const repoScope = isOfMachine ? scopeOfMachine(local) : chosen.repoScope
  return {
    repoScope,
    selectionIdentity,
    local,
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
