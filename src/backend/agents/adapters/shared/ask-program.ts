import { runAgentProgram } from '#backend/agents/launch/discovery/agent-program.ts'
import type { Environment } from '../agent-adapter.ts'

/** The person's own program. May fail, as `AdapterHost.resolveProgram` does. */
export type FindProgram = () => { path: string; env: Environment } | null

/** What the program printed; undefined when it is missing or didn't end by itself. */
export async function askProgram(find: FindProgram, args: string[], env: Environment, timeoutMs: number) {
  try {
    const program = find()
    const run = program && (await runAgentProgram(program.path, args, { timeoutMs, env: { ...env, ...program.env } }))
    return run && !run.timedOut && !run.noExitStatus ? run.stdout : undefined
  } catch {
    return undefined
  }
}
