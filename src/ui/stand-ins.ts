/**
 * What stands where a service or a screen is still to be built. Ports and callbacks are required, so whoever has nothing to
 * pass yet passes one of these by name. This file only shrinks: who builds the real side deletes its stand-in.
 */
import type { ConnectSite } from './foundation/client/connect-site.ts'

/** There is no relay, and so no site that signs browsers in for it. */
export const noConnectSite: ConnectSite | undefined = undefined
