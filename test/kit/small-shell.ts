import { spawn } from 'node:child_process'
import { readFileSync, rmSync } from 'node:fs'
import type { Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { hasExited } from '#backend/foundation/processes/kill.ts'

export interface SmallShell {
  /** Runs a program. The exit code is null when the shell itself was ended. */
  run(
    cwd: string,
    program: string,
    args: readonly string[],
  ): Promise<{ exitCode: number | null; stdout: string; stderr: string }>
}

/**
 * Starts programs from a shell, which holds little memory. To start one from the test itself, the system would first copy
 * the tables of all that the test has loaded: with most of the back end that takes longer than git takes to answer.
 * The shell ends with the test.
 */
export function openSmallShell(env: NodeJS.ProcessEnv): SmallShell {
  const outputs = join(tmpdir(), `orvane-test-${process.pid}-`)
  const shell = spawn('sh', { env, stdio: ['pipe', 'pipe', 'inherit'] })
  const running = new Map<number, (exitCode: number | null) => void>()
  let lastId = 0

  // It keeps nothing alive but while something runs.
  shell.unref()
  for (const stream of [shell.stdin, shell.stdout]) (stream as Socket).unref()
  shell.stdin.on('error', () => {})
  createInterface({ input: shell.stdout }).on('line', (line) => {
    const [id, exitCode] = line.split(' ').map(Number)
    running.get(id!)?.(exitCode!)
  })
  shell.once('exit', () => running.forEach((end) => end(null)))

  return {
    async run(cwd, program, args) {
      if (hasExited(shell)) throw new Error(`The shell that was to start ${program} has ended.`)
      const id = ++lastId
      const [stdout, stderr] = [`${outputs}${id}.out`, `${outputs}${id}.err`]
      const command = `cd ${quote(cwd)} && exec ${[program, ...args].map(quote).join(' ')}`
      const exitCode = await new Promise<number | null>((resolve) => {
        running.set(id, resolve)
        shell.ref()
        // Only `jobs` makes the shell let go of what has ended, which would fill the system's table of processes.
        shell.stdin.write(`jobs >/dev/null; { (${command}) >${quote(stdout)} 2>${quote(stderr)}; echo ${id} $?; } &\n`)
      })
      running.delete(id)
      if (running.size === 0) shell.unref()
      return { exitCode, stdout: takeFile(stdout), stderr: takeFile(stderr) }
    },
  }
}

function takeFile(file: string): string {
  const text = readFileSync(file, 'utf8')
  rmSync(file)
  return text
}

const quote = (word: string) => `'${word.replaceAll("'", String.raw`'\''`)}'`
