/*
 * Checks what a page sends about the repositories picked during onboarding, and hands it to the
 * repositories service, which does the work and gives the answer.
 */
import { z } from 'zod'
import { isKeyedRepoUseKey } from '#backend/onboarding/repositories/keyed-repo-use.ts'
import type { BackendServices } from '#backend/server/services.ts'
import { checked, id, optional } from './checked.ts'
import type { HandlerSet } from './handler-sets.ts'

const pick = z.object({ path: id, kind: z.enum(['repo', 'folder']).optional() })
/**
 * `add` has to be there, but may be an empty list; the folder and whether to save it can be left
 * out.
 */
const picks = z.object({ add: z.array(pick).readonly(), folder: id.optional(), saveFolder: z.boolean().optional() })
const merge = z.object({
  key: z.string().refine(isKeyedRepoUseKey, 'It names no memory of repositories'),
  repoIds: z.array(id).readonly(),
})

export const createOnboardingHandlers = ({
  onboardingRepositories: repositories,
}: Pick<BackendServices, 'onboardingRepositories'>) =>
  ({
    listOnboardingRepoCandidates: checked([optional(z.object({ folder: id.optional() }))], repositories.listCandidates),
    completeOnboardingRepos: checked([picks], repositories.complete),
    // Takes nothing from the page, so there is nothing to check.
    importOnboardingRepos: () => repositories.importPreselected(),
    rememberTrackerProjectRepos: checked([z.array(merge).readonly()], repositories.rememberTrackerProjectRepos),
  }) satisfies HandlerSet<'app'>
