/**
 * What stands where a service is still to be built. Ports and callbacks are required, so whoever has nothing to pass yet
 * passes one of these by name. This file only shrinks: who builds the real side deletes its stand-in.
 */
import type { BranchSyncEngine } from '#backend/repos/batch/ports.ts'
import { withoutDesktop, type DesktopPorts } from './host/host-ports.ts'
import type { Telemetry } from './services.ts'

/** The desktop shows no notifications for the back end, and opens nothing in other programs: "not supported". */
export const noDesktopPorts: DesktopPorts = withoutDesktop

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

/** Only the account service knows of organisations, and it sends no rules for agents. */
export const noOrgPolicy = (): null => null
