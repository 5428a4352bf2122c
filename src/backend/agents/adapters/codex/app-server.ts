import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import { endChild } from '#backend/foundation/processes/kill.ts'
import type { ProgramLaunch } from '../members/terminal.ts'

const answerTimeoutMs = 30_000
const keptErrorChars = 400

/** Starts `codex app-server` for one request, and answers when it has ended. Fails with the program's own words. */
export function askAppServer(
  { command, args, env, cwd }: ProgramLaunch,
  method: string,
  params?: object,
): Promise<unknown> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, [...args, 'app-server'], { env, cwd, windowsHide: true })
    const send = (message: object) => child.stdin.write(`${JSON.stringify(message)}\n`)
    let errorOutput = ''
    let settle = () => reject(new Error(`Codex ended without an answer. ${errorOutput.trim()}`.trim()))
    let timer = setTimeout(() => endChild(child), answerTimeoutMs)
    const finish = (outcome: () => void) => {
      settle = outcome
      // At the end of its input it writes down what it holds, and lets go of its threads.
      child.stdin.end()
      clearTimeout(timer)
      timer = setTimeout(() => endChild(child), 2000)
    }

    child.on('error', reject).on('exit', () => endChild(child))
    child.on('close', () => {
      clearTimeout(timer)
      settle()
    })
    // A program that has gone is reported by its end.
    child.stdin.on('error', () => {})
    child.stderr.on('data', (chunk: Buffer) => (errorOutput = (errorOutput + chunk.toString()).slice(-keptErrorChars)))
    createInterface({ input: child.stdout }).on('line', (line) => {
      const { id, result, error, method: asked } = recordOf(parseJson(line)) ?? {}
      if (asked !== undefined) return
      if (error) finish(() => reject(new Error(textOf(recordOf(error)?.message) ?? `Codex refused ${method}`)))
      else if (id === 2) finish(() => resolve(result))
      else if (id === 1) for (const message of [{ method: 'initialized' }, { id: 2, method, params }]) send(message)
    })
    send({ id: 1, method: 'initialize', params: { clientInfo: { name: 'orvane', version: '1' } } })
  })
}

/** `askAppServer` for the person's own program. */
export type AskCodex = (env: ProgramLaunch['env'], method: string, params?: object) => Promise<unknown>
