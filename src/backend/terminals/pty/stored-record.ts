import { z } from 'zod'
import { terminalKinds } from '#common/terminal/records.ts'

/** Whether an agent's input line may hold text that someone typed. */
export const inputDrafts = ['clean', 'dirty', 'unknown'] as const
export type InputDraft = (typeof inputDrafts)[number]

/** Who keeps a hosted terminal: an agent session whose program runs in it, or the terminal itself. */
const ownerSchema = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('agent'), agentSessionId: z.string().min(1) }),
  z.object({ kind: z.literal('terminal'), terminalId: z.string() }),
])
export type TerminalOwner = z.infer<typeof ownerSchema>

/** What a back end needs to find a hosted terminal again; stored with its Orbiter. Times are ISO texts. */
const recordSchema = z.object({
  kind: z.literal('pty'),
  terminalId: z.string(),
  worktreePath: z.string(),
  /** Empty, like `repoId`, for a terminal outside any worktree. */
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
  /** Only with an agent as owner. */
  agentSessionId: z.string().optional(),
  incarnation: z.string().optional(),
  mcpToken: z.string().optional(),
  openedBySessionId: z.string().optional(),
  terminalKind: z.enum(terminalKinds).optional(),
  commandId: z.string().optional(),
  commandLine: z.string().optional(),
})
export type PersistedTerminalRecord = z.infer<typeof recordSchema>

/** What an agent program in a terminal needs beside the terminal itself. */
const recoverySchema = z.object({
  /** What the program's hooks say of the run that they belong to. */
  originRunId: z.string().optional(),
  hooked: z.boolean().optional(),
  /** The conversations that the program listed before its start, while its own is not known. */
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
  /** In which the program runs. It tells that only as it works. */
  modeId: z.string().optional().catch(undefined),
})
export type AgentTerminalRecovery = z.infer<typeof recoverySchema>

export type OrbiterTerminalRecord = PersistedTerminalRecord & AgentTerminalRecovery

/** Undefined for anything that isn't a whole record: half a terminal can't be recovered. */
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

/** What to store with the record, out of everything that a terminal agent knows. */
export function pickAgentTerminalRecovery(state: AgentTerminalRecovery): AgentTerminalRecovery {
  const known = Object.keys(recoverySchema.shape) as (keyof AgentTerminalRecovery)[]
  const picked = Object.fromEntries(known.map((key) => [key, state[key]])) as AgentTerminalRecovery
  return withoutAbsent({ ...picked, inboxWake: state.inboxWake || undefined })
}

const withoutAbsent = (recovery: AgentTerminalRecovery): AgentTerminalRecovery =>
  Object.fromEntries(Object.entries(recovery).filter(([, value]) => value !== undefined))
