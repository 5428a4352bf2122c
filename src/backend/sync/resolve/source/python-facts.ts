/*
 * Reads from a Python syntax tree which names a file defines, binds, imports, exports and uses.
 * One walk from the root does the work and adds to a shared facts object, while helpers deal with
 * imports and with functions and classes. A declaring node is visited before the names inside it,
 * and the walk relies on this to tell a declared name from a used one. What the visitor returns
 * decides which children are looked at next.
 */
import type { Node } from '@vscode/tree-sitter-wasm'
import { createFacts, lineOf, walk, type SourceFacts } from './source-facts.ts'

/** Decorated with one of these, a function is meant to be defined again. */
const repeatable = /overload|setter|getter|deleter|register/

/**
 * Maps a node type to the field that holds the names it binds.
 */
const patternFields: Record<string, string> = {
  assignment: 'left',
  for_statement: 'left',
  for_in_clause: 'left',
  named_expression: 'name',
}

export function readPythonFacts(root: Node): SourceFacts {
  const facts = createFacts()
  // Ids of the nodes that declare a name. Without them the identifier case would record `x` in `x
  // = 1` as a use.
  const declared = new Set<number>()

  const declare = (pattern: Node | null | undefined) => {
    for (const name of pattern ? namesIn(pattern) : []) {
      declared.add(name.id)
      facts.bindings.push({ name: name.text, line: lineOf(name) })
      // Python has no export statement, so a name bound outside functions and classes can be
      // imported from elsewhere.
      if (!isWithin(name, 'function_definition') && !isWithin(name, 'class_definition')) facts.exported.add(name.text)
    }
  }

  walk(root, (node) => {
    const { type } = node
    switch (type) {
      case 'import_statement':
      case 'import_from_statement':
        // Stopping here keeps the parts of an import from being counted as uses.
        readImport(node, facts)
        return []
      case 'function_definition':
      case 'class_definition':
        define(node, facts)
        declared.add(node.childForFieldName('name')?.id ?? 0)
        break
      case 'parameters':
      case 'lambda_parameters':
      case 'global_statement':
      case 'nonlocal_statement':
      case 'as_pattern_target':
      case 'splat_pattern':
        for (const child of node.namedChildren) declare(child)
        break
      case 'case_pattern': {
        // `case x` captures into a new name, whereas `case Color.RED` compares with an existing
        // value. The tree has a dotted_name for both, so the number of its parts decides.
        const [only] = node.namedChildren
        if (only?.type === 'dotted_name' && only.namedChildCount === 1) declare(only.namedChildren[0])
        break
      }
      case 'keyword_pattern':
        // In `Point(x=a)` the first child `x` is an attribute of the class, not a variable.
        return node.namedChildren.slice(1)
      case 'keyword_argument':
        // In `f(x=y)` just `y` is a use; `x` names a parameter of the callee.
        return [node.childForFieldName('value')]
      case 'attribute': {
        const object = node.childForFieldName('object')
        const member = node.childForFieldName('attribute')
        // For `a.b.c` the outer object is itself an attribute, so nothing is recorded until the
        // walk reaches `a.b`, and then `a`. getOrInsert keeps the line of the first use.
        if (object?.type === 'identifier' && member)
          facts.uses.getOrInsert(`${object.text}.${member.text}`, lineOf(node))
        return [object]
      }
      case 'identifier':
        if (!declared.has(node.id)) facts.uses.getOrInsert(node.text, lineOf(node))
        break
      default:
        // A target such as `self.x` gives no names, since namesIn returns an empty list for
        // attributes.
        if (patternFields[type]) declare(node.childForFieldName(patternFields[type]))
    }
    return node.namedChildren
  })
  return facts
}

function isWithin(node: Node, type: string): boolean {
  for (let { parent } = node; parent; { parent } = parent) if (parent.type === type) return true
  return false
}

/**
 * Collects the identifiers that a target or parameter binds, going into nested patterns: `a, (b,
 * *c)` gives three. Default values and type annotations are left out, so the walk still sees them
 * as uses.
 */
function namesIn(pattern: Node): Node[] {
  switch (pattern.type) {
    case 'identifier':
      return [pattern]
    case 'default_parameter':
    case 'typed_default_parameter':
      return namesIn(pattern.childForFieldName('name')!)
    case 'typed_parameter':
      return pattern.namedChildren[0] ? namesIn(pattern.namedChildren[0]) : []
    case 'pattern_list':
    case 'tuple_pattern':
    case 'list_pattern':
    case 'list_splat_pattern':
    case 'dictionary_splat_pattern':
      return pattern.namedChildren.flatMap((child) => (child ? namesIn(child) : []))
    default:
      return []
  }
}

function define(node: Node, { definitions, bindings, exported }: SourceFacts): void {
  const name = node.childForFieldName('name')?.text
  if (!name) return
  const decorated = node.parent?.type === 'decorated_definition' ? node.parent : undefined
  const isRepeatable = decorated?.namedChildren.some(
    (child) => child?.type === 'decorator' && repeatable.test(child.text),
  )
  // A decorator wraps the definition in another node, so the surrounding scope has to be sought
  // from the wrapper.
  const holder = (decorated ?? node).parent
  const owner = holder?.type === 'block' && holder.parent?.type === 'class_definition' ? holder.parent : undefined
  const line = lineOf(node)
  if (holder?.type === 'module') exported.add(name)
  // Definitions are names expected once at module level or in a class. Functions nested in other
  // blocks, and those with a decorator that allows repetition, become bindings instead. A method
  // is listed as `Owner.name`.
  if (isRepeatable || (holder?.type !== 'module' && !owner)) bindings.push({ name, line })
  else if (owner) definitions.push({ name: `${owner.childForFieldName('name')?.text}.${name}`, line, kind: 'method' })
  else definitions.push({ name, line })
}

function readImport(node: Node, facts: SourceFacts): void {
  const moduleName = node.childForFieldName('module_name')
  const line = lineOf(node)
  if (node.namedChildren.some((child) => child?.type === 'wildcard_import')) facts.exportsMore = true
  for (const imported of node.childrenForFieldName('name')) {
    if (!imported) continue
    const name = (imported.childForFieldName('name') ?? imported).text
    const alias = imported.childForFieldName('alias')?.text
    // `import a.b as c` binds `c`, `import a.b` binds `a`, and `from m import n` binds `n`.
    const local = alias ?? (moduleName ? name : name.split('.', 1)[0]!)
    // An imported name can in turn be imported from this file, as packages often do in
    // `__init__.py`.
    facts.exported.add(local)
    // `import a.b` binds `a`, whatever it holds.
    if (moduleName) facts.imports.push({ local, line, from: moduleName.text, name })
    else if (alias || !name.includes('.')) facts.imports.push({ local, line, from: name, name: '*' })
    else facts.bindings.push({ name: local, line })
  }
}
