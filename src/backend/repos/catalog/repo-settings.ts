/*
 * Checks a patch to a repository's settings, cleans it and writes it to the database. The returned
 * function first refuses bad sync values, then looks up the row, then compares the new names with
 * those of all repositories and folders. Every check throws before the write, so a refused patch
 * changes nothing.
 */
import type { RepoPatch, RepoRecord } from '#common/repositories/catalog.ts'
import { findAliasCollision, repoDisplayNames } from '#common/repositories/display-names.ts'
import { invalidRequest } from '#common/server/coded-error.ts'
import type { CatalogParts } from './catalog-parts.ts'

/** Trimmed, without empty ones, and each once whatever its case. */
function normalizeAliases(aliases: readonly string[]): string[] {
  const trimmed = aliases.map((alias) => alias.trim()).filter(Boolean)
  // The first spelling wins and order is kept: `[' Shop', 'api', 'shop', '']` becomes `['Shop',
  // 'api']`.
  return [...Map.groupBy(trimmed, (alias) => alias.toLowerCase()).values()].map(([first]) => first!)
}

/** Changes a repository, for pages and agents alike. It answers nothing when there is no such repository. */
export function createRepoSettingsUpdater({ db, telemetry }: Pick<CatalogParts, 'db' | 'telemetry'>) {
  /** Agents name repositories, so no name may mean two. */
  function checkNames(repos: RepoRecord[], id: string, aliases: string[], customName: string | undefined): void {
    // A colon would make it read as a typed id.
    const typed = aliases.find((alias) => alias.includes(':'))
    if (typed) throw invalidRequest(`Aliases can't contain a colon: ${typed}.`)
    const folders = db.listFsResources().filter(({ kind }) => kind === 'folder')
    const collision = findAliasCollision(repos, id, aliases, folders)
    if (collision) throw invalidRequest(`Alias ${collision.alias} is already used by ${collision.repoName}.`)
    // Without a custom name this compares with undefined, so no alias matches.
    const isCustomName = (alias: string) => alias.toLowerCase() === customName?.toLowerCase()
    const owner = repos.find((repo) => repo.id !== id && repo.aliases.some(isCustomName))
    if (owner) throw invalidRequest(`${customName} is already an alias of ${repoDisplayNames(repos).get(owner.id)}.`)
  }

  return (id: string, patch: RepoPatch): RepoRecord | undefined => {
    const { syncMethod, syncPush, branchPrefix } = patch
    // Null passes as well as undefined; only another value is refused.
    if (syncMethod != null && syncMethod !== 'rebase' && syncMethod !== 'merge') {
      throw invalidRequest('Invalid repository sync method.')
    }
    if (syncPush !== undefined && typeof syncPush !== 'boolean') {
      throw invalidRequest('Invalid repository sync push setting.')
    }
    const repos = db.getRepos()
    const before = repos.find((repo) => repo.id === id)
    if (!before) return undefined
    const aliases = patch.aliases && normalizeAliases(patch.aliases)
    checkNames(repos, id, aliases ?? [], patch.customName?.trim())

    // A key is added only when the patch has a value for it, so absent aliases don't overwrite the
    // stored ones, while an empty list does. A null prefix stays null through `...patch`.
    const cleaned = { ...(aliases && { aliases }), ...(branchPrefix != null && { branchPrefix: branchPrefix.trim() }) }
    const repo = db.updateRepo(id, { ...patch, ...cleaned }) ?? before
    // Runs even if the repository was untrusted already, whereas the event below needs a real
    // change against `before`.
    if (patch.trusted === false) db.forgetTrustedForks(id)
    if (repo.trusted !== before.trusted) telemetry?.track('repoTrustChanged', { kind: 'repo', trusted: repo.trusted })
    return repo
  }
}
