import { runQm, type QmTool } from '#backend/agents/terminal/hooks/qm/qm-command.ts'
import type { ScopedLogger } from '#backend/foundation/logging/logger.ts'

const updateTimeoutMs = 5 * 60_000

/** Lets the `qm` tool update itself, where this installation has one. A failure is only logged. */
export async function updateQmCli(tool: QmTool | undefined, parent: ScopedLogger): Promise<void> {
  if (!tool) return
  const logger = parent.child('cli-updater')
  const { ok, output } = await runQm(
    tool,
    ['update'],
    { source: 'cli-updater.update', timeoutMs: updateTimeoutMs },
    logger,
  )
  if (ok) logger.info('qm CLI update complete')
  else logger.warn('qm CLI update failed', { message: output.message, stderr: output.stderr })
}
