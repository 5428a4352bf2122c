import { errorMessage } from '#common/text/error-message.ts'
import { compareVersions } from '#common/text/version-order.ts'
import type { AdapterHost } from '#backend/agents/adapters/adapter-host.ts'
import type { AgentAdapter } from '#backend/agents/adapters/agent-adapter.ts'
import { classifyFailure } from './classify-failure.ts'
import { AgentRuntimeUnsupportedError, LaunchFailure } from './launch-errors.ts'

/**
 * Explains a failure that may come from an old program, of which a bridge tells only an unknown option or a closed
 * stream. Answers a failure that says what to do, or the given one when the program isn't to blame.
 */
export async function blameOldProgram(
  failure: unknown,
  adapter: AgentAdapter,
  programVersion: AdapterHost['programVersion'],
): Promise<unknown> {
  const { id, name, bridgeMadeFor } = adapter
  if (!bridgeMadeFor || failure instanceof LaunchFailure || classifyFailure(failure) === 'cancelled') return failure
  const version = await programVersion(adapter).catch(() => null)
  if (!version || compareVersions(version.split('-')[0]!, bridgeMadeFor) >= 0) return failure
  const command = adapter.updateArgs && [adapter.command, ...adapter.updateArgs].join(' ')
  const advice = `Update it${command ? ` with "${command}"` : ''}, then try again.`
  const message = `${name} ${version} did not start, and may be too old: chats are made for ${bridgeMadeFor} or newer.`
  return new AgentRuntimeUnsupportedError(id, name, `${message} ${advice} (${errorMessage(failure)})`)
}
