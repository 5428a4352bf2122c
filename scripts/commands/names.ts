/*
 * Compares the catalogues of the contract with the names that the sources mention. checkNames
 * sorts the files into groups, and readNames reduces each group to its texts, patterns of composed
 * texts, and identifiers. Each kind of name is then looked for only in the groups where a mention
 * proves a use. What is missing goes through differences, which sets it against a list of known
 * exceptions, so that an outdated exception is a problem too.
 */
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseSync, Visitor, type ESTree } from 'vite'
import { EventCatalog, type EventName } from '#contract/events.ts'
import { HotkeyCatalog } from '#contract/hotkeys/catalog.ts'
import { english } from '#contract/messages/english.ts'
import { appearanceSettings, generalSettings, workSettings } from '#contract/settings/values.ts'
import { unansweredCommands } from '#ui/components/primitives/hotkeys/bindings.ts'
import { root } from '../setup/packages.js'
import type { ToolResult } from './tool.ts'
import { silentEvents, unshownTexts } from './unused-names.ts'

/** What a set of files names: whole texts, the fixed parts of composed ones, and identifiers. */
interface Names {
  texts: Set<string>
  composed: RegExp[]
  identifiers: Set<string>
}

/**
 * Finds texts, events, shortcuts and settings of the contract that one side lacks. Each name stands in the sources as it
 * is, or composed from a fixed beginning.
 */
export function checkNames(): ToolResult {
  // The messages and events.ts of the contract stay out: they declare the names, so every one of
  // them would be found there.
  const files = globSync('src/**/*.{ts,tsx}', { cwd: root })
    .map((file) => file.replaceAll('\\', '/'))
    .filter((file) => !/\.test\.|\/testing\/|\/contract\/(?:messages\/|events\.ts)/.test(file))
  const groups = Map.groupBy(files, groupOf)
  const names = (group: ReturnType<typeof groupOf>) => readNames(groups.get(group) ?? [])
  // The tables that declare shortcuts and settings are groups of their own. A text counts as shown
  // if they name it, but a shortcut or setting that only its own table names still counts as
  // unused.
  const [hotkeyTables, settingsTables] = [names('hotkey tables'), names('settings tables')]
  const [settingsPages, pages, others] = [names('settings pages'), names('pages'), names('others')]

  const problems = [
    ...differences('The text', 'is shown nowhere', 'is shown by now', {
      found: Object.keys(english).filter(
        (key) => !isNamed(key, [pages, others, settingsPages, hotkeyTables, settingsTables]),
      ),
      known: unshownTexts,
    }),
    ...differences('The event', 'lacks its emitter or its reader', 'has both by now', {
      found: (Object.keys(EventCatalog) as EventName[]).filter(
        (name) => !isNamed(name, [others]) || !isHeard(name, [pages, settingsPages]),
      ),
      known: silentEvents,
    }),
    ...differences('The shortcut', 'runs nothing', 'runs something by now', {
      // The menu's own items answer those of developers.
      found: HotkeyCatalog.filter(({ aliasOf, devOnly }) => !aliasOf && !devOnly)
        .map(({ id }) => id)
        .filter((id) => !isNamed(id, [pages, others, settingsPages])),
      known: unansweredCommands,
    }),
    // Its own page shows a setting, and follows none.
    ...differences('The setting', 'changes nothing', 'changes something by now', {
      found: Object.entries({ ...appearanceSettings, ...generalSettings, ...workSettings })
        .filter(([id, { key }]) => !isNamed(id, [pages, others]) && !isNamed(key, [pages, others]))
        .map(([id]) => id),
      known: new Set(),
    }),
  ]
  return { ok: problems.length === 0, output: problems.join('\n') }
}

/**
 * The first match wins, so the order matters: a bindings.ts in a hotkeys folder under src/ui must
 * be taken as a table before the last line would call it a page.
 */
function groupOf(file: string) {
  if (/\/contract\/hotkeys\/|\/hotkeys\/bindings\.ts$/.test(file)) return 'hotkey tables'
  if (file.includes('/contract/settings/')) return 'settings tables'
  if (file.startsWith('src/ui/settings/')) return 'settings pages'
  return file.startsWith('src/ui/') ? 'pages' : 'others'
}

/**
 * Works in both directions. With a and b found, and b and c known, it reports a as missing and c
 * as an entry to take off the list, while b stays silent. A name found twice is reported once.
 */
function differences(
  what: string,
  isMissing: string,
  isThere: string,
  { found, known }: { found: readonly string[]; known: ReadonlySet<string> },
): string[] {
  const names = new Set(found)
  return [
    ...names
      .difference(known)
      .values()
      .map((name) => `${what} ${name} ${isMissing}.`),
    ...known
      .difference(names)
      .values()
      .map((name) => `${what} ${name} ${isThere}: take it off its list.`),
  ]
}

/** A page reads again what a state event concerns, without naming the event. */
function isHeard(name: EventName, readers: readonly Names[]): boolean {
  const spec = EventCatalog[name]
  if ('droppable' in spec && spec.droppable !== false && spec.droppable.recovery.length > 0) return true
  // Turns the name of an event into that of its subscription: task-changed becomes onTaskChanged.
  const subscription = `on${name.replace(/(?:^|-)(\w)/g, (_, letter: string) => letter.toUpperCase())}`
  return isNamed(name, readers) || readers.some(({ identifiers }) => identifiers.has(subscription))
}

/**
 * A composed pattern has to match the whole name, as a fixed text does.
 */
const isNamed = (name: string, places: readonly Names[]) =>
  places.some(({ texts, composed }) => texts.has(name) || composed.some((pattern) => pattern.test(name)))

/**
 * Matches a call through an object, such as crypto.randomUUID(), whatever the object is called.
 */
const isRandomId = (expression: ESTree.Expression) =>
  expression.type === 'CallExpression' &&
  expression.callee.type === 'MemberExpression' &&
  expression.callee.property.type === 'Identifier' &&
  expression.callee.property.name === 'randomUUID'

function readNames(files: readonly string[]): Names {
  const names: Names = { texts: new Set(), composed: [], identifiers: new Set() }
  // A single visitor serves all files of the group and adds to the same names, so a result no
  // longer tells which file named what.
  const visitor = new Visitor({
    Literal({ value }) {
      if (typeof value === 'string') names.texts.add(value)
    },
    Identifier: ({ name }) => void names.identifiers.add(name),
    TemplateLiteral({ quasis, expressions }) {
      // A new id names nothing.
      if (expressions.some(isRandomId)) return
      // The fixed pieces around the expressions. A template without expressions has one piece and
      // is a plain text. Otherwise the first piece needs at least three characters, or the pattern
      // would match too much: one made of "state." and an expression matches state.done, but not
      // state. alone, as each gap stands for at least one character.
      const parts = quasis.map(({ value }) => value.cooked ?? '')
      if (parts.length === 1) names.texts.add(parts[0]!)
      else if (/^[\w.-]{3,}$/.test(parts[0]!) && parts.every((part) => /^[\w.-]*$/.test(part)))
        names.composed.push(new RegExp(`^${parts.map((part) => RegExp.escape(part)).join('.+')}$`))
    },
  })
  for (const file of files) visitor.visit(parseSync(file, readFileSync(join(root, file), 'utf8')).program)
  return names
}
