import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Log } from './log.ts'
import type { ProcessStep } from './script.ts'

export type Actions<Step extends { do: string }, Context, Result = void> = {
  [Kind in Step['do']]: (step: Extract<Step, { do: Kind }>, context: Context) => Promise<Result | void> | Result | void
}

/** Nobody may be left with these for longer, whatever became of the test. */
const longestSurvivalMs = 10 * 60_000

const fileCheckMs = 50

let survives = false

/** What the program does when its input has ended: go, like most, unless it was told to survive. */
export function leave(): void {
  if (!survives) process.exit()
}

export const processActions: Actions<ProcessStep, { signal: AbortSignal; log: Log }> = {
  print: ({ text }) => void process.stdout.write(text),
  complain: ({ text }) => void process.stderr.write(`${text}\n`),
  wait: async ({ ms }, { signal }) => {
    await sleep(ms, undefined, { signal })
  },
  async 'wait-for-file'({ path }, { signal }) {
    while (!existsSync(path)) await sleep(fileCheckMs, undefined, { signal })
  },
  async hang({ deaf = false }, { signal }) {
    await sleep(longestSurvivalMs, undefined, deaf ? {} : { signal })
  },
  survive(_step, { log }) {
    if (survives) return
    survives = true
    for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => log('signal', signal))
    setTimeout(() => process.exit(), longestSurvivalMs)
  },
  'leave-child'({ escapes = false, holdsOutput = false }, { log }) {
    // The arguments of this program name its folder, by which the test kit finds what was left behind.
    const args = ['-e', `setTimeout(() => {}, ${longestSurvivalMs})`, '--', ...process.argv.slice(2)]
    const child = spawn(process.execPath, args, {
      stdio: ['ignore', holdsOutput ? 'inherit' : 'ignore', 'ignore'],
      detached: escapes,
    })
    child.unref()
    log('child', String(child.pid))
  },
  async die({ code = 0, signal }) {
    if (!signal) process.exit(code)
    process.kill(process.pid, signal)
    await sleep(longestSurvivalMs)
  },
}
