import { globSync } from 'node:fs'
import { uncalled } from '../../knip.config.ts'
import { root } from '../setup/packages.js'
import { runTool, type ToolResult } from './tool.ts'

/** Finds what stands on the list of modules without a caller although all that it exports has one by now. */
export async function checkUncalled(): Promise<ToolResult> {
  const args = ['--production', '--no-progress', '--reporter', 'json']
  const { output } = await runTool('knip', args, { ORVANE_CHECK_UNCALLED: '1' })
  const report = output.split('\n').find((line) => line.startsWith('{"issues"'))
  if (!report) return { ok: false, output }
  const { issues } = JSON.parse(report) as { issues: { file: string }[] }
  const stale = findStaleEntries(uncalled, new Set(issues.map(({ file }) => file)))
  return { ok: stale.length === 0, output: stale.join('\n') }
}

/** `unused` are the files that lack a caller, or export something that does. A pattern with `*` stays while it has one. */
export function findStaleEntries(patterns: readonly string[], unused: ReadonlySet<string>): string[] {
  return patterns.flatMap((pattern) => {
    const files = globSync(pattern, { cwd: root }).map((file) => file.replaceAll('\\', '/'))
    const used = files.filter((file) => !unused.has(file))
    if (files.length === 0 || pattern.includes('*')) return used.length === files.length ? [pattern] : []
    return used
  })
}
