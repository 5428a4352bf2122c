/** Checks the targets of batches. Each check answers the first problem, or undefined. */
import { isAzureIntegration, type IntegrationId } from '#common/providers/integration-ids.ts'
import { isPositiveInteger } from '#backend/providers/clients/core/paging.ts'
import { namesEqual } from '#backend/providers/clients/core/select-branch-pull-requests.ts'
import type { BranchCoordinate, ItemCoordinate, RepositoryCoordinate } from '../git-host/hook-types.ts'
import type { TrackerIssueTarget } from '../trackers/tracker-types.ts'
import type { Keyed } from './settled-batches.ts'

/**
 * The largest signed 32-bit integer, 2^31 - 1.
 */
const largestGitHubNumber = 2_147_483_647

const isBlank = (text: string | undefined) => !text?.trim()
const isGitHub = (id: IntegrationId) => id === 'github' || id === 'cloud-github-enterprise'

/**
 * Goes through the targets in order and stops at the first with a problem, whose earliest entry
 * wins; false and undefined mean that a check passed. A target 'a' with number 0 gives "Issue
 * batch target 'a' has number 0; expected a positive integer." All checks of a target run before
 * one is picked, so a later check can't rely on an earlier one having passed. No targets means no
 * problem.
 */
function firstProblem<Target extends Keyed>(
  subject: string,
  targets: readonly Target[],
  findProblems: (target: Target) => (string | false | undefined)[],
): string | undefined {
  for (const target of targets) {
    const problem = findProblems(target).find(Boolean)
    if (problem) return `${subject} target '${target.key}' ${problem}`
  }
  return undefined
}

/**
 * The range is compared only once the number is known to be a positive integer. With is32Bit,
 * 2147483647 passes and 2147483648 is refused; without it, both pass.
 */
function numberProblem({ number }: ItemCoordinate, is32Bit: boolean) {
  if (!isPositiveInteger(number)) return `has number ${String(number)}; expected a positive integer.`
  return (
    is32Bit &&
    number > largestGitHubNumber &&
    `has number ${number}; GitHub numbers are 32-bit and cannot exceed ${largestGitHubNumber}.`
  )
}

const repositoryProblem = ({ owner, repo }: RepositoryCoordinate) =>
  (isBlank(owner) || isBlank(repo)) && 'requires a non-empty owner and repo.'

const projectProblem = (id: IntegrationId, { project }: RepositoryCoordinate) =>
  isAzureIntegration(id) && isBlank(project) && `requires a project for '${id}'.`

/**
 * Owner and repo are checked apart, because an Azure issue needs a project instead of a repo.
 */
export const validateIssueBatchTargets = (id: IntegrationId, targets: readonly (Keyed & ItemCoordinate)[]) =>
  firstProblem('Issue batch', targets, (target) => [
    numberProblem(target, isGitHub(id)),
    isBlank(target.owner) && 'requires a non-empty owner.',
    projectProblem(id, target),
    !isAzureIntegration(id) && isBlank(target.repo) && 'requires a non-empty repo.',
  ])

/**
 * Trackers identify an issue by text, so no number is checked.
 */
export const validateTrackerIssueBatchTargets = (id: IntegrationId, targets: readonly (Keyed & TrackerIssueTarget)[]) =>
  firstProblem('Issue batch', targets, ({ resourceId, identifier, resourceUrl }) => [
    isBlank(resourceId) && 'requires a resource id.',
    isBlank(identifier) && 'requires an issue identifier.',
    id === 'jira' &&
      isBlank(resourceUrl) &&
      'requires the Jira resource URL so the result contains a browser link without resource discovery.',
  ])

/**
 * Unlike an issue, a pull request needs its repo on Azure as well, in addition to the project.
 */
export const validatePullRequestBatchTargets = (id: IntegrationId, targets: readonly (Keyed & ItemCoordinate)[]) =>
  firstProblem('Pull request batch', targets, (target) => [
    numberProblem(target, isGitHub(id)),
    repositoryProblem(target),
    projectProblem(id, target),
  ])

/**
 * Takes no integration id, so the 32-bit limit applies to every target.
 */
export const validatePullRequestActivityTargets = (targets: readonly (Keyed & ItemCoordinate)[]) =>
  firstProblem('Pull request activity', targets, (target) => [numberProblem(target, true), repositoryProblem(target)])

export const validateCheckLogTargets = (targets: readonly (Keyed & RepositoryCoordinate)[]) =>
  firstProblem('Check log', targets, (target) => [repositoryProblem(target)])

export const validatePullRequestBranchTargets = (id: IntegrationId, targets: readonly (Keyed & BranchCoordinate)[]) =>
  firstProblem('Pull request branch', targets, (target) => {
    const { owner, branch, headOwner } = target
    // A headOwner that namesEqual matches with the owner isn't a fork. The problem is worked out
    // here but listed last, so that an empty headOwner, which also differs from the owner, gets
    // its own clearer message first.
    const forkProblem = headOwner !== undefined && !namesEqual(headOwner, owner) && whyNoForks(id)
    return [
      repositoryProblem(target),
      isBlank(branch) && 'requires a non-empty branch.',
      branch !== branch.trim() && `has branch '${branch}'; a branch name can't start or end with whitespace.`,
      branch.startsWith('refs/') && `has branch '${branch}'; pass the branch's short name, without 'refs/heads/'.`,
      projectProblem(id, target),
      headOwner?.trim() === '' && 'has an empty headOwner; omit it for a branch in the base repository.',
      forkProblem && `has a headOwner other than its owner, which '${id}' can't honor: ${forkProblem}`,
    ]
  })

/**
 * Undefined means that the integration has no objection to a different headOwner, and the target
 * passes this check.
 */
function whyNoForks(id: IntegrationId): string | undefined {
  if (isAzureIntegration(id)) return "an Azure DevOps fork shares its organization, so its owner can't identify it."
  if (id !== 'bitbucket-server') return undefined
  return "Bitbucket Data Center finds a branch's pull requests only through the repository the branch lives in, and a fork's repository can't be derived from its owner."
}
