import { once } from 'node:events'
import { createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import type { OrbiterCommand, OrbiterReport, WelcomeReport } from '#common/orbiter/frames.ts'
import { temporaryFolder } from '#test/kit/folders.ts'

/** For tests: the far end of a connection, which says what the test tells it, over a real socket. */
export interface ScriptedOrbiter extends AsyncDisposable {
  endpoint: string
  /** The next frame that the back end wrote. */
  heard(): Promise<OrbiterCommand>
  say(...frames: (OrbiterReport | Record<string, unknown>)[]): void
  /** How many bytes were written and not yet read by the back end. */
  readonly waitingBytes: number
  hangUp(): void
}

export const welcome: WelcomeReport = {
  t: 'welcome',
  proto: 1,
  capabilities: [],
  rx: { hwm: 0 },
  tx: { hwm: 0 },
  agentPid: null,
}

/** Answers `greeting` to the `hello` of every connection, and leaves the rest to the test. */
export async function scriptedOrbiter(greeting: OrbiterReport | Record<string, unknown>): Promise<ScriptedOrbiter> {
  const folder = temporaryFolder()
  const endpoint = join(folder.path, 's')
  const commands: OrbiterCommand[] = []
  const listeners: ((command: OrbiterCommand) => void)[] = []
  let socket: Socket | undefined

  const say: ScriptedOrbiter['say'] = (...frames) =>
    void socket?.write(frames.map((frame) => `${JSON.stringify(frame)}\n`).join(''))
  const hear = (command: OrbiterCommand) => {
    if (command.t === 'hello') return say(greeting)
    const listener = listeners.shift()
    if (listener) listener(command)
    else commands.push(command)
  }
  const server = createServer((connection) => {
    socket = connection
    let rest = ''
    connection.setEncoding('utf8').on('error', () => {})
    connection.on('data', (text: string) => {
      const lines = (rest + text).split('\n')
      rest = lines.pop() ?? ''
      for (const line of lines) hear(JSON.parse(line) as OrbiterCommand)
    })
  })
  server.listen(endpoint)
  await once(server, 'listening')

  return {
    endpoint,
    heard: () => {
      const command = commands.shift()
      return command ? Promise.resolve(command) : new Promise((resolve) => listeners.push(resolve))
    },
    say,
    get waitingBytes() {
      return socket?.writableLength ?? 0
    },
    hangUp: () => socket?.end(),
    async [Symbol.asyncDispose]() {
      socket?.destroy()
      await new Promise((resolve) => server.close(resolve))
      folder.remove()
    },
  }
}
