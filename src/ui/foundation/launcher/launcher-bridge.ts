import type { LauncherBridge } from '#contract/desktop-channels/launcher.ts'

/** Empty in a plain browser. */
export const getLauncherBridge = (): LauncherBridge => (globalThis as { launcher?: LauncherBridge }).launcher ?? {}
