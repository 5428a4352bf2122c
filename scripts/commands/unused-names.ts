/**
 * Exports two read-only sets, both empty, so a lookup finds nothing.
 */
export const unshownTexts: ReadonlySet<string> = new Set([])
export const silentEvents: ReadonlySet<string> = new Set([])
