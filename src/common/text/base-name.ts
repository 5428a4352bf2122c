/** The last segment of a path or an address, whichever system wrote it. */
export const baseName = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path
