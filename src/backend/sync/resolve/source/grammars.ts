/*
 * Chooses by file extension which tree-sitter grammar reads a file and whether its names can be
 * followed. analyzeSources tells three cases apart: no entry means an unknown language, an entry
 * without a grammar is left unparsed, and a grammar without names gives syntax errors alone.
 */
import { posix } from 'node:path'

interface GrammarRules {
  /** Undefined for data, which has neither names nor a grammar of its own here. */
  grammar: string | undefined
  /** The family of languages whose rules for names are known. */
  names?: 'script' | 'python'
}

const script = { names: 'script' } as const

/**
 * The keys are lower case and include the dot. A names value may be added just where a reader of
 * facts exists, since analyzeSources treats whatever isn't script as Python.
 */
const byExtension: Readonly<Record<string, GrammarRules | undefined>> = {
  '.js': { grammar: 'javascript', ...script },
  '.jsx': { grammar: 'javascript', ...script },
  '.mjs': { grammar: 'javascript', ...script },
  '.cjs': { grammar: 'javascript', ...script },
  '.ts': { grammar: 'typescript', ...script },
  '.mts': { grammar: 'typescript', ...script },
  '.cts': { grammar: 'typescript', ...script },
  '.tsx': { grammar: 'tsx', ...script },
  '.py': { grammar: 'python', names: 'python' },
  '.pyi': { grammar: 'python' },
  '.json': { grammar: undefined },
  '.sh': { grammar: 'bash' },
  '.bash': { grammar: 'bash' },
  '.cs': { grammar: 'c-sharp' },
  '.c': { grammar: 'cpp' },
  '.h': { grammar: 'cpp' },
  '.cc': { grammar: 'cpp' },
  '.cpp': { grammar: 'cpp' },
  '.cxx': { grammar: 'cpp' },
  '.hh': { grammar: 'cpp' },
  '.hpp': { grammar: 'cpp' },
  '.css': { grammar: 'css' },
  '.go': { grammar: 'go' },
  '.ini': { grammar: 'ini' },
  '.java': { grammar: 'java' },
  '.php': { grammar: 'php' },
  '.ps1': { grammar: 'powershell' },
  '.psm1': { grammar: 'powershell' },
  '.rb': { grammar: 'ruby' },
  '.rs': { grammar: 'rust' },
}

/**
 * The last extension counts, in any case: `a.d.ts` gives `.ts` and `App.TSX` gives `.tsx`.
 * `Makefile` has none and gives undefined.
 */
export const grammarOf = (path: string): GrammarRules | undefined => byExtension[posix.extname(path).toLowerCase()]
