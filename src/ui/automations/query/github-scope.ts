/*
 * Maps between the scope in a GitHub query model and the string keys of a picker with two groups,
 * owners and repositories. One function builds the options and the chosen keys from the model, and
 * the other turns a new list of chosen keys back into a model. Both rely on the same key form,
 * owner:acme or repo:acme/app, with a marker in place of the signed-in user's name.
 */
import type { GitHubQueryModel } from './github-query.ts'
import { isSameText } from '#common/text/compare-text.ts'

export interface ScopeOption {
  /** The group, a colon and the value. */
  key: string
  label: string
  /** Why it can't be chosen. */
  disabledReason?: string
}

export interface ScopeGroup {
  title: string
  options: ScopeOption[]
}

interface ScopeTexts {
  owners: string
  repos: string
  me: string
  covered: (owner: string) => string
  cap: string
}

interface ScopeChoices {
  /** Null while nobody is signed in at the host. */
  login: string | null
  orgs: readonly string[]
  repos: readonly { owner: string; repo: string }[]
}

/**
 * Caps the choice here, and the query validation checks against the same number.
 */
export const mostRepos = 5
/**
 * Stands for the signed-in user inside keys and is exchanged for the login when a selection is
 * applied.
 */
const ownMarker = '@me'

/**
 * Lowercased for comparison: Acme/App gives acme. Without a slash the result is empty, which
 * matches no added owner.
 */
const ownerOf = (repo: string) => repo.slice(0, Math.max(0, repo.indexOf('/'))).toLowerCase()

export function buildGitHubScopeOptions(
  { login, orgs, repos }: ScopeChoices,
  model: Pick<GitHubQueryModel, 'user' | 'orgs' | 'repos'>,
  texts: ScopeTexts,
): { groups: ScopeGroup[]; chosen: string[] } {
  const owners = [...(model.user ? [model.user] : []), ...model.orgs]
  // A repository already chosen is never disabled, or it could not be unticked at the cap.
  // Coverage by a chosen owner is reported before the cap.
  const reasonAgainst = (repo: string, owner: string): string | undefined => {
    if (model.repos.some((chosen) => isSameText(chosen, repo))) return undefined
    if (owners.some((chosen) => isSameText(chosen, owner))) return texts.covered(owner)
    return model.repos.length >= mostRepos ? texts.cap : undefined
  }
  // A user other than the login has no option in the list and so gets no chosen key.
  const isOwn = model.user !== null && login !== null && isSameText(model.user, login)
  return {
    groups: [
      {
        title: texts.owners,
        options: [
          ...(login ? [{ key: `owner:${ownMarker}`, label: texts.me }] : []),
          ...orgs.map((org) => ({ key: `owner:${org}`, label: org })),
        ],
      },
      {
        title: texts.repos,
        options: repos.map(({ owner, repo }) => {
          const name = `${owner}/${repo}`
          const disabledReason = reasonAgainst(name, owner)
          return { key: `repo:${name}`, label: name, ...(disabledReason && { disabledReason }) }
        }),
      },
    ],
    chosen: [
      ...(isOwn ? [`owner:${ownMarker}`] : []),
      ...model.orgs.map((org) => `owner:${org}`),
      ...model.repos.map((repo) => `repo:${repo}`),
    ],
  }
}

/** Choosing an owner takes the place of that owner's repositories. */
export function applyGitHubScopeSelection<Model extends Pick<GitHubQueryModel, 'user' | 'orgs' | 'repos'>>(
  model: Model,
  chosen: readonly string[],
  login: string | null,
): Model {
  const valuesOf = (group: string) =>
    chosen.filter((key) => key.startsWith(`${group}:`)).map((key) => key.slice(group.length + 1))
  const owners = valuesOf('owner')
  const user = owners.includes(ownMarker) ? login : null
  const orgs = owners.filter((owner) => owner !== ownMarker)
  // Repositories are dropped for newly added owners only. With no owners before, choosing
  // owner:acme beside repo:acme/app and repo:other/x leaves other/x.
  const before = [model.user ?? '', ...model.orgs].map((owner) => owner.toLowerCase())
  const added = [user ?? '', ...orgs]
    .map((owner) => owner.toLowerCase())
    .filter((owner) => owner && !before.includes(owner))
  return { ...model, user, orgs, repos: valuesOf('repo').filter((repo) => !added.includes(ownerOf(repo))) }
}
