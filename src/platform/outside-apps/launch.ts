import { spawn, type ChildProcess, type SpawnOptions } from 'node:child_process'
import { CodedError } from '#common/server/coded-error.ts'
import { resolveSpawnCommand } from '#backend/git/process/spawn-command.ts'

/** Some editors stay for as long as what they opened: after this time they have surely begun. */
export const launchGraceMs = 2_000

export const openFailure = (message: string) => new CodedError('open_failed', message, { kind: 'unavailable' })

/**
 * Starts a program that outlives us. No shell reads its arguments: a folder may be named `a & b`, or `%TEMP%`. Where Windows
 * needs one for a batch file, they are quoted for it.
 */
export function startOutside(program: string, args: readonly string[], options: SpawnOptions = {}): ChildProcess {
  const { cmd, args: given, verbatim = false } = resolveSpawnCommand(program, args)
  const child = spawn(cmd, given, {
    stdio: 'ignore',
    detached: true,
    windowsHide: verbatim,
    windowsVerbatimArguments: verbatim,
    ...options,
  })
  child.unref()
  return child
}

/** Resolves when a program that was started counts as open. */
export function awaitLaunch(child: ChildProcess, name: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const fail = (message: string) => reject(openFailure(message))
    const grace = setTimeout(resolve, launchGraceMs).unref()
    child.once('error', ({ message }) => fail(`Unable to start ${name}: ${message}`))
    child.once('exit', (code, signal) => {
      clearTimeout(grace)
      if (code === 0) resolve()
      else if (signal) fail(`${name} was stopped by ${signal} before opening.`)
      else fail(`${name} exited with code ${code} before opening.`)
    })
  })
}

/** Resolves when the program has started, and follows it no further. */
export function awaitStart(child: ChildProcess, name: string): Promise<void> {
  return new Promise((resolve, reject) => {
    child.once('spawn', resolve)
    child.once('error', ({ message }) => reject(openFailure(`Unable to start ${name}: ${message}`)))
  })
}
