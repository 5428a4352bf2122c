/** The entries of a list that git was asked for with `-z`. */
export const splitNul = (output: string): string[] => output.split('\0').filter(Boolean)
