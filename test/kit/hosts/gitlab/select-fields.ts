import { Kind, parse, valueFromASTUntyped, visit, type SelectionSetNode } from 'graphql'

/**
 * Runs a document over plain objects, for a host whose schema we don't have. Only what was selected is answered, a
 * field that the object lacks is an error, and so is a variable that is not both declared and used.
 */
export function selectFields(
  root: object,
  query: string,
  variables: Record<string, unknown>,
  lacked: ReadonlySet<string>,
) {
  const document = parse(query)
  const [operation] = document.definitions
  if (operation?.kind !== Kind.OPERATION_DEFINITION) throw new Error('The document holds no operation')
  const used = new Set<string>()
  visit(operation.selectionSet, { Variable: ({ name }) => void used.add(name.value) })
  const declared = new Set(operation.variableDefinitions?.map(({ variable }) => variable.name.value))
  const [odd] = used.symmetricDifference(declared)
  if (odd) throw new Error(`The variable $${odd} is not both declared and used`)

  const errors: { message: string }[] = []
  visit(operation, {
    Field({ name }) {
      if (lacked.has(name.value)) errors.push({ message: `Field '${name.value}' doesn't exist on type 'Object'` })
    },
  })

  function select(value: unknown, selectionSet: SelectionSetNode | undefined): unknown {
    if (value === null || value === undefined || !selectionSet) return value ?? null
    if (Array.isArray(value)) return value.map((member) => select(member, selectionSet))
    const entries = selectionSet.selections.map((field) => {
      if (field.kind !== Kind.FIELD) throw new Error('The stand-in knows no fragments')
      if (!(field.name.value in (value as object))) throw new Error(`The stand-in has no field '${field.name.value}'`)
      const member = (value as Record<string, unknown>)[field.name.value]
      const args = field.arguments?.map(({ name, value: given }) => [name.value, valueFromASTUntyped(given, variables)])
      const resolved = typeof member === 'function' ? member(Object.fromEntries(args ?? [])) : member
      return [(field.alias ?? field.name).value, select(resolved, field.selectionSet)]
    })
    return Object.fromEntries(entries)
  }
  return errors.length > 0 ? { errors } : { data: select(root, operation.selectionSet) }
}
