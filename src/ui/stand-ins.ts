/**
 * What stands where a service or a screen is still to be built. Ports and callbacks are required, so whoever has nothing to
 * pass yet passes one of these by name. This file only shrinks: who builds the real side deletes its stand-in.
 */
import type { ConnectSite } from './foundation/client/connect-site.ts'
import type { OutsideApps } from './foundation/outside-apps.ts'

/** The back end opens no files in editors or other applications yet, so file names are no links. */
export const noOutsideApps: OutsideApps | null = null

/** There is no relay, and so no site that signs browsers in for it. */
export const noConnectSite: ConnectSite | undefined = undefined

/** No window is bound to another machine yet. */
export const noRemoteBinding = async (): Promise<undefined> => undefined
