/*
 * Reads permission suggestions out of untyped input. Each entry is judged alone: one without a
 * known type and destination is dropped, while an optional member that doesn't fit is merely left
 * out, so one bad entry never costs the others.
 */
import { isText } from '#common/json/checks.ts'
import { isRecord } from '#common/json/read.ts'

const types = ['addRules', 'replaceRules', 'removeRules', 'setMode', 'addDirectories', 'removeDirectories'] as const
const destinations = ['userSettings', 'projectSettings', 'localSettings', 'session', 'cliArg'] as const
const behaviors = ['allow', 'deny', 'ask'] as const

/** How an agent program offers to change its permissions together with an answer. */
export interface PermissionSuggestion {
  type: (typeof types)[number]
  destination: (typeof destinations)[number]
  rules?: { toolName: string; ruleContent?: string }[]
  behavior?: (typeof behaviors)[number]
  mode?: string
  directories?: string[]
}

/**
 * Returns the entry from the list, not the input, which gives the result its narrow type without a
 * cast.
 */
const oneOf = <Known>(known: readonly Known[], value: unknown) => known.find((entry) => entry === value)

export function parsePermissionSuggestions(value: unknown): PermissionSuggestion[] {
  if (!Array.isArray(value)) return []
  return value.filter(isRecord).flatMap(({ rules, mode, directories, ...posted }) => {
    const type = oneOf(types, posted.type)
    const destination = oneOf(destinations, posted.destination)
    const behavior = oneOf(behaviors, posted.behavior)
    // An unknown `behavior` doesn't drop the entry: type 'setMode' for 'session' with behavior 'x'
    // still comes through, just without `behavior`.
    if (!type || !destination) return []
    return {
      type,
      destination,
      ...(Array.isArray(rules) && { rules: readRules(rules) }),
      ...(behavior && { behavior }),
      ...(isText(mode) && { mode }),
      ...(Array.isArray(directories) && { directories: directories.filter(isText) }),
    }
  })
}

/**
 * Rules without a text `toolName` vanish, so the list may end up empty yet still be present.
 */
const readRules = (rules: unknown[]) =>
  rules
    .filter(isRecord)
    .flatMap(({ toolName, ruleContent }) =>
      isText(toolName) ? { toolName, ...(isText(ruleContent) && { ruleContent }) } : [],
    )
