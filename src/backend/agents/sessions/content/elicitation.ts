import { withoutUndefined } from '#common/json/without-undefined.ts'
import { isRecord, finiteNumberOf, recordOf, textOf, type JsonRecord } from '#common/json/read.ts'
import { isWithinLimits, readNumberAnswer, type AnswerLimits, type NumberKind } from '#common/session/answer-limits.ts'

/** What an agent wants to have filled in. Agents send it, so nothing in it is vouched for. */
export interface ElicitationSchema {
  properties?: Record<string, ElicitationProperty> | null
  required?: string[] | null
  [member: string]: unknown
}

export interface ElicitationProperty {
  type: 'string' | 'number' | 'integer' | 'boolean' | 'array' | (string & {})
  [member: string]: unknown
}

export interface QuestionOption {
  label: string
  value: string
  description?: string
}

/** One field of an elicitation as the user is asked it. */
export interface ElicitationQuestion extends AnswerLimits {
  question: string
  options: QuestionOption[]
  multiSelect: boolean
  optional?: true
  /** The limits of a number; any other answer doesn't fit. */
  number?: NumberKind
}

/** The answers, by the questions' texts. */
export type ElicitationAnswers = Record<string, string | string[]>

export type ElicitationValue = string | number | boolean | string[]

export type ElicitationResponse =
  | { action: 'accept'; content: Record<string, ElicitationValue> }
  | { action: 'decline' }
  | { action: 'cancel' }

export function elicitationQuestions(schema: ElicitationSchema, message: string): ElicitationQuestion[] {
  return shownFields(schema, message).map(({ question, options, companion, property, required }) => ({
    question,
    // The companion takes the user's own words, so nobody has to pick an option for them first.
    options: companion ? options.filter((option) => !isFreeTextOption(option)) : options,
    multiSelect: property.type === 'array',
    ...(!required && { optional: true as const }),
    ...(isNumberKind(property.type) && { number: property.type }),
    ...limitsOf(property),
  }))
}

/**
 * Turns the user's answers into the agent's form. One answer that doesn't fit declines the whole: an agent must not act
 * on half of a form.
 */
export function elicitationAnswerContent(
  schema: ElicitationSchema,
  message: string,
  answers: ElicitationAnswers,
): ElicitationResponse {
  const content = new Map<string, ElicitationValue>()
  for (const { key, question, options, companion, property, required } of shownFields(schema, message)) {
    const answer = [question, key].filter((name) => Object.hasOwn(answers, name)).map((name) => answers[name])[0]
    const isLeftEmpty = answer === undefined || (!required && typeof answer === 'string' && answer.trim() === '')
    if (isLeftEmpty) {
      if (required) return { action: 'decline' }
      continue
    }
    const freeTextOption = options.find(isFreeTextOption)
    if (companion && freeTextOption && typeof answer === 'string' && answer.trim() && !findOption(options, answer)) {
      content.set(key, freeTextOption.value).set(companion, answer)
      continue
    }
    const value = answerValue(property, answer)
    if (value === undefined) return { action: 'decline' }
    content.set(key, value)
  }
  return { action: 'accept', content: Object.fromEntries(content) }
}

const isNumberKind = (type: string): type is NumberKind => type === 'number' || type === 'integer'

function limitsOf(property: ElicitationProperty): AnswerLimits {
  const { type } = property
  const numberOf = (member: string) => finiteNumberOf(property[member])
  if (isNumberKind(type)) return withoutUndefined({ minimum: numberOf('minimum'), maximum: numberOf('maximum') })
  if (type === 'array') return withoutUndefined({ minimum: numberOf('minItems'), maximum: numberOf('maxItems') })
  if (type !== 'string' || optionsOf(property).length > 0) return {}
  const [minLength, maxLength] = [numberOf('minLength'), numberOf('maxLength')]
  return withoutUndefined({ minLength, maxLength, pattern: textOf(property.pattern) })
}

/** The answer in the type that the property asks for; undefined when it doesn't fit. */
export function answerValue(property: ElicitationProperty, answer: string | string[]): ElicitationValue | undefined {
  const options = optionsOf(property)
  // Agents take words of the user's own where they offer options, as their own programs do.
  const valueOf = (text: string) => findOption(options, text)?.value ?? text
  const limits = limitsOf(property)
  if (property.type === 'array') {
    const values = [answer].flat().map(valueOf)
    return isWithinLimits(limits, values) ? values : undefined
  }
  if (typeof answer !== 'string') return undefined
  if (isNumberKind(property.type)) return readNumberAnswer(property.type, limits, answer)
  if (!isWithinLimits(limits, answer)) return undefined
  switch (property.type) {
    case 'string':
      return valueOf(answer)
    case 'boolean':
      return { true: true, false: false }[valueOf(answer.trim()).toLowerCase()]
    default:
      return undefined
  }
}

interface ShownField {
  key: string
  property: ElicitationProperty
  question: string
  options: QuestionOption[]
  /** The field that takes the user's own words, when none of the options fits. */
  companion: string | undefined
  required: boolean
}

const knownTypes = new Set(['string', 'number', 'integer', 'boolean', 'array'])

function shownFields(schema: ElicitationSchema, message: string): ShownField[] {
  const properties = Object.entries<unknown>(recordOf(schema.properties) ?? {}).filter(isField)
  const required = new Set(Array.isArray(schema.required) ? schema.required : [])
  const companions = new Map(properties.flatMap(([key]) => companionPair(key, properties)))
  const hidden = new Set(companions.values())
  const shown = properties.filter(([key, { type }]) => !hidden.has(key) && (knownTypes.has(type) || required.has(key)))
  const texts = new Set<string>()
  return shown.map(([key, property]) => {
    // One of them is a short heading, and agents don't agree on which.
    const [title = '', description = ''] = [textOf(property.title), textOf(property.description)]
    const ownText = title.length > description.length ? title : description
    const text = ownText || (shown.length === 1 && textOf(message)) || key
    return {
      key,
      property,
      question: uniqueText(text, texts),
      options: optionsOf(property),
      companion: companions.get(key),
      required: required.has(key),
    }
  })
}

function isField(entry: [string, unknown]): entry is [string, ElicitationProperty] {
  return isRecord(entry[1])
}

/** Makes a question's text unique, because answers come back by it. */
function uniqueText(text: string, taken: Set<string>): string {
  let unique = text
  for (let count = 2; taken.has(unique); count++) unique = `${text} (${count})`
  taken.add(unique)
  return unique
}

const companionSuffix = /[_-](other|custom|free_?text|note)$/i

/**
 * Pairs a field with the text field that takes the user's own words for it, which is named after it: `colour` and
 * `colour_other`. A field for a note may also be a question of its own, unless one of the options leads to it.
 */
function companionPair(key: string, properties: [string, ElicitationProperty][]): [field: string, companion: string][] {
  const field = key.replace(companionSuffix, '')
  const property = (name: string) => properties.find(([candidate]) => candidate === name)?.[1]
  const [owner, companion] = [property(field), property(key)]
  if (field === key || !owner || companion?.type !== 'string' || optionsOf(companion).length > 0) return []
  const options = optionsOf(owner)
  return (/note$/i.test(key) ? options.some(isFreeTextOption) : options.length > 0) ? [[field, key]] : []
}

function optionsOf(property: ElicitationProperty): QuestionOption[] {
  if (property.type === 'boolean') {
    return [
      { label: 'Yes', value: 'true' },
      { label: 'No', value: 'false' },
    ]
  }
  const source: JsonRecord = property.type === 'array' ? (recordOf(property.items) ?? {}) : property
  const titled = [source.oneOf, source.anyOf].find(Array.isArray) as unknown[] | undefined
  if (titled) return titled.flatMap(titledOption)
  const values: unknown[] = Array.isArray(source.enum) ? source.enum : []
  return values.filter((value) => typeof value === 'string').map((value) => ({ label: value, value }))
}

function titledOption(option: unknown): QuestionOption[] {
  if (!isRecord(option) || typeof option.const !== 'string') return []
  const description = textOf(option.description)
  return [{ label: textOf(option.title) ?? option.const, value: option.const, ...(description && { description }) }]
}

function findOption(options: QuestionOption[], answer: string): QuestionOption | undefined {
  return options.find(({ label }) => label === answer) ?? options.find(({ value }) => value === answer)
}

function isFreeTextOption({ label, value }: QuestionOption): boolean {
  return [label, value].some((text) => /^_*(other|custom|none of the above)_*$/i.test(text))
}
