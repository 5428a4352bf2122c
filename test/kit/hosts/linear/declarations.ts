/*
 * Checks a GraphQL query against the types that Linear's SDK declares. On import, it reads the
 * SDK's declaration file once into a map from type to fields to the bare name of each field's
 * type. `checkSelections` then walks a query down that map and looks up each field, argument and
 * input member, and the first unknown name throws.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { Kind, valueFromASTUntyped, type SelectionSetNode } from 'graphql'

/** Linear publishes no schema as a package, but its SDK declares every type, field and argument. */
const folder = new URL('./', import.meta.resolve('@linear/sdk'))
const file = readdirSync(folder).find((name) => /^index-.*\.d\.mts$/.test(name))
/**
 * Doc comments are removed first, so that their text can't be taken for a field by the patterns
 * below.
 */
const source = readFileSync(fileURLToPath(new URL(String(file), folder)), 'utf8').replace(/\/\*\*.*?\*\//gs, '')

const types = new Map<string, Map<string, string>>()
for (const [, name = '', body = ''] of source.matchAll(/^type (\w+) = [^{;]*\{$(.*?)^\};/gms)) {
  // Wrappers are stripped from each type, as only its name is needed for the next lookup:
  // `Maybe<Array<Team>>` becomes `Team`.
  const fields = [...body.matchAll(/^\s+(\w+)\??: (.*);$/gm)]
  types.set(
    name,
    new Map(fields.map(([, field = '', type = '']) => [field, type.replace(/(InputMaybe|Maybe|Array)<|>/g, '')])),
  )
}

function typeOfField(type: string, field: string): string {
  const fieldType = types.get(type)?.get(field)
  if (!fieldType) throw new Error(`Linear's ${type} has no ${field}`)
  return fieldType
}

/**
 * Checks the names of members at any depth, but not the kind of a plain value. The items of a list
 * are each checked against the same type.
 */
function checkInput(type: string, value: unknown): void {
  if (Array.isArray(value)) for (const item of value) checkInput(type, item)
  else if (typeof value === 'object' && value !== null) {
    for (const [field, member] of Object.entries(value)) checkInput(typeOfField(type, field), member)
  }
}

/** Throws for a field, an argument or a member of an argument that Linear does not declare. */
export function checkSelections(
  type: string,
  { selections }: SelectionSetNode,
  variables: Record<string, unknown>,
): void {
  for (const selection of selections) {
    if (selection.kind === Kind.INLINE_FRAGMENT) {
      checkSelections(selection.typeCondition?.name.value ?? type, selection.selectionSet, variables)
    }
    if (selection.kind !== Kind.FIELD) continue
    const field = selection.name.value
    const fieldType = typeOfField(type, field)
    for (const { name, value } of selection.arguments ?? []) {
      // The SDK declares a field's arguments as a type named after both: `issues` of `Query` takes
      // `QueryIssuesArgs`.
      const argumentsType = `${type}${field[0]?.toUpperCase()}${field.slice(1)}Args`
      checkInput(typeOfField(argumentsType, name.value), valueFromASTUntyped(value, variables))
    }
    if (selection.selectionSet) checkSelections(fieldType, selection.selectionSet, variables)
    else if (types.has(fieldType)) throw new Error(`Linear's ${type}.${field} needs a selection`)
  }
}
