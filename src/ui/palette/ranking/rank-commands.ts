/*
 * Decides which commands the palette lists and under which headings. Without a query, commands
 * that fit the context and those often used form a recent group, and the rest follow in groups of
 * a fixed order. With a query there is one group without a heading, where matches of the label
 * come before matches of keywords.
 */
import type { UseCounts } from '#common/task-query/rank-tasks.ts'
import { foldLetters } from '#common/text/fold-letters.ts'
import { fuzzyRank } from '#common/text/fuzzy-rank.ts'
import type { HotkeyGroup } from '#contract/hotkeys/catalog.ts'
import type { PaletteCommand, PaletteCommandGroup } from './palette-command.ts'

const mostMatches = 100
const mostContextCommands = 3

/** For somebody who has used nothing yet. */
const defaultRanks: Readonly<Record<string, number>> = {
  'hotkey:new-task': 0.9,
  'hotkey:open-settings': 0.8,
  'hotkey:go-to-next-needs-you-task': 0.7,
  'hotkey:toggle-ask-orvane': 0.6,
}

/**
 * The order here is the order on screen, as `placeOf` uses the index as the sort key.
 */
const hotkeyGroups: readonly HotkeyGroup[] = [
  'general',
  'navigation',
  'dashboard',
  'taskPage',
  'chat',
  'changes',
  'codeView',
]
const laterKinds: readonly PaletteCommand['kind'][] = ['profile', 'window', 'organization', 'remote']

interface RankOptions {
  cap?: number
  /** Commands that fit where the person is, the nearest first. */
  contextIds?: readonly string[]
}

interface Headings {
  ofGroup: (first: PaletteCommand) => string
  recent: string
}

export function rankPaletteCommands(
  query: string,
  commands: readonly PaletteCommand[],
  uses: UseCounts,
  headings: Headings,
  { cap = 10, contextIds = [] }: RankOptions = {},
): PaletteCommandGroup[] {
  if (query.trim() !== '') return [{ commands: matchCommands(query.trim(), commands, uses) }]

  const usesOf = ({ key }: PaletteCommand) => uses.get(key) ?? 0
  // Ids without a command vanish through the empty array. The limit also respects `cap`, as
  // otherwise `cap - context.length` could turn negative and `slice` would count from the end.
  const context = contextIds
    .flatMap((id) => commands.find(({ key }) => key === commandKeyOf(id)) ?? [])
    .slice(0, Math.min(mostContextCommands, cap))
  // The default ranks stay below 1, so a single use of any command beats them: 1 goes before the
  // 0.9 of `hotkey:new-task`.
  const rankOf = (command: PaletteCommand) => Math.max(usesOf(command), defaultRanks[command.key] ?? 0)
  const ranked = commands
    .filter((command) => !context.includes(command) && rankOf(command) > 0)
    .toSorted((a, b) => rankOf(b) - rankOf(a))
    .slice(0, cap - context.length)
  const recent = [...context, ...ranked]
  const rest = commands.filter((command) => !recent.includes(command))
  // Whatever is in the recent group has been taken out before, so no command is listed twice and a
  // group that is used up doesn't appear.
  const groups = [...Map.groupBy(rest, placeOf)]
    .toSorted(([a], [b]) => a - b)
    .map(([, own]) => ({ heading: headings.ofGroup(own[0]!), commands: own }))
  if (recent.length === 0) return groups
  // Commands can be in the recent group through the context or a default rank alone. Those have no
  // uses and are left out here.
  const usedKeys = new Set(recent.filter((command) => usesOf(command) > 0).map(({ key }) => key))
  return [{ heading: headings.recent, commands: recent, usedKeys }, ...groups]
}

export const commandKeyOf = (hotkeyId: string): string => `hotkey:${hotkeyId}`

function matchCommands(query: string, commands: readonly PaletteCommand[], uses: UseCounts): PaletteCommand[] {
  const byLabel = fuzzyRank(query, commands, ({ label }) => label, {
    limit: mostMatches,
    tieBreak: ({ key }) => -(uses.get(key) ?? 0),
  }).map(({ item }) => item)
  const words = foldLetters(query).split(/\s+/)
  const covers = (keywords: readonly string[] = []) =>
    words.every((word) => keywords.some((keyword) => foldLetters(keyword).startsWith(word)))
  // Commands already found by their label are skipped, so each appears once.
  const byKeyword = commands.filter((command) => !byLabel.includes(command) && covers(command.keywords))
  return [...byLabel, ...byKeyword]
}

function placeOf(command: PaletteCommand): number {
  if (command.kind === 'hotkey') return hotkeyGroups.indexOf(command.group)
  const later = laterKinds.indexOf(command.kind)
  // Places 0 to 6 belong to the hotkey groups and 7 to 10 to the later kinds. A kind in neither
  // list, such as `settings-page`, gets 11 and comes last.
  return hotkeyGroups.length + (later < 0 ? laterKinds.length : later)
}
