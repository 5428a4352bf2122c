/*
 * Reads from a JavaScript or TypeScript syntax tree which names a file defines, binds, imports,
 * exports and uses. One walk visits parents before children, and its visitor both fills the shared
 * facts and returns the children worth visiting. Imports, exports and methods go to helpers;
 * readExport also chooses what is walked next. Names are marked as declared at the parent, so that
 * the identifiers reached later are recorded as uses just when they are not declarations.
 */
import type { Node } from '@vscode/tree-sitter-wasm'
import { createFacts, lineOf, walk, type SourceFacts } from './source-facts.ts'

/** JavaScript and TypeScript. */

const definingTypes = new Set([
  'function_declaration',
  'generator_function_declaration',
  'class_declaration',
  'abstract_class_declaration',
  'enum_declaration',
])
/** Kinds of bindings that may be declared several times, or only within themselves. */
const bindingTypes = new Set([
  'function_expression',
  'generator_function',
  'class',
  'interface_declaration',
  'type_alias_declaration',
  'internal_module',
  'module',
  'function_signature',
  'type_parameter',
  'mapped_type_clause',
  'index_signature',
  'tuple_parameter',
])
/**
 * The node types that can own a method; methods of object literals have a different grandparent
 * and are passed over by addMethod.
 */
const classTypes = new Set(['class_declaration', 'abstract_class_declaration', 'class'])

export function readScriptFacts(root: Node): SourceFacts {
  const facts = createFacts()
  // Ids of declaring nodes, not their text: in `const a = a` the two identifiers must be told
  // apart.
  const declared = new Set<number>()

  // Definitions are meant to be unique at the top of the file, while bindings may repeat. Marking
  // the id is needed for both.
  const declare = (pattern: Node | null, asDefinition = false) => {
    for (const name of pattern ? namesIn(pattern) : []) {
      declared.add(name.id)
      const entry = { name: name.text, line: lineOf(name) }
      if (asDefinition) facts.definitions.push(entry)
      else facts.bindings.push(entry)
    }
  }

  walk(root, (node) => {
    const { type } = node
    const name = node.childForFieldName('name')
    if (type === 'import_statement') {
      readImport(node, facts)
      return []
    }
    if (type === 'export_statement') return readExport(node, facts)
    // The same kind of declaration inside a function or block becomes a binding, since its name
    // may be reused elsewhere.
    if (definingTypes.has(type)) declare(name, isAtTop(node))
    else if (bindingTypes.has(type)) declare(name)
    else if (type === 'variable_declarator') {
      const statement = node.parent
      // `const` and `let` at the top count as definitions. `var` has another statement type and
      // may be declared again, so it becomes a binding.
      declare(name, statement?.type === 'lexical_declaration' && isAtTop(statement))
    } else if (type === 'formal_parameters') for (const parameter of node.namedChildren) declare(parameter)
    else if (type === 'arrow_function' || type === 'catch_clause') declare(node.childForFieldName('parameter'))
    else if (type === 'for_in_statement' && node.childForFieldName('kind')) declare(node.childForFieldName('left'))
    else if (type === 'infer_type') declare(node.namedChildren[0] ?? null)
    else if (type === 'method_definition') addMethod(node, facts)
    else if (type === 'member_expression' || type === 'nested_type_identifier') {
      // Values use object and property, qualified types use module and name. For `a.b` both `a.b`
      // and, through the returned object, `a` are recorded; `b` alone is not a use.
      const object = node.childForFieldName('object') ?? node.childForFieldName('module')
      const member = node.childForFieldName('property') ?? name
      if (object?.type === 'identifier' && member) facts.uses.getOrInsert(`${object.text}.${member.text}`, lineOf(node))
      return [object]
    } else if (/^jsx_(?:opening|closing|self_closing)_element$/.test(type)) {
      // By JSX convention `<div>` is an element of the platform and `<Button>` a variable in
      // scope. The name of the former is dropped from the walk, but its attributes are still
      // visited.
      const isBuiltIn = name?.type === 'identifier' && /^[a-z]/.test(name.text)
      return node.namedChildren.filter((child) => !isBuiltIn || child?.id !== name.id)
    } else if (['identifier', 'type_identifier', 'shorthand_property_identifier'].includes(type)) {
      if (!declared.has(node.id)) facts.uses.getOrInsert(node.text, lineOf(node))
    }
    return node.namedChildren
  })
  // Without exports of its own it is a script, or exports by assignment.
  if (facts.exported.size === 0) facts.exportsMore = root.namedChildCount > 0
  return facts
}

/**
 * A declaration behind `export` lies one level deeper, and still counts as top level.
 */
const isAtTop = ({ parent }: Node): boolean =>
  parent?.type === 'program' || (parent?.type === 'export_statement' && parent.parent?.type === 'program')

/**
 * Follows a pattern down to the names it binds: `{ a: b = 1 }` goes through the value and then the
 * left side, and gives `b`. Keys and default values are not collected. An unknown node type gives
 * an empty list, so an assignment target such as `a.b` declares nothing.
 */
function namesIn(pattern: Node): Node[] {
  const field = (name: string) => {
    const child = pattern.childForFieldName(name)
    return child ? namesIn(child) : []
  }
  switch (pattern.type) {
    case 'identifier':
    case 'type_identifier':
    case 'shorthand_property_identifier_pattern':
      return [pattern]
    case 'required_parameter':
    case 'optional_parameter':
      return field('pattern')
    case 'pair_pattern':
      return field('value')
    case 'assignment_pattern':
    case 'object_assignment_pattern':
      return field('left')
    case 'object_pattern':
    case 'array_pattern':
    case 'rest_pattern':
      return pattern.namedChildren.flatMap((child) => (child ? namesIn(child) : []))
    default:
      return []
  }
}

/**
 * Cuts off the quotes; a missing node gives undefined.
 */
const textOfString = (node: Node | null) => node?.text.slice(1, -1)

function readImport(node: Node, { imports, bindings }: SourceFacts): void {
  const from = textOfString(node.childForFieldName('source'))
  walk(node, (part) => {
    const line = lineOf(part)
    // For `{ a as b }` the local name is `b` and the name sought in the module is `a`. Returning
    // nothing keeps both from being read as default imports below.
    if (part.type === 'import_specifier') {
      const name = part.childForFieldName('name')!.text
      if (from) imports.push({ local: part.childForFieldName('alias')?.text ?? name, line, from, name })
      return []
    }
    if (part.type === 'identifier') {
      // An identifier reached here is a namespace, a default import or the name in `import x =
      // require('y')`. What the last one receives isn't followed, so it is a plain binding.
      const kind = part.parent?.type
      const name = kind === 'namespace_import' ? '*' : 'default'
      if (from && kind !== 'import_require_clause') imports.push({ local: part.text, line, from, name })
      else bindings.push({ name: part.text, line })
    }
    return part.namedChildren
  })
}

/**
 * Records what an export statement offers and returns the nodes the walk should go on with.
 * Specifiers of a local clause come back as uses, while those taken from another module are turned
 * into imports.
 */
function readExport(node: Node, facts: SourceFacts): readonly (Node | null)[] {
  const from = textOfString(node.childForFieldName('source'))
  const declaration = node.childForFieldName('declaration')
  const clause = node.namedChildren.find((child) => child?.type === 'export_clause')
  if (node.children.some((child) => child?.type === 'default' || child?.type === '=')) facts.exported.add('default')
  else if (declaration) {
    // `export const a = 1, b = 2` has a declarator for each name; a function or class carries the
    // name itself.
    const declarators = declaration.namedChildren.filter((child) => child?.type === 'variable_declarator')
    for (const holder of declarators.length > 0 ? declarators : [declaration])
      for (const name of namesIn(holder!.childForFieldName('name') ?? holder!)) facts.exported.add(name.text)
    // What is only declared has its name further in.
    if (declaration.type === 'ambient_declaration') facts.exportsMore = true
  }
  const uses: Node[] = []
  for (const specifier of clause?.namedChildren ?? []) {
    const name = specifier?.childForFieldName('name')
    if (!name) continue
    // `export { a as b }` offers `b` but uses `a`, so both names are needed.
    const exportedName = specifier!.childForFieldName('alias')?.text ?? name.text
    facts.exported.add(exportedName)
    // The space in `export b` keeps this entry apart from real identifiers. A re-export binds
    // nothing in the file, yet its source still has to offer the name.
    if (from) facts.imports.push({ local: `export ${exportedName}`, line: lineOf(name), from, name: name.text })
    else uses.push(name)
  }
  // `export * from` passes on names that can't be listed from this file alone.
  if (from && !clause) facts.exportsMore = true
  // With a clause or a source just the local names matter; otherwise the declaration or default
  // value is walked as usual.
  return clause || from ? uses : node.namedChildren
}

/** Overloads have no body, and are other nodes. */
function addMethod(node: Node, { definitions }: SourceFacts): void {
  // The parent is the class body and its parent the class.
  const owner = node.parent?.parent
  const className = owner && classTypes.has(owner.type) && owner.childForFieldName('name')?.text
  const name = node.childForFieldName('name')?.text
  if (!className || !name) return
  // The prefixes keep legal pairs apart: a getter and a setter for size become `get Box.size` and
  // `set Box.size`, not one method defined twice.
  const kinds = node.children.flatMap((child) => (child && /^(?:static|get|set)$/.test(child.type) ? child.type : []))
  definitions.push({ name: [...kinds, `${className}.${name}`].join(' '), line: lineOf(node), kind: 'method' })
}
