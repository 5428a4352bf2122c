import type { BackendEventEmitter } from '#backend/foundation/events/backend-events.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'
import type { SettingsStore } from '#backend/storage/settings.ts'
import { runQm, type QmTool } from './qm-command.ts'

export interface McpCliInstallerOptions {
  qm: QmTool
  events: BackendEventEmitter
  settings: Pick<SettingsStore, 'getSettingParsed'>
  logger: ScopedLogger
  /** The pauses before a retry, by the number of failures in a row. */
  retryDelaysMs?: readonly number[]
}

const sessionLabel = 'orvane-mcp-install'

/** Installs the `qm` tool's MCP server for command-line agents, while `qmMcp.installEnabled` wants it. */
export class McpCliInstaller {
  readonly #options: McpCliInstallerOptions
  readonly #logger: ScopedLogger
  #installed = false
  #isInstalling = false
  #failures = 0
  /** Counts the installs that were begun: the result of an earlier one no longer counts. */
  #generation = 0
  #retryTimer: NodeJS.Timeout | undefined
  #shutDown = false

  constructor(options: McpCliInstallerOptions) {
    this.#options = options
    this.#logger = options.logger.child('qm-mcp-install')
  }

  start(): void {
    this.#options.events.on('settings-changed', this.#reconcileSoon)
    this.#reconcileSoon()
  }

  shutdown(): void {
    this.#options.events.off('settings-changed', this.#reconcileSoon)
    this.#shutDown = true
    this.#generation++
    clearTimeout(this.#retryTimer)
  }

  readonly #reconcileSoon = (): void => {
    this.#reconcile().catch((err: unknown) => this.#logger.warn('reconcile failed', { err }))
  }

  async #reconcile(): Promise<void> {
    const { settings, retryDelaysMs = [30_000, 120_000, 600_000] } = this.#options
    if (this.#shutDown) return
    clearTimeout(this.#retryTimer)
    if (settings.getSettingParsed('qmMcp.installEnabled') === false) {
      this.#installed = false
      this.#failures = 0
      this.#generation++
      return
    }
    if (this.#installed || this.#isInstalling) return
    const generation = this.#generation
    this.#isInstalling = true
    const ok = await this.#install().finally(() => (this.#isInstalling = false))
    if (generation !== this.#generation) return this.#reconcile()
    this.#installed = ok
    this.#failures = ok ? 0 : this.#failures + 1
    const delayMs = retryDelaysMs[this.#failures - 1]
    if (delayMs !== undefined) this.#retryTimer = setTimeout(this.#reconcileSoon, delayMs).unref()
  }

  async #install(): Promise<boolean> {
    const args = ['mcp', 'install', '--type=cli', `--session=${sessionLabel}`]
    const { ok, output } = await runQm(this.#options.qm, args, { source: 'qm-mcp.install' }, this.#logger)
    if (ok) this.#logger.info('qm MCP install complete')
    else this.#logger.warn('qm MCP install failed', output)
    return ok
  }
}
