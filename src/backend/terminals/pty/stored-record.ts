import { z } from 'zod'
import { terminalKinds } from '#common/terminal/records.ts'

/** Whether an agent's input line may hold text that someone typed. */
export const inputDrafts = ['clean', 'dirty', 'unknown'] as const
export type InputDraft = (typeof inputDrafts)[number]

/** Who owns a hosted terminal: an agent session whose program runs in it, or the terminal itself. */
const ownerSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('agent'), agentSessionId: z.string().min(1) }),
  z.object({ kind: z.literal('terminal'), terminalId: z.string() }),
])
export type TerminalOwner = z.infer<typeof ownerSchema>

/**
 * What a back end needs for finding a hosted terminal again. It is stored with the terminal's Orbiter. Times are ISO
 * texts.
 */
const recordSchema = z.object({
  kind: z.literal('pty'),
  terminalId: z.string(),
  worktreePath: z.string(),
  /** The worktree's id. Like `repoId`, it is empty for a terminal outside of any worktree. */
  worktreeId: z.string(),
  repoId: z.string(),
  taskId: z.string().nullable(),
  label: z.string(),
  shell: z.string(),
  createdAt: z.string(),
  lastActiveAt: z.string(),
  cols: z.int(),
  rows: z.int(),
  owner: ownerSchema,
  /** Present only when an agent session is the owner. */
  agentSessionId: z.string().optional(),
  incarnation: z.string().optional(),
  mcpToken: z.string().optional(),
  openedBySessionId: z.string().optional(),
  terminalKind: z.enum(terminalKinds).optional(),
  commandId: z.string().optional(),
  commandLine: z.string().optional(),
})
export type PersistedTerminalRecord = z.infer<typeof recordSchema>

/** What is stored for an agent program in a terminal, beside the terminal itself. */
const recoverySchema = z.object({
  /** The run to which the reports of the program's hooks belong. */
  originRunId: z.string().optional(),
  hooked: z.boolean().optional(),
  /** The conversations that existed before the program started, as long as its own isn't known. */
  identityBaseline: z.array(z.string()).optional(),
  agentVersion: z.string().optional(),
  nativeHookRunId: z.string().optional(),
  nativeHookEpoch: z.string().optional(),
  nativeHookLaunchProof: z.string().optional(),
  statusLineToken: z.string().optional(),
  inboxWake: z.boolean().optional(),
  attachHandle: z.string().optional(),
  conversationScope: z
    .string()
    .regex(/^[0-9a-f]{64}$/)
    .optional(),
  // Hints that a terminal agent rebuilds: an unusable one must not cost the terminal.
  inputDraft: z.enum(inputDrafts).optional().catch(undefined),
  inputBytes: z.int().min(0).optional().catch(undefined),
  /** The agent's mode, which the program reports only while it works. */
  modeId: z.string().optional().catch(undefined),
})
export type AgentTerminalRecovery = z.infer<typeof recoverySchema>

export type OrbiterTerminalRecord = PersistedTerminalRecord & AgentTerminalRecovery

/** Reads a stored record; undefined unless it is complete, since half a terminal can't be recovered. */
export function parseTerminalRecord(value: unknown): PersistedTerminalRecord | undefined {
  const record = recordSchema.safeParse(value).data
  if (!record) return undefined
  const { owner, agentSessionId, terminalId } = record
  if (owner.kind === 'agent') {
    if (agentSessionId !== undefined && agentSessionId !== owner.agentSessionId) return undefined
    return { ...record, agentSessionId: owner.agentSessionId }
  }
  return owner.terminalId === terminalId && agentSessionId === undefined ? record : undefined
}

export function parseOrbiterTerminalRecord(value: unknown): OrbiterTerminalRecord | undefined {
  const record = parseTerminalRecord(value)
  const recovery = recoverySchema.safeParse(value).data
  return record && recovery && { ...record, ...withoutAbsent(recovery) }
}

/** Picks the members to store out of everything that a terminal agent knows. */
export function pickAgentTerminalRecovery(state: AgentTerminalRecovery): AgentTerminalRecovery {
  const known = Object.keys(recoverySchema.shape) as (keyof AgentTerminalRecovery)[]
  const picked = Object.fromEntries(known.map((key) => [key, state[key]])) as AgentTerminalRecovery
  return withoutAbsent({ ...picked, inboxWake: state.inboxWake || undefined })
}

const withoutAbsent = (recovery: AgentTerminalRecovery): AgentTerminalRecovery =>
  Object.fromEntries(Object.entries(recovery).filter(([, value]) => value !== undefined))
