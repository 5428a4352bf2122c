/**
 * An agent that does what it is told, for tests and for people who try Orvane without an account anywhere.
 *
 *   node test/kit/agent/agent.ts [--folder FOLDER] [--script FILE] [--terminal [--resume ID]]
 *
 * It speaks the Agent Client Protocol on its standard input and output, or with `--terminal` it talks to a person.
 * Add it to Orvane as a custom agent, with the file `scripted-agent` beside this one as its command, and write
 * "edit README.md", "ask Which colour? red, green", "plan one, two" or "help": `words.ts` has the whole list.
 *
 * In its folder (default: `.scripted-agent` in the home folder) it keeps `log.jsonl`, every line that its processes
 * received, and `conversations/`, which a new process can load. A script says what else it does: see `script.ts`.
 */
import { readFileSync } from 'node:fs'
import { enableCompileCache, flushCompileCache } from 'node:module'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parseArgs } from 'node:util'
import { openLog } from './log.ts'
import { processActions } from './process-steps.ts'
import type { AgentScript, ProcessStep } from './script.ts'

const { values } = parseArgs({
  options: {
    folder: { type: 'string', default: join(homedir(), '.scripted-agent') },
    script: { type: 'string' },
    terminal: { type: 'boolean', default: false },
    resume: { type: 'string' },
  },
})

const folder = resolve(values.folder)
const script = values.script ? (JSON.parse(readFileSync(values.script, 'utf8')) as AgentScript) : {}
const log = openLog(folder)
log('start', process.argv.slice(2).join(' '))

const { signal } = new AbortController()
for (const step of script.start ?? []) {
  const act = processActions[step.do] as (
    step: ProcessStep,
    context: { signal: AbortSignal; log: typeof log },
  ) => unknown
  await act(step, { signal, log })
}

// Whoever starts this file itself has no such folder yet. Most are killed in the end, so each saves at once what Node compiled.
enableCompileCache(fileURLToPath(new URL('../../../.cache/compiled', import.meta.url)))
// The library would wait for its tasks with messages, for which Node.js loads a whole HTTP client.
Reflect.deleteProperty(globalThis, 'MessageChannel')
if (values.terminal) {
  const { runTerminal } = await import('./terminal.ts')
  flushCompileCache()
  await runTerminal({ folder, script, log, resume: values.resume })
} else {
  const { serveClient } = await import('./protocol.ts')
  flushCompileCache()
  await serveClient({ folder, script, log })
}
