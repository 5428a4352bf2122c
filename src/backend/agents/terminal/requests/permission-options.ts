/*
 * Turns the permission changes that a program suggests into options for a person, and turns the id
 * of the chosen option back into an answer. Both directions build the same list from the
 * suggestions, so no table of ids is kept. That holds only while the answer gets the same
 * suggestions in the same order, because some ids contain a position in that list.
 */
import type { PermissionSuggestion } from '#common/agents/permission-suggestions.ts'
import type { HookPermissionOption } from '#common/session/attention.ts'

const allowOnceId = 'allow-once'
const denyId = 'deny'
const destinationPrefix = 'allow-always:'
const indexPrefix = 'allow-suggestion:'

/**
 * Whether a suggestion is offered by the place where it would be kept, as rules that allow are. Every other suggestion
 * is offered by itself.
 */
const namesDestination = ({ type, behavior }: PermissionSuggestion) => type === 'addRules' && behavior === 'allow'

function listAlwaysOptions(suggestions: readonly PermissionSuggestion[]) {
  // Allow rules get one option for each destination, with the first suggestion standing for its
  // group. Given two allow rules for `session` and then a `setMode`, the ids are
  // `allow-always:session` and `allow-suggestion:2`: the index counts in the whole list, not among
  // the ungrouped ones.
  const byDestination = Map.groupBy(suggestions.filter(namesDestination), ({ destination }) => destination)
  return [
    ...[...byDestination].map(([destination, [first]]) => ({
      optionId: destinationPrefix + destination,
      suggestion: first!,
    })),
    ...suggestions.flatMap((suggestion, suggestionIndex) =>
      namesDestination(suggestion) ? [] : { optionId: indexPrefix + suggestionIndex, suggestion, suggestionIndex },
    ),
  ]
}

export function terminalPermissionOptions(suggestions: readonly PermissionSuggestion[] = []): HookPermissionOption[] {
  const always = listAlwaysOptions(suggestions).map(({ suggestion, ...option }) => ({
    ...option,
    name: nameOf(suggestion),
    kind: 'allow_always' as const,
    scope: suggestion.destination,
  }))
  return [
    { optionId: allowOnceId, name: 'Allow once', kind: 'allow_once' },
    ...always,
    { optionId: denyId, name: 'Deny', kind: 'reject_once' },
  ]
}

/** The answer for a chosen option; undefined when the option was not offered. */
export function answerTerminalPermission(
  suggestions: readonly PermissionSuggestion[] | undefined,
  optionId: string,
): { allow: boolean; updatedPermissions?: PermissionSuggestion[] } | undefined {
  // The two fixed ids need no suggestions, so they are answered before the list is built.
  if (optionId === allowOnceId || optionId === denyId) return { allow: optionId === allowOnceId }
  const chosen = listAlwaysOptions(suggestions ?? []).find((option) => option.optionId === optionId)
  return chosen && { allow: true, updatedPermissions: [chosen.suggestion] }
}

/**
 * `session` and `cliArg` read the same, so two options can share a name; only their ids tell them
 * apart.
 */
const places: Record<PermissionSuggestion['destination'], string> = {
  session: 'for this session',
  cliArg: 'for this session',
  localSettings: 'in this project',
  projectSettings: 'for everybody in this project',
  userSettings: 'in all projects',
}

function nameOf({ type, destination, rules = [], mode, directories = [], behavior }: PermissionSuggestion): string {
  // A rule without content is named by its tool alone: `Bash` with `git status` gives `Bash(git
  // status)`, without it `Bash`.
  const ruleNames = rules.map(({ toolName, ruleContent }) => (ruleContent ? `${toolName}(${ruleContent})` : toolName))
  // Every phrase is built before one is picked, which is why `rules` and `directories` default to
  // empty lists: `join` would fail on a missing one.
  const actions: Record<PermissionSuggestion['type'], string> = {
    addRules: `Always ${behavior ?? 'apply'} ${ruleNames.join(', ')}`,
    replaceRules: `Allow, and replace the rules by ${ruleNames.join(', ')}`,
    removeRules: `Allow, and remove the rules ${ruleNames.join(', ')}`,
    setMode: `Allow, and switch to ${mode}`,
    addDirectories: `Always allow access to ${directories.join(', ')}`,
    removeDirectories: `Allow, and end access to ${directories.join(', ')}`,
  }
  return `${actions[type]} ${places[destination]}`
}
