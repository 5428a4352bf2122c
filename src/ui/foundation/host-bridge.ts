import type { HostBridge } from '#contract/desktop-channels/host-bridge.ts'

export type { HostBridge }

/** Nothing in a plain browser. */
export const getHostBridge = (): HostBridge | undefined => (globalThis as { __native?: HostBridge }).__native
