/*
 * Parses source files with tree-sitter grammars and returns an analysis for each path given. The
 * first pass goes file by file, records syntax errors and gathers name facts where the rules for
 * names are known. linkSources then needs the facts of the whole set, because an import can point
 * to a file that comes later in the map. Parsers are kept per grammar and shared between calls.
 */
import treeSitter, { type Node } from '@vscode/tree-sitter-wasm'
import { createRequire } from 'node:module'
import { grammarOf } from './grammars.ts'
import { linkSources } from './link-sources.ts'
import { readPythonFacts } from './python-facts.ts'
import { readScriptFacts } from './script-facts.ts'
import { emptyAnalysis, type FileAnalysis } from './source-analysis.ts'
import { lineOf, walk, type SourceFacts } from './source-facts.ts'

/** A broken file gives an error for half of its lines. */
const maxSyntaxErrors = 20
const maxShownText = 40

const { Language, Parser } = treeSitter
const packageFile = (name: string) => createRequire(import.meta.url).resolve(`@vscode/tree-sitter-wasm/wasm/${name}`)

const ready = Parser.init()
/**
 * Holds promises, not finished parsers, so that two calls wanting the same grammar at once load it
 * a single time.
 */
const parsers = new Map<string, Promise<InstanceType<typeof Parser>>>()

async function loadParser(grammar: string) {
  await ready
  return new Parser().setLanguage(await Language.load(packageFile(`tree-sitter-${grammar}.wasm`)))
}

export async function analyzeSources(files: ReadonlyMap<string, string>): Promise<Map<string, FileAnalysis>> {
  const analyses = new Map<string, FileAnalysis>()
  const facts = new Map<string, SourceFacts>()
  for (const [path, text] of files) {
    const rules = grammarOf(path)
    if (!rules) {
      analyses.set(path, emptyAnalysis('language'))
      continue
    }
    const { grammar, names } = rules
    if (!grammar) {
      analyses.set(path, emptyAnalysis())
      continue
    }
    const tree = (await parsers.getOrInsertComputed(grammar, () => loadParser(grammar))).parse(text)
    if (!tree) throw new Error(`The ${grammar} grammar gave no tree for ${path}`)
    try {
      const { rootNode } = tree
      // This sets the syntax errors; definitions, bindings and references stay empty unless the
      // linking below fills them.
      analyses.set(path, { ...emptyAnalysis(names ? undefined : 'references'), syntaxErrors: findErrors(rootNode) })
      if (names) facts.set(path, names === 'script' ? readScriptFacts(rootNode) : readPythonFacts(rootNode))
    } finally {
      // The tree lives in WebAssembly memory, which garbage collection doesn't free. Facts must
      // hold plain text and numbers by now, not nodes.
      tree.delete()
    }
  }
  for (const [path, linked] of linkSources(facts)) analyses.set(path, { ...analyses.get(path)!, ...linked })
  return analyses
}

function findErrors(root: Node): FileAnalysis['syntaxErrors'] {
  const errors: FileAnalysis['syntaxErrors'] = []
  walk(root, (node) => {
    // hasError also covers descendants, so sound subtrees are skipped and the walk narrows down to
    // the faulty node, whose own children are not reported again.
    if (!node.hasError || errors.length >= maxSyntaxErrors) return []
    if (!node.isError && !node.isMissing) return node.children
    const [text = ''] = node.text.trim().split('\n', 1)
    const message = node.isMissing ? `Missing "${node.type}".` : `Unexpected "${text.slice(0, maxShownText)}".`
    errors.push({ line: lineOf(node), message })
    return []
  })
  return errors
}
