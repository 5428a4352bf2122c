/*
 * Writes a form's model as JQL and reads JQL back into the model when the form can express all of
 * it. Reading splits the text at each top-level AND, then matches every operand against the few
 * clause shapes the form knows, and a single operand that fits none makes the whole result null.
 * Writer and reader have to change together, because text from buildJql is meant to survive the
 * trip back. A separate function sums up the filters in one line.
 */
import type { Translator } from '#contract/messages/translator.ts'

/** The part of JQL that a form can hold. */
export interface JqlModel {
  /** Empty: any. */
  projects: readonly string[]
  /** Fields that name the person. */
  me: readonly UserField[]
  /** Empty: all that aren't done. */
  statuses: readonly string[]
  issueTypes: readonly string[]
  labels: readonly string[]
  openSprint: boolean
}

export const userFields = ['assignee', 'reporter', 'creator', 'watcher'] as const
export type UserField = (typeof userFields)[number]

export const defaultJqlModel: JqlModel = {
  projects: [],
  me: ['assignee'],
  statuses: [],
  issueTypes: [],
  labels: [],
  openSprint: false,
}

/**
 * Ties each list in the model to its JQL field. The reader goes through these entries to find the
 * one an operand belongs to.
 */
const valueFields = { projects: 'project', statuses: 'status', issueTypes: 'issuetype', labels: 'labels' } as const
type ValueField = keyof typeof valueFields

/** Always quoted: a bare word may be one of the many that JQL reserves, and the search would then be refused. */
const quote = (value: string) => `"${value.replaceAll(/[\\"]/g, '\\$&')}"`

/**
 * One value gives project = "ABC", two give project in ("ABC", "DEF"). Callers check for an empty
 * list first, which would otherwise come out as empty parentheses.
 */
const listClause = (field: string, values: readonly string[]) =>
  values.length === 1 ? `${field} = ${quote(values[0]!)}` : `${field} in (${values.map(quote).join(', ')})`

/**
 * A status clause is always written, even for an empty list, and parseJql depends on finding one.
 * Several user fields are joined by OR inside parentheses, as AND binds more tightly.
 */
export function buildJql({ projects, me, statuses, issueTypes, labels, openSprint }: JqlModel): string {
  const own = me.map((field) => `${field} = currentUser()`)
  return [
    projects.length > 0 && listClause('project', projects),
    own.length > 1 ? `(${own.join(' OR ')})` : own[0],
    statuses.length > 0 ? listClause('status', statuses) : 'statusCategory != Done',
    issueTypes.length > 0 && listClause('issuetype', issueTypes),
    labels.length > 0 && listClause('labels', labels),
    openSprint && 'sprint in openSprints()',
  ]
    .filter(Boolean)
    .join(' AND ')
}

/** The operands of a keyword that stands in no text and no parentheses. Null when either is left open. */
export function splitTopLevel(text: string, keyword: 'AND' | 'OR'): string[] | null {
  // The sticky flag makes the pattern match exactly at lastIndex, so a keyword further on, perhaps
  // inside quotes, is not picked up early.
  const separator = new RegExp(String.raw`\s+${keyword}\s+`, 'iy')
  const operands: string[] = []
  let [start, depth, isQuoted] = [0, 0, false]
  for (let index = 0; index < text.length; index++) {
    const character = text[index]!
    if (isQuoted) {
      // Steps over the escaped character, so that \" does not end the text.
      if (character === '\\') index++
      else if (character === '"') isQuoted = false
      continue
    }
    if (character === '"') isQuoted = true
    if (character === '(') depth++
    // A closing parenthesis without an opening one makes the text unusable. This also turns down
    // (a) OR (b) once readOperand has cut off its outer characters.
    if (character === ')' && --depth < 0) return null
    if (depth > 0 || !/\s/.test(character)) continue
    separator.lastIndex = index
    const match = separator.exec(text)
    if (!match) continue
    operands.push(text.slice(start, index).trim())
    start = index + match[0].length
    // The loop adds one again, so scanning resumes at the first character of the next operand.
    index = start - 1
  }
  return isQuoted || depth > 0 ? null : [...operands, text.slice(start).trim()]
}

/**
 * A quoted text with escapes, or a bare word of letters, digits, _ and -. The \p class needs the u
 * flag on every pattern built from this.
 */
const value = String.raw`(?:"(?:[^"\\]|\\.)*"|[\p{L}\d_-]+)`
const unquote = (text: string) => (text.startsWith('"') ? text.slice(1, -1).replaceAll(/\\(.)/g, '$1') : text)

/** `field = value` or `field in (value, …)`; null for anything else. */
export function parseJqlValueClause(clause: string, field: string): string[] | null {
  const one = new RegExp(String.raw`^${field}\s*=\s*(${value})$`, 'iu').exec(clause)
  if (one) return [unquote(one[1]!)]
  // The pattern checks the entire list first, so the matchAll below just has to pick out the
  // values and cannot skip over stray text between them.
  const several = new RegExp(String.raw`^${field}\s+in\s*\(\s*(${value}(?:\s*,\s*${value})*)\s*\)$`, 'iu').exec(clause)
  return several && [...several[1]!.matchAll(new RegExp(value, 'gu'))].map(([text]) => unquote(text))
}

/**
 * Letter case is free, but the spacing has to be as buildJql writes it, with one space on each
 * side of the equals sign.
 */
const parseUserClause = (clause: string): UserField | undefined => {
  const name = /^(\w+) = currentUser\(\)$/i.exec(clause)?.[1]?.toLowerCase()
  return userFields.find((field) => field === name)
}

/** Null for what the form can't hold: such a text stays a text. */
export function parseJql(text: string): JqlModel | null {
  const operands = text.trim() === '' ? null : splitTopLevel(text.trim(), 'AND')
  if (!operands) return null
  // The default names the assignee, so me is emptied: text without a user clause must not gain
  // one.
  const model: { -readonly [Name in keyof JqlModel]: JqlModel[Name] } = { ...defaultJqlModel, me: [] }
  const seen = new Set<string>()
  for (const operand of operands) {
    const kind = readOperand(operand, model)
    // Two clauses of one kind, such as labels = "a" AND labels = "b", ask for both at once, which
    // a single list of alternatives can't say.
    if (!kind || seen.has(kind)) return null
    seen.add(kind)
  }
  // Without a status clause the text also finds finished work. The form would add statusCategory
  // != Done and so change the meaning, hence null.
  return seen.has('statuses') ? model : null
}

/**
 * Fills in the part of the model that the operand describes and returns its name for the duplicate
 * check. The model may be partly filled when a later operand fails, and parseJql then discards it.
 */
function readOperand(operand: string, model: { -readonly [Name in keyof JqlModel]: JqlModel[Name] }): string | null {
  const own = parseUserClause(operand)
  if (own) {
    model.me = [own]
    return 'me'
  }
  if (/^\(.*\)$/s.test(operand)) {
    const fields = splitTopLevel(operand.slice(1, -1), 'OR')?.map(parseUserClause) ?? []
    const found = fields.filter((field) => field !== undefined)
    // Requires at least two user fields, all known and none repeated, so a single clause in
    // parentheses is turned down.
    if (found.length < 2 || found.length < fields.length || new Set(found).size < found.length) return null
    model.me = found
    return 'me'
  }
  if (/^statusCategory\s*!=\s*(?:Done|"Done")$/i.test(operand)) {
    model.statuses = []
    return 'statuses'
  }
  if (/^sprint +in +openSprints\(\)$/i.test(operand)) {
    model.openSprint = true
    return 'openSprint'
  }
  for (const name of Object.keys(valueFields) as ValueField[]) {
    const values = parseJqlValueClause(operand, valueFields[name])
    if (!values) continue
    model[name] = values
    return name
  }
  return null
}

/**
 * Covers statuses, types and labels. Projects, people and the sprint setting are left out of the
 * line.
 */
export function summarizeJqlFilters({ statuses, issueTypes, labels }: JqlModel, t: Translator): string {
  const list = (values: readonly string[]) => new Intl.ListFormat(t.locale, { type: 'conjunction' }).format(values)
  return [
    statuses.length > 0 ? list(statuses) : t('aiTriggers.builder.filters.notDone'),
    issueTypes.length > 0 && t('aiTriggers.builder.filters.issueTypes', { types: list(issueTypes) }),
    labels.length > 0 && t('aiTriggers.builder.filters.labels', { labels: list(labels) }),
  ]
    .filter(Boolean)
    .join(' · ')
}
