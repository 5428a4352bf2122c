/**
 * What stands where a service is still to be built. Ports and callbacks are required, so whoever has nothing to pass yet
 * passes one of these by name. This file only shrinks: who builds the real side deletes its stand-in.
 */
import type { ProviderCredentialLookup } from '#backend/repos/network/provider-credentials.ts'
import type { Telemetry } from './services.ts'

/** Nothing collects usage events. */
export const noTelemetry: Telemetry = { track() {} }

/** The desktop runs no speech models. */
export const noVoiceRuntime = { createVoiceRuntime: () => null, mirrorVoiceRuntime() {} }

/** Windows of the desktop have no origin for pages that agents made; the HTTP server serves them. */
export const noArtifactOrigin = (): void => {}

/** No git host is connected, so git signs in with the person's own credentials. */
export const noProviderGitCredential: ProviderCredentialLookup = async () => undefined
