/*
 * Keeps the last launch choice as a stored value, together with the last choice for each agent and
 * account.
 */
import { usePageValue } from '#ui/foundation/page-value.ts'
import { createStoredValue } from '#ui/foundation/stored-value.ts'
import { agentPickKey } from '#ui/work/agents/adapter-capabilities.ts'
import {
  parseStoredLaunchChoice,
  type SessionLaunchOverrides,
  type StoredLaunchChoice,
} from '#ui/work/agents/launch-choice.ts'

const storedChoice = createStoredValue('launchChoice', parseStoredLaunchChoice)

/** The launch choice that the person made last, in any form of Orvane. */
export const useStoredLaunchChoice = (): StoredLaunchChoice | null => usePageValue(storedChoice)

export const readStoredLaunchChoice = storedChoice.read

export const rememberLaunchChoice = (chosen: SessionLaunchOverrides): void =>
  storedChoice.update((before) => {
    const { adapterIdOverride: adapterId, accountId } = chosen
    // Replaces just the entry of this agent and account. Without an adapterIdOverride nothing is
    // added, and a missing earlier value counts as empty.
    const byAgent = { ...before?.byAgent, ...(adapterId && { [agentPickKey({ adapterId, accountId })]: chosen }) }
    return { ...chosen, byAgent }
  })
