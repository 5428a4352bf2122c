import { chmodSync, existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { Page } from 'playwright-core'
import { openTestScreen } from '#platform/chromium/testing/test-screen.ts'
import { watchProgramWindows } from '#main/testing/program-windows.ts'
import type { AgentScript } from './agent/script.ts'
import type { Files } from './folders.ts'
import { withGitOverHttp } from './hosts/git-over-http.ts'
import { GitHubStandIn } from './hosts/github/github.ts'
import { startHosts } from './hosts/hosts.ts'
import { basicAuthorization, type StandIn } from './hosts/stand-in.ts'
import { newcomersHome } from './newcomers-home.ts'
import { endProcessesNaming, startProgram, type Program } from './processes.ts'
import { createRepository, type TestRepository } from './repositories.ts'
import { scriptedAgent, type ScriptedAgent } from './scripted-agent.ts'

const root = fileURLToPath(new URL('../../', import.meta.url))
const claudeCode = join(root, 'src/backend/agents/terminal/testing/scripted-program.ts')
const token = 'ghp_ada'
/** Lines of a log that tell of a slow machine, also of what was given up because of it. */
const tellsOfTime = /perf\]|slow|waited in queue|aborted|cancelled/

/**
 * A computer with Claude Code, on which Orvane was never started. Its home holds a clone of `ada/shop` on GitHub, in
 * `code/shop`.
 */
export interface NewMachine extends AsyncDisposable {
  home: string
  /** Orvane doesn't know it yet. */
  agent: ScriptedAgent
  github: GitHubStandIn
  /** Ada's on GitHub. Her git has it already. */
  token: string
  /** What a colleague has cloned of the same repository. */
  colleague: TestRepository
  /** The complaints of all pages so far. */
  complaints: string[]
  /** Starts Orvane, and answers what its window shows. */
  start(): Promise<{ program: Program; page: Page }>
  /** Starts it beside one that runs, and answers what it printed. */
  startBeside(): Promise<string>
  /** What Orvane's log warns of, but for how long something took, which is up to the machine. */
  readWarnings(): string[]
}

interface MachineOptions {
  files: Files
  script: AgentScript
  /** The program's environment, beside that of this process. */
  env?: NodeJS.ProcessEnv
}

export async function openNewMachine({ files, script, env }: MachineOptions): Promise<NewMachine> {
  await using stack = new AsyncDisposableStack()
  stack.defer(await openTestScreen())
  const { path: home } = stack.use(
    newcomersHome({
      '.gitconfig': '[user]\n\tname = Ada\n\temail = ada@example.com\n[credential]\n\thelper = store\n',
      '.git-credentials': `https://x-access-token:${token}@github.com\n`,
      'bin/claude': `#!/bin/sh\nexec "${process.execPath}" "${claudeCode}" "$@"\n`,
    }),
  )
  chmodSync(join(home, 'bin/claude'), 0o755)
  stack.defer(() => endProcessesNaming(home))
  const agent = stack.use(scriptedAgent(script))

  const colleague = stack.use(await createRepository(files))
  const remote = await colleague.addRemote('ada/shop')
  const clone = join(home, 'code/shop')
  await colleague.git('clone', '--quiet', remote, clone)
  await colleague.git('-C', clone, 'remote', 'set-url', 'origin', 'https://github.com/ada/shop.git')
  const github = new GitHubStandIn()
  github.addToken(token, 'ada')
  const { branches } = github.addRepository('ada/shop')
  /** What was pushed is known to its API, too. */
  async function readBranches() {
    const refs = await colleague.git(
      '-C',
      remote,
      'for-each-ref',
      '--format=%(refname:short) %(objectname)',
      'refs/heads',
    )
    Object.assign(branches, Object.fromEntries(refs.split('\n').map((line) => line.split(' '))))
  }
  const host: StandIn = {
    hostNames: github.hostNames,
    async handle(request) {
      await readBranches()
      return github.handle(request)
    },
  }
  const authorization = basicAuthorization(`x-access-token:${token}`)
  const hosts = stack.use(await startHosts([withGitOverHttp(host, { root: join(remote, '../..'), authorization })]))

  const dataDir = join(home, 'data')
  const windows = watchProgramWindows(home, dataDir, { isNewcomer: true })
  const complaints: string[] = []
  const owned = stack.move()
  async function launch(): Promise<Program> {
    const program = await startProgram({
      command: process.execPath,
      args: ['scripts/run.js', 'start', `--user-data-dir=${dataDir}`],
      cwd: root,
      env: {
        HOME: home,
        ...hosts.env,
        ...windows.env,
        ORVANE_AGENTS: 'claude-code',
        CLAUDE_CONFIG_DIR: undefined,
        PATH: `${join(home, 'bin')}:${process.env.PATH}`,
        ...env,
      },
    })
    return owned.use(program)
  }
  return {
    home,
    agent,
    github,
    token,
    colleague,
    complaints,
    async start() {
      windows.forget()
      const program = await launch()
      const page = await windows.findMain()
      page.on('pageerror', ({ message }) => void complaints.push(message))
      page.on('console', (line) => line.type() === 'error' && complaints.push(line.text()))
      return { program, page }
    },
    async startBeside() {
      const program = await launch()
      await program.exited
      return program.output
    },
    readWarnings() {
      const path = join(dataDir, 'logs/orvane.log')
      const lines = existsSync(path) ? readFileSync(path, 'utf8').split('\n') : []
      return lines.filter((line) => /^\S+ \[(warn|error)\]/.test(line) && !tellsOfTime.test(line))
    },
    [Symbol.asyncDispose]: () => owned.disposeAsync(),
  }
}
