/*
 * Decides which connections answer a request and merges the counts they give. Routing matters for
 * self-hosted providers, where a repository lives on one installation; for other providers each
 * connection gets the whole scope. Counts are added key by key, and a number that one connection
 * failed to give makes the total unknown instead of too low.
 */
import { isSelfHostedProvider } from '#common/providers/provider-ids.ts'
import type { ScopeCount } from '#common/providers/read-answers.ts'
import type { SearchScope } from '#common/providers/read-requests.ts'
import { servesInstallation, type ConnectionTarget } from '../backend/read-targets.ts'

/** A connection, and the part of a scope for which it is asked. */
export interface Route<Scope> {
  target: ConnectionTarget
  scope: Scope
}

/** Divides a scope among the connections of one provider. Undefined when some part of it belongs to no connection. */
export function routeScope<Scope extends SearchScope<unknown>>(
  targets: readonly ConnectionTarget[],
  scope: Scope,
): Route<Scope>[] | undefined {
  const everywhere = targets.map((target) => ({ target, scope }))
  // The first target speaks for all, so the targets must belong to one provider.
  if (!isSelfHostedProvider(targets[0]?.providerId)) return everywhere
  // Without a named installation, the choice is clear only if there is a single connection.
  const find = (installation: string | undefined) =>
    installation
      ? targets.find((target) => servesInstallation(target, installation))
      : targets.length === 1
        ? targets[0]
        : undefined
  const { repos = [], org, installation } = scope
  // An installation, or an owner without repositories, ties the whole scope to one connection. A
  // repository that names another installation makes the scope unroutable.
  if (installation || (org && repos.length === 0)) {
    const target = find(installation)
    const isElsewhere = repos.some((repository) => repository.installation && find(repository.installation) !== target)
    return target && !isElsewhere ? [{ target, scope }] : undefined
  }
  if (repos.length === 0) return everywhere
  const byTarget = Map.groupBy(repos, (repository) => find(repository.installation))
  // One homeless repository rejects the whole scope, because a partial answer would look complete.
  if (byTarget.has(undefined)) return undefined
  return targets.flatMap((target) =>
    byTarget.has(target) ? [{ target, scope: { ...scope, repos: byTarget.get(target) } }] : [],
  )
}

/**
 * One undefined value makes the sum undefined.
 */
const sum = (values: (number | undefined)[]) =>
  values.includes(undefined) ? undefined : values.reduce<number>((total, value = 0) => total + value, 0)

/** Adds up the counts of several connections, each with the keys for which it was asked. Other keys count 0 there. */
export function sumCounts(
  connections: readonly { keys: readonly string[]; counts: readonly ScopeCount[] }[],
): ScopeCount[] {
  const keys = new Set(connections.flatMap(({ counts }) => counts.map(({ key }) => key)))
  return [...keys].map((key) => {
    // A key that was asked for but not answered stays unknown; one that was never asked for here
    // adds 0.
    const parts = connections.map(
      (own): Partial<ScopeCount> =>
        own.counts.find((count) => count.key === key) ?? (own.keys.includes(key) ? {} : { count: 0 }),
    )
    const count = sum(parts.map((part) => part.count))
    const exceedsProviderLimit = parts.some((part) => part.exceedsProviderLimit)
    // Connections below their limit add their full count: 1500 with a limit of 1000, plus 20,
    // gives a count of 1520 and a limit of 1020.
    const providerLimit = exceedsProviderLimit
      ? sum(parts.map((part) => (part.exceedsProviderLimit ? part.providerLimit : part.count)))
      : undefined
    return {
      key,
      ...(count !== undefined && { count }),
      exceedsProviderLimit,
      ...(providerLimit !== undefined && { providerLimit }),
    }
  })
}
