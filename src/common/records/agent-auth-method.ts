import { z } from 'zod'

const agentAuthMethodSchema = z.object({
  kind: z.enum(['gateway', 'cloud']),
  label: z.string(),
  endpoint: z.string().nullable(),
  /** The environment variable that carries the credential. */
  variable: z.string(),
  source: z.enum(['account', 'environment']),
})

/** A gateway or cloud through which an agent's model requests go, and what signs it in there. */
export type AgentAuthMethod = z.infer<typeof agentAuthMethodSchema> & {
  /** Variables to take out of the environment to sign in another way; never empty. */
  removeVariables?: string[]
}

/** Null stands for "no such method"; undefined for a value that is none. @uncalled */
export function parseAgentAuthMethod(value: unknown): AgentAuthMethod | null | undefined {
  if (value === null) return null
  const { data: method } = agentAuthMethodSchema.safeParse(value)
  if (!method) return undefined
  const { removeVariables } = value as { removeVariables?: unknown }
  const names = Array.isArray(removeVariables) ? removeVariables.filter((name) => typeof name === 'string') : []
  return names.length > 0 ? { ...method, removeVariables: names } : method
}
