import type { RestartCost, StoppedWork } from '#common/remote/restart-cost.ts'
import { isBusy } from '#common/session/state.ts'
import type { TerminalRecord } from '#common/terminal/records.ts'
import type { BackendRoot } from '../backend-root.ts'

type Lifetime = Pick<TerminalRecord, 'persistent' | 'endsWithOrvane'>

const endsWithUs = ({ persistent, endsWithOrvane }: Lifetime, endsPersistent: boolean) =>
  endsPersistent || !persistent || endsWithOrvane === true

/**
 * Terminals whose program will end with this back end, or with the persistent shells. Agents in terminals count as
 * sessions.
 */
export const listEndingTerminals = (terminals: Pick<BackendRoot['terminal'], 'listBusy'>, endsPersistent: boolean) =>
  terminals.listBusy((terminal) => endsWithUs(terminal, endsPersistent))

/** Whether there may be such terminals. The answer comes at once, because the system isn't asked what runs in them. */
export const mayEndTerminals = (terminals: Pick<BackendRoot['terminal'], 'listTerminals'>, endsPersistent: boolean) =>
  terminals.listTerminals().some((terminal) => !terminal.exited && endsWithUs(terminal, endsPersistent))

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
