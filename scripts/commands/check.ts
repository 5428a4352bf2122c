import { normalize } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { checkMembers } from './members.ts'
import { checkNames } from './names.ts'
import { findMissingPath, runTool, type ToolResult } from './tool.ts'

/** Types, lint, format and unused code of the whole project, or the first three of the paths that are named. */
export default async function check(paths: string[]): Promise<number> {
  const missing = findMissingPath(paths)
  if (missing) {
    console.error(`There is no ${missing} in this project.`)
    return 1
  }
  const results = await Promise.all([
    runTool('typescript', ['--noEmit', '--pretty', 'false']).then((result) => keepPaths(result, paths)),
    runTool('oxlint', ['--type-aware', '--no-error-on-unmatched-pattern', ...paths]),
    runTool('oxfmt', ['--list-different', '--no-error-on-unmatched-pattern', ...paths]),
    // What nothing uses shows only in the whole project.
    paths.length === 0
      ? runTool('knip', ['--production', '--no-progress', '--treat-tag-hints-as-errors'])
      : { ok: true, output: '' },
    // These two keep this thread busy, so the programs above start first.
    paths.length === 0 ? setImmediate().then(checkNames) : { ok: true, output: '' },
    paths.length === 0 ? setImmediate().then(checkMembers) : { ok: true, output: '' },
  ])
  const failed = [
    'Types',
    'Lint',
    'Format (mend with `npx oxfmt PATHS`)',
    'Unused, or no longer `@uncalled` (see knip.config.ts)',
    'Names of the contract that one side lacks (see scripts/commands/unused-names.ts)',
    'Functions of interfaces',
  ].filter((title, index) => {
    const result = results[index]
    if (result?.ok) return false
    console.error(`${title}:\n${result?.output}\n`)
    return true
  })
  if (failed.length === 0) console.log('Types, lint and format are clean.')
  return failed.length === 0 ? 0 : 1
}

/** The compiler always reads the whole project, where others may be at work. */
function keepPaths(result: ToolResult, paths: string[]): ToolResult {
  // A compiler that was ended has said nothing, and checked nothing.
  if (result.ok || paths.length === 0 || result.output === '') return result
  const output = selectDiagnostics(result.output, paths)
  return { ok: output === '', output }
}

/** A diagnostic is a line that names its file, and the indented lines below it. */
export function selectDiagnostics(output: string, paths: string[]): string {
  const wanted = paths.map((path) => normalize(path).replaceAll('\\', '/').replace(/\/$/, ''))
  let keep = false
  return output
    .split('\n')
    .filter((line) => {
      if (/^\s/.test(line)) return keep
      const file = /^(.+?)\(\d+,\d+\): /.exec(line)?.[1]
      // A message without a file concerns the project's settings, and so everybody.
      keep = file === undefined || wanted.some((path) => path === '.' || file === path || file.startsWith(`${path}/`))
      return keep
    })
    .join('\n')
}
