/** Compares by code units: the same order in every language. */
export const compareText = (one: string, other: string): number => (one < other ? -1 : Number(one > other))

/** Whatever the case. A missing text is the same as none. */
export const isSameText = (one: string | undefined, other: string | undefined): boolean =>
  one !== undefined && one.toLowerCase() === other?.toLowerCase()
