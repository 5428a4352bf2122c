/*
 * Turns stack resources into two shapes: a map from each pull request number to its stack, and the
 * layers of the one stack that holds a given pull request. Both go through the same filter, so a
 * stack without a base ref or a member list appears in neither. When nothing usable is left, the
 * map is empty and the layers are undefined.
 */
import type { StackResource } from '#backend/providers/clients/github/model/nodes.ts'
import type { PullRequestStack } from '#common/providers/models/pull-request.ts'

export interface StackLayers {
  id: string
  number: number
  baseRef: string
  /** The pull requests of the stack, from the bottom up. */
  layers: { number: number; headRef: string; headSha: string | undefined; merged: boolean; draft: boolean }[]
}

/** The stacks that have a base branch and pull requests. */
const usable = (stacks: readonly StackResource[]) =>
  stacks.flatMap(({ id, number, base, pull_requests: members }) =>
    base?.ref && members ? { id: String(id), number, baseRef: base.ref, members } : [],
  )

/**
 * Positions count from 1 at the bottom, so the second of three members gets size 3 and position 2.
 * If a number occurs in two stacks, the later stack wins.
 */
export function toStacksByPullRequestNumber(stacks: readonly StackResource[]): Map<number, PullRequestStack> {
  return new Map(
    usable(stacks).flatMap(({ members, ...stack }) =>
      members.map(({ number }, index) => [number, { ...stack, size: members.length, position: index + 1 }] as const),
    ),
  )
}

export function toStackLayers(stacks: readonly StackResource[], pullRequestNumber: number): StackLayers | undefined {
  const found = usable(stacks).find(({ members }) => members.some(({ number }) => number === pullRequestNumber))
  if (!found) return undefined
  const { members, ...stack } = found
  // Members without a head ref are dropped here, so there can be fewer layers than the size that
  // the map gives for the same stack.
  const layers = members.flatMap(({ number, head, merged_at, draft }) =>
    head?.ref
      ? { number, headRef: head.ref, headSha: head.sha, merged: Boolean(merged_at), draft: draft === true }
      : [],
  )
  return { ...stack, layers }
}
