import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { readLog, type LogEntry } from './agent/log.ts'
import type { AgentScript } from './agent/script.ts'
import { temporaryFolder } from './folders.ts'
import { endProcessesNaming } from './processes.ts'

export { promptOf } from './agent/script.ts'

/** Works as a plain command, with the options that `agent.ts` tells. */
export const scriptedAgentCommand = fileURLToPath(new URL('agent/scripted-agent', import.meta.url))

/** How to start an agent with this script, and what its processes went through. All of them end with the scope. */
export interface ScriptedAgent extends Disposable {
  command: string
  args: string[]
  /** Where its processes keep their log and conversations. */
  folder: string
  log(): LogEntry[]
  /** The messages of this method that reached a process, with the process's pid. */
  received(method: string): { pid: number; params: Record<string, unknown> }[]
}

export function scriptedAgent(script: AgentScript = {}): ScriptedAgent {
  const folder = temporaryFolder({ 'script.json': JSON.stringify(script) })
  const log = () => readLog(folder.path)
  return {
    command: scriptedAgentCommand,
    args: ['--folder', folder.path, '--script', join(folder.path, 'script.json')],
    folder: folder.path,
    log,
    received: (method) =>
      log()
        .filter(({ kind, text }) => kind === 'line' && text.startsWith('{'))
        .map(({ pid, text }) => ({
          pid,
          ...(JSON.parse(text) as { method?: string; params: Record<string, unknown> }),
        }))
        .filter((message) => message.method === method),
    [Symbol.dispose]() {
      endProcessesNaming(folder.path)
      folder.remove()
    },
  }
}
