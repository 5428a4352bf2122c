import { cleanBranchName } from '#common/git/clean-branch-name.ts'
import { findBranchInWayOfPrefix } from '#common/repositories/branch-prefix.ts'
import type { RepoConfig } from '#common/tasks/repo-config.ts'
import { textOf } from '#common/json/read.ts'
import { workSettings } from '#contract/settings/values.ts'
import { isValidRefName } from '#backend/git/process/classify.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import { placeholderTaskName } from '../naming/prompt-name.ts'
import { TaskRequestRefusal } from '../service/task-errors.ts'
import { findRepo } from '../service/task-parts.ts'

const maxSlugLength = 40
const maxAnswerLength = 80
const refMembers = ['branch', 'branchName', 'baseBranch', 'upstreamRemote'] as const

/** Checks a name from a page, agent or event, before it reaches git or a refspec. This is the only such check. */
export function checkBranchName(name: string): void {
  if (isValidRefName(name)) return
  throw new TaskRequestRefusal(`${JSON.stringify(name)} is not a name that git accepts for a branch. Pick another.`)
}

export function checkBranchNames(config: RepoConfig): void {
  const names: { repoId: string } & Partial<Record<(typeof refMembers)[number], string>> = config
  for (const member of refMembers) if (names[member]) checkBranchName(names[member])
}

/** The words of a text in lower case, joined by dashes. Empty for a text without letters or digits. */
export function branchSlug(text: string): string {
  const plain = text.normalize('NFKD').replace(/(?<=[a-z])\p{M}+|['’]/giu, '')
  const [first = '', ...others] =
    plain
      .normalize('NFC')
      .toLowerCase()
      .match(/[\p{L}\p{M}\p{N}]+/gu) ?? []
  let slug = Array.from(first).slice(0, maxSlugLength).join('')
  for (const word of others) {
    if (slug.length + 1 + word.length > maxSlugLength) break
    slug += `-${word}`
  }
  return slug
}

export const branchPrefixOf = (db: AppDatabase, repoId: string | undefined): string =>
  (repoId ? findRepo(db, repoId)?.branchPrefix : undefined) ??
  textOf(db.getSettingParsed(workSettings['tasks.branch-prefix'].key)) ??
  ''

/** Writes the key of an issue in capitals, because some trackers find a branch only by a key such as `SHOP-7`. */
function withCapitalKey(name: string, identifier: string): string {
  if (!/^[A-Z][A-Z\d]*-\d+$/.test(identifier)) return name
  return name.replace(new RegExp(String.raw`(?<![a-z\d])${identifier}(?!\d)`, 'i'), identifier)
}

/**
 * Makes a branch name of a title. It begins with the `identifier` of an issue or pull request, by which trackers find
 * the branch.
 */
export function generateBranchName(
  db: AppDatabase,
  task: { id: string; name: string },
  repoId: string | undefined,
  identifier = '',
): string {
  const ofName = task.name === placeholderTaskName ? '' : branchSlug(task.name)
  const ofItem = branchSlug(identifier)
  const named = ofItem && !`-${ofName}-`.includes(`-${ofItem}-`) ? branchSlug(`${ofItem} ${ofName}`) : ofName
  const slug = withCapitalKey(named, identifier) || `task-${branchSlug(task.id).slice(0, 8)}`
  const prefixed = branchPrefixOf(db, repoId) + slug
  return isValidRefName(prefixed) ? prefixed : slug
}

/**
 * Checks the name that a model has suggested by the repository's conventions, and adds the person's own prefix and the
 * `identifier`. Undefined when it isn't a valid name.
 */
export function conventionalBranchName(
  db: AppDatabase,
  answer: string,
  repoId: string | undefined,
  identifier = '',
): string | undefined {
  const name = cleanBranchName(answer)
  if (name === '' || name.length > maxAnswerLength) return undefined
  const ownPrefix = branchPrefixOf(db, repoId)
  const at = name.lastIndexOf('/') + 1
  const ofItem = branchSlug(identifier)
  const named = ofItem && !branchSlug(name).includes(ofItem) ? `${name.slice(0, at)}${ofItem}-${name.slice(at)}` : name
  const prefixed = withCapitalKey(named.startsWith(ownPrefix) ? named : ownPrefix + named, identifier)
  return isValidRefName(prefixed) ? prefixed : undefined
}

const withFoldersAbove = (branch: string): string[] =>
  branch.split('/').map((_name, at, names) => names.slice(0, at + 1).join('/'))

/**
 * Changes a name until no branch is in its way. Git can't have both `fix` and `fix/cart`, and on most disks not both
 * `fix` and `Fix`.
 */
export function uniqueBranchName(wanted: string, existing: readonly string[]): string {
  const taken = existing.map((name) => name.toLowerCase())
  const stem = findBranchInWayOfPrefix(taken, wanted.toLowerCase()) ? wanted.replaceAll('/', '-') : wanted
  // An automation may have had a thousand branches of one name.
  const inUse = new Set(taken.flatMap(withFoldersAbove))
  let name = stem
  for (let number = 2; inUse.has(name.toLowerCase()); number++) name = `${stem}-${number}`
  return name
}
