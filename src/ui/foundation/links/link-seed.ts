/*
 * Turns a resolved `task-new` link into the seed for the launcher. Ids from the link are looked up
 * in the lists that the caller passes, and each optional part is spread in only when its source is
 * there, so an absent part leaves no key behind.
 */
import type { ResolutionOf } from '#common/links/deep-link.ts'
import type { PromptPreset } from '#contract/prompts/presets.ts'
import type { LauncherSeed } from '../launcher/launcher-seed.ts'
import { launchStrategyFromParams, type BranchChoice } from './launch-strategy.ts'

export interface SeedLists {
  repos: readonly { id: string; path: string }[]
  actions: readonly PromptPreset[]
}

/** What a link starts gets a worktree of its own, and never the person's checkout. */
const linkedBranchChoice: BranchChoice = { strategy: 'new-branch', branch: null, worktree: true, branchName: '' }

export function launcherSeedFromDeepLink(resolved: ResolutionOf<'task-new'>, lists: SeedLists): LauncherSeed {
  const { link, repo, repoIsItemRepo, actionId, prompt, start } = resolved
  // A known repo that `lists.repos` lacks gives undefined, and the seed then has neither `repos`
  // nor `pendingClones`, since clones come only from the `unknown` status.
  const known = repo.status === 'known' ? lists.repos.find(({ id }) => id === repo.repoId) : undefined
  const action = lists.actions.find(({ id }) => id === actionId)
  // Shared by `links`, which adds the kind, and `prHeadLookup`, which needs a `pr` link of the
  // same repo.
  const item = link && { url: link.url, providerId: link.provider, identifier: link.identifier }
  return {
    ...(item && { links: [{ ...item, kind: link.kind }] }),
    ...(known && { repos: [launchStrategyFromParams(known.id, known.path, linkedBranchChoice)] }),
    ...(repo.status === 'unknown' &&
      repo.url && { pendingClones: [{ url: repo.url, owner: repo.owner, name: repo.name }] }),
    ...(repoIsItemRepo && link?.kind === 'pr' && { prHeadLookup: item }),
    ...(action && { action: { id: action.id, name: action.title, prompt: action.content } }),
    ...(prompt && { prompt }),
    ...(start && { autoStart: true }),
  }
}
