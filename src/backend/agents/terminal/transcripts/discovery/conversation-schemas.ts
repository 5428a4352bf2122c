/*
 * Checks the identity of a stored conversation, and the larger request to resume one, when they
 * arrive as untyped values. A value that does not fit ends as an invalid request that asks for a
 * refresh.
 */
import { z } from 'zod'
import { invalidRequest } from '#common/server/coded-error.ts'

const name = z.string().min(1)
const copy = { store: name, family: name }

/**
 * A null account and an absent one both pass here, but they differ later: a preview from an agent
 * with stores refuses the absent one.
 */
export const conversationIdentitySchema = z.object({
  adapterId: name,
  sessionId: name,
  cwd: name,
  accountId: z.string().nullish(),
  conversationScope: z.string().optional(),
  resumeSource: z
    .discriminatedUnion('version', [
      z.object({ version: z.literal(1), ...copy }),
      z.object({ version: z.literal(2), ...copy, filePath: name }),
    ])
    .optional(),
})

export const discoveredResumeSchema = conversationIdentitySchema.extend({
  taskId: z.string().nullish(),
  worktreeId: z.string().optional(),
  repoId: z.string().optional(),
  startedFrom: z.unknown().optional(),
})

export function parseDiscoveredResume(value: unknown) {
  const { data } = discoveredResumeSchema.safeParse(value)
  if (!data) throw invalidRequest('The selected stored conversation is incomplete. Refresh the session list.')
  // Holds just the keys of the schema, since zod strips unknown ones from objects.
  return data
}
