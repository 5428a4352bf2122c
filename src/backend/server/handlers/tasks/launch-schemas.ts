/*
 * Describes with zod what a page may send to launch a task or to expand an existing one by a
 * repository. The strategy of a repository entry decides which further fields it needs, and both
 * inputs build on the same agent fields. Zod drops members that a schema doesn't name, so a new
 * field reaches the launch only once it is added here.
 */
import { z } from 'zod'
import { promptAttachments } from '../agent/prompt-arguments.ts'
import { launchOverrides, sessionPreset } from '../agent/pick-arguments.ts'
import { id } from '../checked.ts'

/**
 * With nullable added, a field may be a string, null or absent. An empty string passes too.
 */
const text = z.string().optional()
const headRepo = z.object({ owner: z.string(), cloneHttps: text.nullable(), cloneSsh: text.nullable() }).nullish()
/**
 * Because of partial, even an empty object passes, but of the fields that are given only
 * headBranch may be null.
 */
const prSnapshot = z
  .object({
    capturedAt: z.number(),
    captureId: z.string(),
    identifier: z.string(),
    title: z.string(),
    state: z.string(),
    draft: z.boolean(),
    merged: z.boolean(),
    headBranch: z.string().nullable(),
    authoredByMe: z.boolean(),
  })
  .partial()

/**
 * The const type parameter keeps the strategy as a literal type, by which the union tells its
 * members apart. The own fields come last, so one with the name of a shared field would replace
 * it.
 */
const place = <const Strategy extends string, Fields extends z.ZodRawShape>(strategy: Strategy, fields: Fields) =>
  z.object({
    strategy: z.literal(strategy),
    repoId: id,
    repoPath: z.string(),
    prUrl: text,
    prProviderId: text,
    prSnapshot: prSnapshot.optional(),
    ...fields,
  })

/**
 * These are bare fields and not a schema, so that both strategies for a new branch can spread
 * them.
 */
const newBranch = {
  baseBranch: text,
  baseRefOverride: z.literal('local').optional(),
  forkedFrom: z.literal('current').optional(),
  branchName: text,
}

/**
 * Only the shape of the named strategy is tried: "branch" without a branch fails, "direct" with
 * one loses it, and an unknown strategy is refused.
 */
export const repoConfig = z.discriminatedUnion('strategy', [
  place('direct', {}),
  place('main', {}),
  place('branch', { branch: z.string() }),
  place('branch-in-place', { branch: z.string() }),
  place('new-branch', { ...newBranch, upstreamRemote: text }),
  place('new-branch-in-place', newBranch),
  place('pr-branch', { branch: id, headRepo, baseBranch: text }),
  place('existing-worktree', { worktreeId: id }),
  place('replace-worktree', { worktreeId: id, branch: id, snapshotId: id, headRepo, baseBranch: text }),
])

const link = z.object({
  url: z.string(),
  kind: z.enum(['issue', 'pr', 'url', 'artifact']).optional(),
  providerId: text.nullable(),
  identifier: text.nullable(),
  title: text.nullable(),
})

/**
 * All fields are optional, so a launch that names no agent is valid.
 */
const launchAgent = z.object({
  adapterId: text,
  accountId: text.nullable(),
  overrides: launchOverrides.optional(),
  preset: sessionPreset.optional(),
  prompt: text,
  attachments: promptAttachments.optional(),
  startedFrom: z.object({ surface: z.string(), startedIn: text, segment: text.nullable() }).optional(),
})

export const expandInput = launchAgent.extend({ taskId: id, repoConfig })

/** What a page may ask of a launch. All other members are dropped. */
export const launchInput = launchAgent.extend({
  taskId: id.optional(),
  repos: z.array(repoConfig),
  strategy: z.enum(['acp', 'terminal']).optional(),
  trigger: text,
  mode: text,
  issueLink: link.optional(),
  links: z.array(link).optional(),
  fileResourceIds: z.array(id).optional(),
  stagedFiles: z.array(promptAttachments.element.extend({ description: text })).optional(),
  draftPrompt: text,
  draftAttachments: promptAttachments.optional(),
  taskName: text,
  taskNameContext: z.object({ source: text, text, resourceLabels: z.array(z.string()).optional() }).optional(),
  projectId: id.nullish(),
  homeMode: text,
  source: z.object({ sessionId: id }).optional(),
  connectionTransport: z.unknown().optional(),
})
