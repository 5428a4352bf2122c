import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { temporaryFolder, writeFiles, type Files } from './folders.ts'
import { endProcessesNaming, startProgram, type Program } from './processes.ts'
import { welcomeProfile } from './welcomed-profile.ts'

const root = fileURLToPath(new URL('../../', import.meta.url))
/** The first start after a change of the sources builds them. */
const startTimeoutMs = 120_000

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
  /** In place of an empty one, for a person who has never seen Orvane. */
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

  let current = await start('0')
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
    kill: () => current.program.kill(),
    async restart() {
      await current.program.kill()
      current = await start(current.address.port)
    },
    async [Symbol.asyncDispose]() {
      await current.program.kill()
      endProcessesNaming(folder.path, home)
      folder.remove()
    },
  }
  return server
}
