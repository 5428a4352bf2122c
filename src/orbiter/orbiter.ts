import { existsSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import {
  orbiterCapabilities,
  orbiterProtocol,
  type HostedLaunch,
  type OrbiterCommand,
  type OrbiterReport,
  type WelcomeReport,
} from '#common/orbiter/frames.ts'
import { endedFileName, type OrbiterSettings } from '#common/orbiter/settings.ts'
import { callAfter } from './call-after.ts'
import { CommandError } from './commands.ts'
import { watchDoor, type CommandTaker } from './door.ts'
import { listenAt, restoreEndpoint } from './endpoint.ts'
import type { BackEndLink } from './link.ts'
import { log } from './log.ts'
import { openMcpForwarder, type McpForwarder } from './mcp/forwarder.ts'
import { listFamily } from './process-family.ts'
import type { HostedProgram } from './program.ts'

/** How long an Orbiter without a program stays once its back end has gone. There is nothing to keep. */
const emptyGraceMs = 1000
const firstVisitMs = 60_000
/** The old connection of a back end that connects anew may end a moment later. */
const handoverMs = 500
const endpointCheckMs = 10_000
/** Longer than a back end takes to quit. */
const unheardMs = 10_000

/** Whoever reads too slowly gets all the output that is kept, and not just what a drawn screen lacks. */
const { ptyResyncLean: _lean, ...served } = orbiterCapabilities
const capabilities = Object.values(served)

/** Holds one program and serves one back end after another, until it is told to stop. */
export class Orbiter {
  readonly #settings: OrbiterSettings
  readonly #mcp: McpForwarder
  readonly #server = createServer((socket) =>
    watchDoor(socket, this.#settings.token, (link, isProbe) => this.#admit(link, isProbe)),
  )
  /** The back end that drives this Orbiter. */
  #link: BackEndLink | null = null
  #program: HostedProgram | null = null
  #spawning: Promise<OrbiterReport> | null = null
  #launchToken: string | undefined
  #isStopping = false
  readonly #stopAsked = Promise.withResolvers<void>()
  #cancelFarewell = callAfter(firstVisitMs, () => this.stop())

  /** Completes when the endpoint takes connections. */
  static async open(settings: OrbiterSettings): Promise<Orbiter> {
    const mcp = await openMcpForwarder({ orbiterToken: settings.token, launchToken: () => orbiter.#launchToken })
    const orbiter: Orbiter = new Orbiter(settings, mcp)
    await listenAt(orbiter.#server, settings.endpoint)
    orbiter.#server.on('error', (err) => log('the endpoint failed', err))
    setInterval(() => orbiter.#keepEndpoint(), endpointCheckMs)
    return orbiter
  }

  private constructor(settings: OrbiterSettings, mcp: McpForwarder) {
    this.#settings = settings
    this.#mcp = mcp
  }

  /** Ends the program with all that it started, and then this process. */
  stop(): void {
    this.#stopAsked.resolve()
    this.#end()
  }

  /**
   * Ends on a signal, which everything gets at once when the computer shuts down. No program has failed then, and the
   * back end must not note that one has while it quits: it hears no more, and finds this process until it has left.
   */
  stopUnheard(): void {
    const link = this.#link
    link?.follow(() => undefined)
    this.#end(link && Promise.race([link.closed, this.#stopAsked.promise, sleep(unheardMs)]))
  }

  #end(farewell?: Promise<void> | null): void {
    if (this.#isStopping) return
    this.#isStopping = true
    this.#server.close()
    void this.#endProgram()
      .catch((err: unknown) => log('could not end the program, or not note its end', err))
      .then(() => farewell)
      .finally(() => process.exit())
  }

  async #endProgram(): Promise<void> {
    // A program that is being started would be left behind.
    await this.#spawning
    await this.#program?.end()
    writeFileSync(join(this.#settings.folder, endedFileName), '')
  }

  async #admit(link: BackEndLink, isProbe: boolean): Promise<CommandTaker> {
    if (isProbe) {
      link.send(this.#welcome())
      return () => {}
    }
    if (this.#link) await Promise.race([this.#link.closed, sleep(handoverMs)])
    // The last back end may have been killed over the start, and the next one would find no program.
    await this.#spawning
    if (this.#link || this.#isStopping) {
      link.send({ t: 'reject', reason: 'busy' })
      return (command) => {
        if (command.t === 'stop') this.#take(command, link)
      }
    }
    this.#link = link
    this.#cancelFarewell()
    void link.closed.then(() => this.#seeOff())
    link.send(this.#welcome())
    return (command) => this.#take(command, link)
  }

  #keepEndpoint(): void {
    restoreEndpoint(this.#server, this.#settings.endpoint).catch((err: unknown) => log('the endpoint is gone', err))
  }

  #seeOff(): void {
    this.#link = null
    this.#keepEndpoint()
    // Whoever gets the back end's port next must not get what the agent sends there.
    this.#mcp.setUpstream(null)
    this.#awaitBackEnd()
  }

  #awaitBackEnd(): void {
    this.#cancelFarewell()
    const limitMs = this.#program || this.#spawning ? this.#settings.maxDetachedMs : emptyGraceMs
    if (limitMs !== undefined) this.#cancelFarewell = callAfter(limitMs, () => this.stop())
  }

  #welcome(): WelcomeReport {
    const { rx, tx, stderr } = this.#program?.last ?? { rx: 0, tx: 0, stderr: 0 }
    return {
      t: 'welcome',
      proto: orbiterProtocol,
      capabilities,
      rx: { hwm: rx },
      tx: { hwm: tx },
      stderr: { hwm: stderr },
      agentPid: this.#program?.pid ?? null,
      ...(this.#program?.identity && { processIdentity: this.#program.identity }),
      mcpPort: this.#mcp.port,
    }
  }

  #take(command: OrbiterCommand, link: BackEndLink): void {
    switch (command.t) {
      case 'spawn':
        void this.#spawn(command.launch).then((report) => link.send(report))
        break
      case 'stop':
        link.send({ t: 'stopping' })
        this.stop()
        break
      case 'mcp_upstream':
        this.#mcp.setUpstream(command.port)
        link.send({ t: 'mcp_upstream_result', port: command.port })
        break
      case 'process_list':
        void this.#listProcesses(command.id).then((report) => link.send(report))
        break
      default:
        if (!this.#program?.take(command, link)) throw new CommandError(`a ${command.t} has no place here`)
    }
  }

  async #spawn(launch: HostedLaunch): Promise<OrbiterReport> {
    if (this.#program || this.#spawning || this.#isStopping) {
      return { t: 'spawn_result', error: 'This Orbiter takes no further program' }
    }
    this.#launchToken = launch.env.MCP_TOKEN
    this.#spawning = this.#start(launch)
    const report = await this.#spawning
    this.#spawning = null
    if (!this.#link) this.#awaitBackEnd()
    return report
  }

  async #start(launch: HostedLaunch): Promise<OrbiterReport> {
    try {
      this.#program = await startProgram(launch, this.#settings.folder)
      const { pid, identity } = this.#program
      return { t: 'spawn_result', agentPid: pid, ...(identity && { processIdentity: identity }) }
    } catch (err) {
      const { message, code } = err as NodeJS.ErrnoException
      return { t: 'spawn_result', error: message, ...(code && { code }) }
    }
  }

  async #listProcesses(id: number): Promise<OrbiterReport> {
    try {
      const family = this.#program ? await listFamily(this.#program) : []
      const processes = family.map(({ pid, ppid, args }) => ({ pid, parentPid: ppid, command: args }))
      return { t: 'process_list_result', id, processes }
    } catch (err) {
      log('could not list the processes', err)
      return { t: 'process_list_result', id }
    }
  }
}

/** Starts the hosted program. Each kind is loaded when it is needed: there are many Orbiters, and each holds one. */
async function startProgram(launch: HostedLaunch, folder: string): Promise<HostedProgram> {
  // The system would say that the program is missing.
  if (!existsSync(launch.cwd)) throw Object.assign(new Error(`No folder ${launch.cwd}`), { code: 'ENOTDIR' })
  if (launch.pty) {
    const { HostedTerminal } = await import('./terminal/hosted-terminal.ts')
    return HostedTerminal.start(launch, launch.pty)
  }
  const { HostedAgent } = await import('./agent/hosted-agent.ts')
  return HostedAgent.start(launch, folder)
}
