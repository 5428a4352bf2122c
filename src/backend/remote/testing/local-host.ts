import { spawn } from 'node:child_process'
import { chmodSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { runChild } from '#backend/foundation/processes/child-run.ts'
import { endProcessesNaming } from '#test/kit/processes.ts'
import { temporaryFolder, writeFiles } from '#test/kit/folders.ts'
import { neverHeld, type RemoteExecutor } from '../remote-executor.ts'
import { copyThroughShell } from '../ssh/ssh-executor.ts'

/** This machine as a host: a home folder with a blank in its name, and a search path without Node.js. */
export interface LocalHost extends Disposable {
  home: string
  executor: RemoteExecutor
}

/** Makes this machine a host. `programs` are scripts for `sh` that hide the system's programs of the same names. */
export function openLocalHost({
  shell = 'sh',
  programs = {},
}: { shell?: string; programs?: Record<string, string> } = {}): LocalHost {
  const folder = temporaryFolder()
  const home = join(folder.path, 'a home')
  mkdirSync(home)
  const own = join(folder.path, 'programs')
  for (const [name, script] of Object.entries(programs)) {
    writeFiles(own, { [name]: `#!/bin/sh\n${script}\n` })
    chmodSync(join(own, name), 0o755)
  }
  const env = { HOME: home, PATH: `${own}:/usr/bin:/bin`, ORVANE_AGENTS: 'none' }
  const shellPath = `/bin/${shell}`
  const start = (command: string) => (command === 'sh' ? shellPath : command)
  const executor: RemoteExecutor = {
    promptHold: neverHeld,
    spawn: (command, args, { stdio }) => spawn(start(command), args, { cwd: home, env, stdio: [...stdio] }),
    async execFile(command, args, timeoutMs = 30_000) {
      const run = await runChild(start(command), args, { cwd: home, env, timeoutMs })
      return { stdout: run.stdout.toString(), stderr: run.stderr.toString(), exitCode: run.exitCode ?? 1 }
    },
    copyToRemote: (...copy) => copyThroughShell(executor, 'local', ...copy),
  }
  return {
    home,
    executor,
    [Symbol.dispose]() {
      endProcessesNaming(folder.path)
      folder.remove()
    },
  }
}
