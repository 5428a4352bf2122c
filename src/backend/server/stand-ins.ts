/**
 * What stands where a service is still to be built. Ports and callbacks are required, so whoever has nothing to pass yet
 * passes one of these by name. This file only shrinks: who builds the real side deletes its stand-in.
 */
import type { Telemetry } from './services.ts'

/** Nothing collects usage events. */
export const noTelemetry: Telemetry = { track() {} }

/** Only the account service knows of organisations, and it sends no rules for agents. */
export const noOrgPolicy = (): null => null
