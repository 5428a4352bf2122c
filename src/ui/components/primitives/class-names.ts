export type ClassValue = string | false | null | undefined | readonly ClassValue[] | Readonly<Record<string, unknown>>

/**
 * One class string out of texts, lists and maps from a class to whether it applies.
 *
 * Order doesn't decide which style wins: the controls' own styles lie in the cascade layer `controls`, so that any
 * class of a caller beats them.
 */
export function mergeClassNames(...values: readonly ClassValue[]): string {
  return values.flatMap(listClasses).join(' ')
}

function listClasses(value: ClassValue): string[] {
  if (!value) return []
  if (typeof value === 'string') return [value]
  if (isList(value)) return value.flatMap(listClasses)
  return Object.keys(value).filter((name) => value[name])
}

const isList = (value: object): value is readonly ClassValue[] => Array.isArray(value)
