import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseSync, Visitor, type ESTree } from 'vite'
import { root } from '../setup/packages.js'
import type { ToolResult } from './tool.ts'

interface Member {
  name: string
  line: number
  isMarked: boolean
}

/** What one file declares as functions of its types, and the names that it takes from objects. */
interface MemberNames {
  declared: Member[]
  used: Set<string>
}

/**
 * Finds the functions of interfaces that nobody calls. Knip sees only what a module exports, so this goes by their names:
 * one that is called on any object counts as called on all.
 */
export function checkMembers(): ToolResult {
  const files = globSync('src/**/*.{ts,tsx}', { cwd: root })
    .map((file) => file.replaceAll('\\', '/'))
    .filter((file) => !/\.test\.|\/testing\//.test(file))
  const problems = findMemberFaults(files.map((file) => [file, readFileSync(join(root, file), 'utf8')]))
  return { ok: problems.length === 0, output: problems.join('\n') }
}

export function findMemberFaults(sources: [file: string, text: string][]): string[] {
  const read = sources.map(([file, text]) => ({ file, ...readMemberNames(file, text) }))
  // One set for the whole project: a name used in one file clears its declarations in all others.
  const used = new Set(read.flatMap((names) => [...names.used]))
  // Files below an uncalled folder still count as callers, but what they declare is not reported.
  return read
    .filter(({ file }) => !file.includes('/uncalled/'))
    .flatMap(({ file, declared }) =>
      declared
        .filter(({ name, isMarked }) => isMarked === used.has(name))
        .map(
          ({ name, line, isMarked }) =>
            `${file}:${line} ${name} ${isMarked ? 'is called by now' : 'is called by nobody'}`,
        ),
    )
}

function readMemberNames(file: string, text: string): MemberNames {
  const { program, comments } = parseSync(file, text)
  const marks = comments.filter(({ type, value }) => type === 'Block' && value.includes('@uncalled'))
  const declared: Member[] = []
  const used = new Set<string>()

  const declare = (key: ESTree.PropertyKey, start: number) => {
    if (key.type !== 'Identifier') return
    const line = text.slice(0, start).split('\n').length
    // A mark counts only if nothing but white space stands between its end and the declaration.
    const isMarked = marks.some(({ end }) => end <= start && text.slice(end, start).trim() === '')
    declared.push({ name: key.name, line, isMarked })
  }
  const use = (key: { type: string; name?: unknown }) => {
    if (typeof key.name === 'string') used.add(key.name)
  }

  new Visitor({
    TSMethodSignature({ key, start, computed }) {
      if (!computed) declare(key, start)
    },
    // Only a plain function type counts. A union that contains one is passed over.
    TSPropertySignature({ key, start, computed, typeAnnotation }) {
      if (!computed && typeAnnotation?.typeAnnotation.type === 'TSFunctionType') declare(key, start)
    },
    MemberExpression({ property, computed }) {
      if (!computed) use(property)
    },
    ObjectPattern({ properties }) {
      for (const property of properties) if (property.type === 'Property') use(property.key)
    },
    JSXAttribute: ({ name }) => use(name),
    // Any text may be a key, as in object['close'], so each one counts as a use.
    Literal({ value }) {
      if (typeof value === 'string') used.add(value)
    },
  }).visit(program)
  return { declared, used }
}
