/*
 * Turns the parsed content of a theme file into themes that can be used, with errors for what was
 * left out and notices for what was merely odd. The version is judged first, then an old file is
 * upgraded, then the head of the family is checked, and last each theme on its own, so one broken
 * theme does not cost the others. `parseKnownKeys` does the checking for both levels: unknown keys
 * are reported and removed, while other issues reject the value. The input is copied where it has
 * to change and is not altered itself.
 */
import { bundledThemesInfo } from 'shiki/themes'
import { z } from 'zod'
import { isRecord, type JsonRecord } from '#common/json/read.ts'
import { isThemeId } from '#contract/settings/texts.ts'
import { builtInThemeIds } from '../colors/palettes.ts'
import type { ThemeNotice } from './theme-notices.ts'

/** A file of the themes folder: themes that belong together, mostly a dark and a light one. */
export type ThemeFamily = z.output<typeof familyHead> & { themes: ThemeDefinition[] }

/**
 * The sections for colours and code tokens still hold unchecked values here; passing the schema
 * says nothing about whether they are colours.
 */
export type ThemeDefinition = z.output<typeof themeSchema>

/** Why a theme, or the whole file when no theme is named, could not be loaded. */
export interface ThemeError {
  message: string
  themeId?: string
}

/**
 * Without `family` the whole file was rejected. With it there may still be errors, each for a
 * theme that was left out.
 */
export interface ThemeFamilyReading {
  family?: ThemeFamily
  errors: ThemeError[]
  notices: ThemeNotice[]
}

/** Old names that files may still use, and what they are called now. */
export type RenameTable = Readonly<Record<string, string>>

export interface Rename {
  from: string
  to: string
}

/**
 * Lower versions are upgraded before they are checked; higher ones are read as if they were this
 * one, with a notice.
 */
export const currentSchemaVersion = 2

const renamedSyntaxSlots: RenameTable = {}

/**
 * Limits the id in the schema and also cuts the id that an error carries, since the id may be the
 * very thing that is too long.
 */
const maxThemeIdLength = 64

/**
 * A file that names no version counts as the first format and takes the way through the upgrade.
 */
const schemaVersion = z.int().default(1)

// Colours are read leniently, each on its own, so any value may stand here.
const anyValues = z.record(z.string(), z.unknown()).optional()

/**
 * Strict, so that a misspelt key turns up as an issue that `parseKnownKeys` can name; a plain
 * object schema would drop it silently.
 */
const themeSchema = z.strictObject({
  id: z
    .string()
    .max(maxThemeIdLength)
    .refine(isThemeId, 'Use lower-case letters and digits, in words joined by single hyphens'),
  name: z.string(),
  extends: z.enum(builtInThemeIds),
  colors: anyValues,
  terminal: z
    .strictObject({
      background: z.unknown(),
      foreground: z.unknown(),
      cursor: z.unknown(),
      selection: z.unknown(),
      ansi: z.unknown(),
    })
    .partial()
    .optional(),
  syntax: z.strictObject({ base: z.string().optional(), tokens: anyValues }).optional(),
})

const familyHead = z.strictObject({
  schemaVersion: z.int().optional(),
  name: z.string(),
  version: z.string().optional(),
})
/**
 * The themes stay `unknown` at this level. If they were checked here, one bad theme would make the
 * whole family fail.
 */
const familySchema = familyHead.extend({ themes: z.array(z.unknown()) })

export function validateThemeFamily(value: unknown, slotRenames = renamedSyntaxSlots): ThemeFamilyReading {
  // A value that is no object gets the default version as well; it is the family schema that turns
  // it down later.
  const version = schemaVersion.safeParse(isRecord(value) ? value.schemaVersion : undefined)
  if (!version.success) return { errors: toErrors(version.error.issues, ['schemaVersion']), notices: [] }

  const isNewer = version.data > currentSchemaVersion
  const notices: ThemeNotice[] = isNewer ? [{ kind: 'newer-version' }] : []
  const noteUnknownKeys = (keys: readonly string[]) => {
    // A newer format may well have keys that this one lacks, so they are left out without a
    // notice.
    if (!isNewer) notices.push(...keys.map((key) => ({ kind: 'unknown-key', key }) as const))
  }

  let current = value
  if (isRecord(value) && version.data < currentSchemaVersion) {
    // Reached by versions such as 0 or -1, for which there is no upgrade.
    if (version.data !== 1) {
      return { errors: [{ message: 'Unable to upgrade this file to the current format' }], notices: [] }
    }
    // Has to come before the schema check, which would report the old `tokenColors` as an unknown
    // key.
    const upgraded = upgradeFromFirstVersion(value)
    current = upgraded.value
    notices.push(...upgraded.notices)
  }

  const family = parseKnownKeys(familySchema, current, [])
  // Noted before the return below, so a file that is rejected still tells of its misspelt keys.
  noteUnknownKeys(family.unknownKeys)
  if (!family.data) return { errors: family.errors, notices }

  const themes: ThemeDefinition[] = []
  const errors: ThemeError[] = []
  for (const [index, written] of family.data.themes.entries()) {
    const path = ['themes', index]
    // Taken from the raw value, because a theme that fails its schema has no parsed id. Without a
    // readable id the error goes by its path alone.
    const themeId =
      isRecord(written) && typeof written.id === 'string' ? { themeId: written.id.slice(0, maxThemeIdLength) } : {}
    const renamed = renameSyntaxSlots(written, slotRenames)
    notices.push(...renamed.moves.map((move) => ({ kind: 'renamed-token', ...move }) as const))

    const theme = parseKnownKeys(themeSchema, renamed.theme, path)
    noteUnknownKeys(theme.unknownKeys)
    if (!theme.data) {
      errors.push(...theme.errors.map((error) => ({ ...error, ...themeId })))
      continue
    }
    const { id, syntax } = theme.data
    // The first theme of an id wins. Only accepted themes are compared, so a broken one does not
    // block a later theme with the same id.
    if (themes.some((earlier) => earlier.id === id)) {
      errors.push({ message: joinMessage([...path, 'id'], `Duplicate theme id "${id}"`), ...themeId })
      continue
    }
    // Only a notice: the theme is kept, with the unknown name still in it.
    if (syntax?.base !== undefined && !bundledThemesInfo.some((known) => known.id === syntax.base)) {
      notices.push({ kind: 'unknown-base', base: syntax.base })
    }
    themes.push(theme.data)
  }
  return { family: { ...family.data, themes }, errors, notices }
}

/** The first format coloured code by the scopes of one editor's grammars, which have no counterpart here. */
function upgradeFromFirstVersion(family: JsonRecord): { value: JsonRecord; notices: ThemeNotice[] } {
  // Left as it is, for the family schema to report.
  if (!Array.isArray(family.themes)) return { value: family, notices: [] }
  let isDropped = false
  const themes = family.themes.map((theme: unknown) => {
    if (!isRecord(theme) || !isRecord(theme.syntax) || !('tokenColors' in theme.syntax)) return theme
    // One notice for the file, however many of its themes lose something.
    isDropped = true
    const { tokenColors: _, ...syntax } = theme.syntax
    return { ...theme, syntax }
  })
  return { value: { ...family, themes }, notices: isDropped ? [{ kind: 'dropped-syntax' }] : [] }
}

/** Moves are full paths: what a person has to write instead. */
export function renameSyntaxSlots(theme: unknown, renames: RenameTable): { theme: unknown; moves: Rename[] } {
  const tokens = isRecord(theme) && isRecord(theme.syntax) ? theme.syntax.tokens : undefined
  if (!isRecord(theme) || !isRecord(theme.syntax) || !isRecord(tokens)) return { theme, moves: [] }
  const moves: Rename[] = []
  const kept = new Map<string, unknown>()
  let isChanged = false
  for (const [slot, value] of Object.entries(tokens)) {
    // Only own keys of the table count, so a slot named `toString` is not taken for an old name.
    const to = Object.hasOwn(renames, slot) ? renames[slot] : undefined
    if (to !== undefined) isChanged = true
    // The new name is in the file too and wins. The old one is dropped without a move, as there is
    // nothing to write instead.
    if (to !== undefined && Object.hasOwn(tokens, to)) continue
    if (to !== undefined) moves.push({ from: `syntax.tokens.${slot}`, to: `syntax.tokens.${to}` })
    // When two old names lead to the same new one, both are listed as moves and the later value
    // replaces the earlier.
    kept.set(to ?? slot, value)
  }
  if (!isChanged) return { theme, moves }
  return { theme: { ...theme, syntax: { ...theme.syntax, tokens: Object.fromEntries(kept) } }, moves }
}

/** Keys that the format does not have are no error: they are named and left out. */
function parseKnownKeys<Schema extends z.ZodType>(
  schema: Schema,
  value: unknown,
  path: readonly PropertyKey[],
): { data?: z.output<Schema>; unknownKeys: string[]; errors: ThemeError[] } {
  const parsed = schema.safeParse(value)
  if (parsed.success) return { data: parsed.data, unknownKeys: [], errors: [] }
  const unknown = parsed.error.issues.filter((issue) => issue.code === 'unrecognized_keys')
  const others = parsed.error.issues.filter((issue) => issue.code !== 'unrecognized_keys')
  // The full path from the top of the file, such as `themes.0.terminal.bg`.
  const unknownKeys = unknown.flatMap((issue) => issue.keys.map((key) => [...path, ...issue.path, key].join('.')))
  if (others.length > 0) return { unknownKeys, errors: toErrors(others, path) }

  // Deleting from the original would change the caller's object.
  const known = structuredClone(value)
  for (const issue of unknown) {
    // Walks down the issue's path to the object that holds the unknown keys; an empty path gives
    // the root.
    const holder = issue.path.reduce<unknown>((at, key) => (at as Record<PropertyKey, unknown>)[key], known)
    for (const key of issue.keys) delete (holder as JsonRecord)[key]
  }
  // Parsed a second time because the failed first pass gave no data. Unknown keys were its only
  // issues, and they are gone now.
  return { data: schema.parse(known), unknownKeys, errors: [] }
}

const joinMessage = (path: readonly PropertyKey[], message: string) =>
  path.length > 0 ? `${path.join('.')}: ${message}` : message

const toErrors = (issues: readonly z.core.$ZodIssue[], path: readonly PropertyKey[]): ThemeError[] =>
  issues.map((issue) => ({ message: joinMessage([...path, ...issue.path], issue.message) }))
