/**
 * What stands where a service is still to be built. Ports and callbacks are required, so whoever has nothing to pass yet
 * passes one of these by name. This file only shrinks: who builds the real side deletes its stand-in.
 */
import { AdapterLaunchError } from '#backend/agents/launch/launch-errors.ts'
import type { ManagerPorts, ChatObservers } from '#backend/agents/sessions/manager/manager-ports.ts'
import type { TerminalAgents } from '#backend/agents/sessions/manager/ports/terminal-agents.ts'
import type { BranchSyncEngine } from '#backend/repos/batch/ports.ts'
import type { Telemetry } from './services.ts'

/** Nothing collects usage events. */
export const noTelemetry: Telemetry = { track() {} }

/** The desktop runs no speech models. */
export const noVoiceRuntime = { createVoiceRuntime: () => null, mirrorVoiceRuntime() {} }

/** Windows of the desktop have no origin for pages that agents made; the HTTP server serves them. */
export const noArtifactOrigin = (): void => {}

/** No engine syncs branches: a batch update can detect nothing, and skips every item with `error`. */
export const noBranchSync = (): BranchSyncEngine => ({
  status: async () => ({ locked: false, state: 'idle', hasResolved: false }),
  detect: async () => undefined,
  update: () => Promise.reject(new Error('Branches cannot be synced here.')),
  rollback: () => Promise.reject(new Error('Branches cannot be synced here.')),
})

/** Every agent runs as a chat. */
export const noTerminalAgents: TerminalAgents = {
  async launch({ request: { adapterId } }) {
    throw new AdapterLaunchError(`${adapterId} cannot be started in a terminal here.`, 'launch_refused')
  },
  closeOwnedTerminals: async () => {},
  teardown: async () => {},
  reportEnd: () => {},
  emitStateChanged: () => {},
  applyOverrides: async () => {},
  send: async () => {},
  isInputOccupied: () => false,
  interrupt: async () => {},
  stagedPromptAhead: () => 'none',
  stagesUnattendedPrompt: () => false,
  deliveryPending: () => false,
  firstTurnHold: () => 'none',
  holdUnattendedSend: () => {},
  claimStagedTerminalPrompt: () => undefined,
  pasteStagedInput: async () => false,
  settleStagedSubmission: () => {},
  attachToTerminal: async () => false,
  prefillTerminalInput: async () => false,
  unconfirmedStopProof: () => undefined,
  retireUnconfirmedStop: async () => false,
  findBackgroundWorker: async () => undefined,
  hasPlatformSession: () => false,
  recordObservation: () => {},
  recordTranscriptTitle: () => {},
  recordPromptCache: () => {},
  noteTranscriptContinuation: () => {},
  settleOpenPrompts: () => {},
  answerRequest: () => 'already-decided',
  relaunchBlocker: () => undefined,
  forgetSession: () => {},
  markSessionsForShutdown: () => {},
}

/** Only the account service knows of organisations, and it sends no rules for agents. */
export const noOrgPolicy = (): null => null
