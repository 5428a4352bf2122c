/*
 * Turns the JSON text of a composition that was handed out earlier back into a typed value, or
 * refuses it with an input error. The text has to pass the schema first, and then the names that
 * the target shows are compared with those that the plan would make. That comparison keeps an
 * approved name and the plan from drifting apart when one of them is edited.
 */
import { z } from 'zod'
import { isFullSha } from '#common/git/revisions.ts'
import { parseJson } from '#common/json/read.ts'
import { isValidRefName } from '#backend/git/process/classify.ts'
import type { ComposeSnapshot } from './capture.ts'
import { ComposeInputError } from './compose-errors.ts'
import type { ComposePlan, ComposeSource, ComposeTarget } from './plan.ts'

/** A plan on its way through an agent, which may change it. Nothing in it can lift a safety check. */
export interface ComposePayload {
  source: ComposeSource
  /** With the name of the new branch, or the names, for whoever approves it. */
  target: ComposeTarget & { name?: string }
  plan: ComposePlan
  snapshot: ComposeSnapshot
  /** Files and folders that are not part of it. */
  exclude?: string[]
  /** Only these commits of the plan. */
  applyCommitIds?: string[]
}

const sha = z.string().refine(isFullSha)
const branchName = z.string().refine(isValidRefName)
/**
 * Also used for excluded paths and commit ids, where an empty string would name nothing.
 */
const id = z.string().min(1)
const index = z.int().min(0)
const layers = z.object({ includeStaged: z.boolean(), includeUnstaged: z.boolean(), includeUntracked: z.boolean() })

/**
 * Keys that are not listed are dropped from the result. A rewrite-range target is not among the
 * accepted ones, although the type of the target knows it. Lists that must hold something, such as
 * a commit's hunks, are refused when empty.
 */
const payloadSchema = z.object({
  source: z.discriminatedUnion('type', [
    z.object({ type: z.literal('workdir'), stagedOnly: z.boolean(), noUntracked: z.boolean() }),
    z.object({ type: z.literal('branch'), name: branchName, mergeTarget: branchName }),
    z.object({
      type: z.literal('commit-range'),
      branch: branchName,
      from: sha,
      to: sha,
      includeWorkdir: layers.partial().optional(),
    }),
  ]),
  target: z.discriminatedUnion('type', [
    z.object({ type: z.literal('head') }),
    z.object({ type: z.literal('branch'), preserveOriginal: z.boolean(), name: z.string().optional() }),
    z.object({ type: z.literal('auto') }),
  ]),
  plan: z.object({
    branches: z
      .array(
        z.object({
          id,
          name: z.string(),
          title: z.string(),
          description: z.string(),
          commits: z
            .array(
              z.object({ id, message: z.string().min(1), explanation: z.string(), hunkIndices: z.array(index).min(1) }),
            )
            .min(1),
          partitions: z
            .array(z.object({ branchName, title: z.string(), description: z.string(), commitIds: z.array(id).min(1) }))
            .optional(),
        }),
      )
      .min(1),
  }),
  snapshot: z.object({
    headSha: sha,
    headBranch: z.string().nullable().optional(),
    branchSha: sha.optional(),
    baseSha: sha,
    diffHash: z.string(),
    sourceHashes: z.object({ staged: z.string(), unstaged: z.string(), untracked: z.string() }).partial().optional(),
  }),
  exclude: z.array(id).optional(),
  applyCommitIds: z.array(id).optional(),
})

export function readPayload(text: string): ComposePayload {
  const { data, success } = payloadSchema.safeParse(parseJson(text))
  if (!success)
    throw new ComposeInputError('That is no composition that can be applied. Pass the applyPayload as it was given.')
  // Only a branch target carries names to compare. One without a name is refused too, because the
  // plan side is always a string and never equals undefined.
  const namedInPlan = namesOfPlan(data.plan)
  if (data.target.type === 'branch' && data.target.name !== namedInPlan)
    throw new ComposeInputError(
      'The plan makes other branches than its target names. Pass the applyPayload as it was given.',
    )
  return data
}

/**
 * A stack counts by its parts, not by its branch: one branch split into a-1 and a-2, followed by
 * an unsplit b, gives "a-1, a-2, b". Target names must be joined in the same order and with the
 * same separator, as they are compared as one string.
 */
export const namesOfPlan = ({ branches }: ComposePlan): string =>
  branches.flatMap(({ name, partitions }) => partitions?.map((partition) => partition.branchName) ?? [name]).join(', ')
