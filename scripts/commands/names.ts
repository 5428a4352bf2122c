import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseSync, Visitor } from 'vite'
import { EventCatalog, type EventName } from '#contract/events.ts'
import { HotkeyCatalog } from '#contract/hotkeys/catalog.ts'
import { english } from '#contract/messages/english.ts'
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
 * Finds texts, events and shortcuts of the contract that one side lacks. Each name stands in the sources as it is, or
 * composed from a fixed beginning.
 */
export function checkNames(): ToolResult {
  const files = globSync('src/**/*.{ts,tsx}', { cwd: root })
    .map((file) => file.replaceAll('\\', '/'))
    .filter((file) => !/\.test\.|\/testing\/|\/contract\/(?:messages\/|events\.ts)/.test(file))
  const hotkeyTables = readNames(files.filter(isHotkeyTable))
  const pages = readNames(files.filter((file) => file.startsWith('src/ui/') && !isHotkeyTable(file)))
  const others = readNames(files.filter((file) => !file.startsWith('src/ui/') && !isHotkeyTable(file)))
  const isNamed = (name: string, ...more: Names[]) =>
    [pages, others, ...more].some(({ texts, composed }) => texts.has(name) || composed.some((each) => each.test(name)))

  const problems = [
    ...differences('The text', 'is shown nowhere', 'is shown by now', {
      found: Object.keys(english).filter((key) => !isNamed(key, hotkeyTables)),
      known: unshownTexts,
    }),
    ...differences('The event', 'lacks its emitter or its reader', 'has both by now', {
      found: (Object.keys(EventCatalog) as EventName[]).filter(
        (name) => !others.texts.has(name) || !isHeard(name, pages, others),
      ),
      known: silentEvents,
    }),
    ...differences('The shortcut', 'runs nothing', 'runs something by now', {
      // The menu's own items answer those of developers.
      found: HotkeyCatalog.filter(({ id, aliasOf, devOnly }) => !aliasOf && !devOnly && !isNamed(id)).map(
        ({ id }) => id,
      ),
      known: unansweredCommands,
    }),
  ]
  return { ok: problems.length === 0, output: problems.join('\n') }
}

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
function isHeard(name: EventName, pages: Names, { identifiers }: Names): boolean {
  const spec = EventCatalog[name]
  const isRead = 'droppable' in spec && spec.droppable !== false && spec.droppable.recovery.length > 0
  const subscription = `on${name.replace(/(?:^|-)(\w)/g, (_, letter: string) => letter.toUpperCase())}`
  return isRead || pages.texts.has(name) || pages.identifiers.has(subscription) || identifiers.has(subscription)
}

/** They name every shortcut, also one that runs nothing. */
const isHotkeyTable = (file: string) => /\/contract\/hotkeys\/|\/hotkeys\/bindings\.ts$/.test(file)

function readNames(files: readonly string[]): Names {
  const names: Names = { texts: new Set(), composed: [], identifiers: new Set() }
  const visitor = new Visitor({
    Literal({ value }) {
      if (typeof value === 'string') names.texts.add(value)
    },
    Identifier: ({ name }) => void names.identifiers.add(name),
    TemplateLiteral({ quasis }) {
      const parts = quasis.map(({ value }) => value.cooked ?? '')
      if (parts.length === 1) names.texts.add(parts[0]!)
      else if (/^[\w.-]{3,}$/.test(parts[0]!) && parts.every((part) => /^[\w.-]*$/.test(part)))
        names.composed.push(new RegExp(`^${parts.map((part) => RegExp.escape(part)).join('.+')}$`))
    },
  })
  for (const file of files) visitor.visit(parseSync(file, readFileSync(join(root, file), 'utf8')).program)
  return names
}
