/*
 * Decides whether an unknown value says where work starts. `kind` selects the shape to check: a
 * folder needs nothing more, a worktree must also have `startsAt`. The type is inferred from the
 * schema, so both change together.
 */
import { z } from 'zod'

export const workspaceTargetSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('folder'), baseBranch: z.string().optional() }),
  z.object({
    kind: z.literal('worktree'),
    startsAt: z.string(),
    pullRequest: z.boolean().optional(),
    headBranch: z.string().optional(),
    remote: z.string().optional(),
    forkHeadRef: z.string().optional(),
  }),
])

/** Where an automation or a tool starts work. */
export type WorkspaceTarget = z.infer<typeof workspaceTargetSchema>

export function isWorkspaceTarget(value: unknown): value is WorkspaceTarget {
  return workspaceTargetSchema.safeParse(value).success
}
