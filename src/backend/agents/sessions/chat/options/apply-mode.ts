/*
 * Switches a session to a mode, through the agent's mode option where it offers one and by the
 * mode request otherwise, and turns a refusal into a logged warning and false instead of an
 * exception.
 */
import { ChatSession } from '../state.ts'
import { findModeOption } from '#common/agents/selection/config-options.ts'

/** Sets the mode. False when the agent refuses. */
export async function applyMode(session: ChatSession, modeId: string): Promise<boolean> {
  const { logger, configOptions } = session
  const configId = findModeOption(configOptions)?.id
  try {
    await (configId === undefined ? session.setMode(modeId) : session.setConfigOption(configId, modeId))
    return true
  } catch (err) {
    if (configId === undefined) logger.warn('applyOverrides: setMode failed', { err, modeId })
    else logger.warn('applyOverrides: setConfigOption (mode) failed', { err, configId, modeId })
    return false
  }
}
