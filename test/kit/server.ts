import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { temporaryFolder, writeFiles, type Files } from './folders.ts'
import { endProcessesNaming, startProgram, type Program } from './processes.ts'
import { welcomeProfile } from './welcomed-profile.ts'

const root = fileURLToPath(new URL('../../', import.meta.url))
/** The first start after a change of the sources builds them. */
const startTimeoutMs = 120_000
const shownLog = 4000

/** `npm run serve` with a data folder and a home folder of its own; what it started goes with the scope that holds it. */
export interface TestServer extends AsyncDisposable {
  readonly dataDir: string
  /** What the server takes for the person's home folder, so that no test touches the real one. */
  readonly home: string
  readonly origin: string
  /** Signs a browser in, once; every start brings a new one. */
  readonly signInAddress: string
  readonly program: Program
  /** kill -9 for the back end's whole process group. */
  kill(): Promise<void>
  /** Kills it and starts it again on the same port and data folder. */
  restart(): Promise<void>
}

interface ServerOptions {
  env?: NodeJS.ProcessEnv
  homeFiles?: Files
  /** The home folder of a person who has never seen Orvane, in place of an empty one. */
  newcomersHome?: string
}

export async function startServer({
  env = {},
  homeFiles = {},
  newcomersHome,
}: ServerOptions = {}): Promise<TestServer> {
  const folder = temporaryFolder({ 'home/.gitconfig': '[user]\n\tname = Ada Lovelace\n\temail = ada@example.com\n' })
  const home = newcomersHome ?? join(folder.path, 'home')
  const dataDir = join(folder.path, 'data')
  writeFiles(home, homeFiles)
  if (newcomersHome === undefined) welcomeProfile(dataDir)

  const start = async (port: string) => {
    const program = await startProgram({
      command: process.execPath,
      args: ['scripts/run.js', 'serve', '--port', port, '--data-dir', dataDir],
      cwd: root,
      env: { HOME: home, USERPROFILE: home, ...env },
    })
    try {
      const [address] = await program.waitForOutput(/http:\/\/\S+bootstrap=\S+(?=\s)/, startTimeoutMs)
      return { program, address: new URL(address) }
    } catch (err) {
      await program.kill()
      throw err
    }
  }

  let isAskedToEnd = false
  /** A test whose server is gone would else tell only of pages that wait for it. */
  const reportEnd = async ({ exited }: Program) => {
    const { code, signal } = await exited
    if (isAskedToEnd) return
    const logFile = join(dataDir, 'logs/server.log')
    const log = existsSync(logFile) ? readFileSync(logFile, 'utf8').slice(-shownLog) : ''
    console.error(`The server ended unasked, with ${signal ?? `code ${code}`}. Its log ends with:\n${log}`)
  }
  const end = async () => {
    isAskedToEnd = true
    await current.program.kill()
  }
  const begin = async (port: string) => {
    const started = await start(port)
    isAskedToEnd = false
    void reportEnd(started.program)
    return started
  }

  let current = await begin('0')
  const server: TestServer = {
    dataDir,
    home,
    get origin() {
      return current.address.origin
    },
    get signInAddress() {
      return current.address.href
    },
    get program() {
      return current.program
    },
    kill: end,
    async restart() {
      await end()
      current = await begin(current.address.port)
    },
    async [Symbol.asyncDispose]() {
      await end()
      endProcessesNaming(folder.path, home)
      folder.remove()
    },
  }
  return server
}
