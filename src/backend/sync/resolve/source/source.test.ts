/*
 * Runs the real analysis on small sources held in memory, then checks what it says of names,
 * duplicates and syntax. The merge test feeds analyses of a side and of a result to the two
 * finders, which compare them.
 */
import { expect, test } from 'vitest'
import { findBrokenReferences, findDefinitionAndSyntaxIssues } from '../checks/source-findings.ts'
import { analyzeSources } from './analyze-sources.ts'

const analyze = (files: Record<string, string>) => analyzeSources(new Map(Object.entries(files)))

// In the first case, `b: [c = 1]` binds `c` and only reads the property `b`, so importing `b`
// fails while `c as d` resolves. In the second, the missing `gone` is reported under its local
// name `g`.
test.each<{ name: string; files: Record<string, string>; unresolved: string[] }>([
  {
    name: 'a script knows what it declares, in whatever pattern, and what its neighbours export',
    files: {
      'src/lib.ts':
        'export const { a, b: [c = 1] } = make()\nexport default function make<T>(x?: T): T { return x! }\n',
      'src/app.tsx': [
        "import make, { a, b, type c as d } from './lib.js'",
        "import * as lib from '#src/lib'",
        'const view = ({ key, ...rest }: d) => <Row k={key} {...rest} {...lib.gone}><b /></Row>',
        'for (const each of make()) try { each() } catch (err) { view(err, lost) }',
      ].join('\n'),
    },
    unresolved: ['b', 'Row', 'lib.gone', 'lost'],
  },
  {
    name: 'a Python module knows its names, and those of the modules that it names',
    files: {
      'pkg/util.py': 'LIMIT = 1\ndef total(*items, key=None, **more):\n  return [i for i in items if (n := i)]\n',
      'pkg/main.py':
        'from .util import total, gone as g\nimport pkg.util as u\nwith total(g, key=u.LIMIT) as out: out(u.lost, lost)\n',
    },
    unresolved: ['g', 'u.lost', 'lost'],
  },
])('$name', async ({ files, unresolved }) => {
  // The map keeps the order of the files in the case, so the importing file has to be listed last.
  const last = [...(await analyze(files)).values()].at(-1)!
  expect(last.references.filter(({ resolved }) => !resolved).map(({ name }) => name)).toEqual(unresolved)
  expect(last.syntaxErrors).toEqual([])
})

test('a merge is blamed for what both sides had in order', async () => {
  // The getter and setter share the name `size`, yet only `add` may count as a duplicate later.
  const lib = 'export const total = 1\nclass Cart { get size() { return 1 }\n set size(n) {}\n add() {} }\n'
  const side = await analyze({ 'lib.js': lib, 'app.js': "import { total } from './lib.js'\nlog(total)\n" })
  const result = await analyze({
    'lib.js': 'export const sum = 1\nclass Cart { add() {}\n add() {} }\nconst a = (\n',
    'app.js': "import { total } from './lib.js'\nlog(total)\n",
  })
  expect(findBrokenReferences(side, new Map(), result)).toMatchObject({
    findings: [{ tier: 'project', location: { file: 'app.js', line: 1, symbol: 'total' }, definitionFile: 'lib.js' }],
  })
  const { findings } = findDefinitionAndSyntaxIssues(result, [side])
  expect(findings.map(({ category, severity, location }) => [category, severity, location.line])).toEqual([
    ['duplicate-definition', 'warning', 3],
    ['syntax-error', 'error', expect.any(Number)],
  ])
  // With no side to compare with, the repeated `add` isn't reported, but the syntax error still
  // is.
  expect(findDefinitionAndSyntaxIssues(result, []).findings).toMatchObject([{ category: 'syntax-error' }])
})

test('every grammar reads its language, and finds what is wrong', async () => {
  const files = {
    'a.sh': 'if true; then echo; fi',
    'a.cs': 'class A { void B() {} }',
    'a.cpp': 'int main() { return 0; }',
    'a.css': 'a { color: red }',
    'a.go': 'package main\nfunc a() {}',
    'a.ini': '[a]\nb = 1\n',
    'a.java': 'class A { void b() {} }',
    'a.js': 'a()',
    'a.php': '<?php function a() {}',
    'a.ps1': 'function A { Get-Item }',
    'a.py': 'def a(): pass',
    'a.rb': 'def a; end',
    'a.rs': 'fn a() {}',
    'a.ts': 'let a: A',
    'a.tsx': 'let a = <A />',
  }
  for (const analysis of (await analyze(files)).values()) expect(analysis.syntaxErrors).toEqual([])
  // The same sources get a conflict marker and open brackets at the end, which no grammar here may
  // accept.
  const broken = Object.fromEntries(Object.entries(files).map(([path, text]) => [path, `${text}\n<<<<<<< ((( {`]))
  // Collecting the entries without errors makes a failure show which languages missed the damage.
  const missed = [...(await analyze(broken))].filter(([, { syntaxErrors }]) => syntaxErrors.length === 0)
  expect(missed).toEqual([])
})
