import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { waitWithTimeout } from '#common/async/cancellation.ts'
import type { AgentListEntry } from '#common/agents/agent-list.ts'
import type { AgentAdapter, Environment } from '#backend/agents/adapters/agent-adapter.ts'
import { startPipedProgram } from '../piped-program.ts'
import { lookupScript, shellStart, type Shell } from './shell-commands.ts'

/** Tells which of an agent's install methods can run on this computer. */
export interface UsableInstallers {
  describe(adapter: AgentAdapter): Promise<Pick<AgentListEntry, 'installers' | 'needsNode'>>
  /** Forgets which programs there are: the user may have installed a package manager since. */
  forget(): void
}

/**
 * Programs that are looked up together with whatever is asked first, so that one shell mostly answers for all agents.
 */
const basePrograms = ['npm', 'brew', 'curl', 'bash', 'winget', 'scoop', 'choco']
const isProgramName = (name: string) => /^\w[\w.-]*$/.test(name)
const lookupTimeoutMs = 10_000

export function createUsableInstallers(envOf: () => Environment): UsableInstallers {
  /** Which programs exist, by shell and name. Null stands for a look-up that has failed. */
  const known = new Map<Shell, Map<string, boolean | null>>()
  const lookups = createKeyedQueue()

  async function lookUp(shell: Shell, names: readonly string[]): Promise<string[] | undefined> {
    let output = ''
    const program = startPipedProgram({ ...shellStart(shell, lookupScript(shell, names)), env: envOf() })
    program.child.stdin.end()
    program.child.stderr.resume()
    program.child.stdout.setEncoding('utf8').on('data', (chunk: string) => (output += chunk))
    const exit = await waitWithTimeout(program.exited, lookupTimeoutMs)
    if (!exit) program.forceKill()
    return exit?.exitCode === 0 ? output.split('\n').map((line) => line.trim()) : undefined
  }

  /** Those of the programs that are missing; none when the look-up has failed. */
  const listMissing = (shell: Shell, needed: readonly string[]) =>
    lookups.run(shell, async () => {
      const answers = known.getOrInsertComputed(shell, () => new Map())
      const isNew = (name: string) => isProgramName(name) && !answers.has(name)
      if (needed.some(isNew)) {
        const names = [...new Set([...basePrograms, ...needed])].filter(isNew)
        const found = await lookUp(shell, names)
        for (const name of names) answers.set(name, found ? found.includes(name) : null)
      }
      const isUnknown = needed.some((name) => (answers.get(name) ?? null) === null)
      return isUnknown ? [] : needed.filter((name) => !answers.get(name))
    })

  return {
    async describe(adapter) {
      const methods = adapter.installers?.[process.platform]
      if (!methods) return {}
      const missing = await Promise.all(
        methods.map(({ shell, requires = [], needsNode }) =>
          listMissing(shell, needsNode ? [...requires, 'npm'] : requires),
        ),
      )
      const installers = methods
        .filter((_, at) => missing[at]!.length === 0)
        .map(({ id, command }) => ({ id, command }))
      return { installers, ...(installers.length === 0 && missing.flat().includes('npm') && { needsNode: true }) }
    },
    forget: () => known.clear(),
  }
}
