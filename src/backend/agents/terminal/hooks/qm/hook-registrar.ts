import { rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { parseJson, recordOf } from '#common/json/read.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import { runQm, type QmRun, type QmTool } from './qm-command.ts'

export type DiscoveryCheck = 'intact' | 'reregistered' | 'failed' | 'inactive'

export interface HookRepair {
  registered: boolean
  hooksInstalled: boolean
}

/** Hooks that belong in an agent's data folder. */
export interface DataFolderHookTarget {
  client: string
  env: Record<string, string>
  /** Installs the hooks even where they seem to be in place. */
  force: boolean
}

export interface HookRegistrarOptions {
  /** The tool; without it nothing is run, and there is no record that could be lost. */
  qm: QmTool | undefined
  logger: ScopedLogger
  /** Where the hook server listens; undefined while it is stopped. */
  endpoint: () => { serverUrl: string; token: string } | undefined
  defaultClients: () => string[]
  dataFolderTargets: () => DataFolderHookTarget[]
  now?: () => number
}

type InstallOptions = Pick<QmRun, 'timeoutMs' | 'env'> & { force?: boolean }

const clientId = 'orvane'
const registrationId = 'orvane-hooks'
const checkEveryMs = 60_000
const reregisterBackOffMs = 5 * 60_000
const repairTimeoutMs = 20_000
const notInstalledWording = /\bnot (?:installed|found|detected)\b/i
const successStatuses: unknown[] = ['installed', 'updated', 'unchanged']
const notInstalledStatus = 'not-installed'

/** Keeps the `qm` tool's relay installed in agent programs and pointed at the hook server. */
export class HookRegistrar {
  readonly #options: HookRegistrarOptions
  readonly #queue = createKeyedQueue()
  #failedAt: number | undefined
  #failureLogged = false
  #timer: NodeJS.Timeout | undefined

  constructor(options: HookRegistrarOptions) {
    this.#options = options
  }

  resetForBoot(): void {
    this.#failedAt = undefined
    this.#failureLogged = false
  }

  async register(timeoutMs?: number): Promise<boolean> {
    const { qm, endpoint, logger } = this.#options
    const { serverUrl, token } = endpoint() ?? {}
    if (!qm || !serverUrl || !token) return false
    const args = [
      'agents',
      'register',
      '--client',
      clientId,
      '--id',
      registrationId,
      '--token',
      token,
      '--address',
      serverUrl,
    ]
    const { ok, output } = await runQm(qm, args, { source: 'hooks.agents-register', timeoutMs, secret: token }, logger)
    if (ok) logger.info('qm agents register complete', { serverUrl })
    else logger.warn('qm agents register failed', output)
    return ok
  }

  async installForClient(client: string, options: InstallOptions = {}): Promise<boolean> {
    const { logger } = this.#options
    const outcome = await this.#runInstall([client], options)
    if (!outcome) return false
    const { ok, output } = outcome
    const isAbsent = !ok && notInstalledWording.test(`${output.stdout}\n${output.stderr}`)
    if (ok || isAbsent) this.#logInstalled(client, isAbsent)
    else logger.warn('qm ai hook install failed', { client, ...output })
    return ok || isAbsent
  }

  async installForClients(clients: string[], options: InstallOptions = {}): Promise<boolean | 'unreadable'> {
    const { logger } = this.#options
    const outcome = await this.#runInstall([...clients, '--json'], options)
    if (!outcome) return false
    const statuses = recordOf(parseJson(outcome.output.stdout))
    if (!statuses) {
      logger.warn('qm ai hook install gave no readable result', { clients, ...outcome.output })
      return 'unreadable'
    }
    let allInstalled = true
    for (const client of clients) {
      const status = statuses[client] ?? 'failed'
      if (successStatuses.includes(status) || status === notInstalledStatus) {
        this.#logInstalled(client, status === notInstalledStatus)
      } else {
        logger.warn('qm ai hook install failed', { client, status })
        allInstalled = false
      }
    }
    return allInstalled
  }

  /**
   * Installs the clients' own hooks, and then those in data folders. With `force`, only the hooks of `clients` are
   * forced there.
   */
  async installHooks(clients = this.#options.defaultClients(), options: InstallOptions = {}): Promise<boolean> {
    if (!this.#options.qm) return false
    const batch = clients.length > 1 ? await this.installForClients(clients, options) : 'unreadable'
    let allInstalled = batch !== false
    // A tool that doesn't know the batch form takes one client at a time.
    for (const client of batch === 'unreadable' ? clients : []) {
      if (!(await this.installForClient(client, options))) allInstalled = false
    }
    for (const { client, env, force } of this.#options.dataFolderTargets()) {
      const isForced = force || (options.force && clients.includes(client))
      if (!(await this.installForClient(client, { ...options, env, force: isForced }))) allInstalled = false
    }
    return allInstalled
  }

  startBootInstall(): void {
    this.installHooks().catch((err: unknown) => this.#options.logger.warn('qm ai hook install failed', { err }))
  }

  startChecks(): void {
    if (this.#options.qm) this.#timer ??= setInterval(() => void this.checkDiscovery(), checkEveryMs).unref()
  }

  /** Removes the record of the hook server, so that the tool's relay sends the token to nobody else. */
  async stop(): Promise<void> {
    const { qm, logger } = this.#options
    clearInterval(this.#timer)
    this.#timer = undefined
    if (!qm) return
    await rm(discoveryFileOf(qm), { force: true }).catch((err: unknown) =>
      logger.debug('discovery file stays', { err }),
    )
  }

  checkDiscovery(): Promise<DiscoveryCheck> {
    return this.#queue
      .run('', () => this.#check())
      .catch((err: unknown) => {
        this.#options.logger.warn('hook discovery check failed', { err })
        return 'failed'
      })
  }

  repair(clients?: string[]): Promise<HookRepair> {
    const { qm, endpoint } = this.#options
    return this.#queue.run('', async () => {
      if (!qm || !endpoint()) return { registered: false, hooksInstalled: false }
      const [registered, hooksInstalled] = await Promise.all([
        this.register(repairTimeoutMs),
        this.installHooks(clients, { force: true, timeoutMs: repairTimeoutMs }),
      ])
      if (!endpoint()) {
        await this.stop()
        return { registered: false, hooksInstalled }
      }
      if (registered) this.resetForBoot()
      return { registered, hooksInstalled }
    })
  }

  async #check(): Promise<DiscoveryCheck> {
    const { qm, endpoint, logger, now = Date.now } = this.#options
    const serverUrl = endpoint()?.serverUrl
    if (!serverUrl) return 'inactive'
    if (!qm) return 'intact'
    const reason = await findDiscoveryFault(qm, serverUrl)
    if (!endpoint()) return 'inactive'
    if (!reason) {
      this.resetForBoot()
      return 'intact'
    }
    if (this.#failedAt !== undefined && now() - this.#failedAt < reregisterBackOffMs) return 'failed'
    const ok = await this.register()
    if (!endpoint()) {
      await this.stop()
      return 'inactive'
    }
    this.#failedAt = ok ? undefined : now()
    if (ok || !this.#failureLogged) logger.warn('hook discovery file lost; re-registering with qm', { reason, ok })
    this.#failureLogged = !ok
    return ok ? 'reregistered' : 'failed'
  }

  async #runInstall(words: string[], { force, ...run }: InstallOptions) {
    const { qm, logger } = this.#options
    const args = ['ai', 'hook', 'install', ...words, ...(force ? ['--force'] : [])]
    return qm && runQm(qm, args, { ...run, source: 'hooks.ai-hook-install' }, logger)
  }

  #logInstalled(client: string, isAbsent: boolean): void {
    const message = isAbsent
      ? 'qm ai hook install skipped; the client is not installed here'
      : 'qm ai hook install complete'
    this.#options.logger.info(message, { client })
  }
}

const discoveryFileOf = ({ path }: QmTool) => join(dirname(path), 'agents', `${registrationId}.json`)

async function findDiscoveryFault(qm: QmTool, serverUrl: string): Promise<string | undefined> {
  const text = await readOutsideText(discoveryFileOf(qm)).catch(() => undefined)
  if (text === undefined) return 'missing'
  return recordOf(parseJson(text))?.address === serverUrl ? undefined : 'another-address'
}
