import type { RestartCost, StoppedWork } from '#common/remote/restart-cost.ts'
import { isBusy } from '#common/session/state.ts'
import type { BackendRoot } from '../backend-root.ts'

/**
 * Terminals whose program ends with this back end, or with persistent shells too. Agents in terminals count as sessions.
 */
export const listEndingTerminals = (terminals: Pick<BackendRoot['terminal'], 'listBusy'>, endsPersistent: boolean) =>
  terminals.listBusy(({ persistent, endsWithOrvane }) => endsPersistent || !persistent || endsWithOrvane === true)

export async function readRestartCost({
  agent,
  terminal,
  orbiterInstallation,
}: Pick<BackendRoot, 'agent' | 'terminal' | 'orbiterInstallation'>): Promise<RestartCost> {
  const outlivesUs = orbiterInstallation.survivalSupport.survivesBackend
  const terminals = await listEndingTerminals(terminal, !outlivesUs)
  const agents = outlivesUs ? [] : agent.listSessions().filter(({ state }) => isBusy(state))
  const describe = (kind: StoppedWork['kind'], label: string): StoppedWork => ({ kind, ...(label && { label }) })
  return {
    stops: [
      ...agents.map(({ label }) => describe('agent', label)),
      ...terminals.map(({ label, command }) => describe('terminal', command ?? label)),
    ],
  }
}
