// oxlint-disable-next-line no-restricted-imports -- the files are our own
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { pluginFolder, ruleSizeLimitBytes } from './program.ts'

export const pluginManifest = { [`${pluginFolder}/plugin.json`]: '{"name":"orvane"}' }

function piecesOf(line: string): string[] {
  const pieces = ['']
  let bytes = 0
  for (const char of line) {
    bytes += Buffer.byteLength(char)
    if (bytes <= ruleSizeLimitBytes) pieces[pieces.length - 1] += char
    else bytes = Buffer.byteLength(pieces[pieces.push(char) - 1]!)
  }
  return pieces
}

/**
 * Splits the instructions into rule files, by relative path. Antigravity has no option for a system prompt, and cuts a
 * rule that is too long.
 */
export function buildRuleFiles(instructions: string): Record<string, string> {
  const chunks: string[] = []
  for (const line of instructions.split(/\r?\n/).flatMap(piecesOf)) {
    const joined = `${chunks.at(-1)}\n${line}`
    if (chunks.length > 0 && Buffer.byteLength(joined) <= ruleSizeLimitBytes) chunks[chunks.length - 1] = joined
    else if (line !== '') chunks.push(line)
  }
  const nameOf = (at: number) => `${pluginFolder}/rules/orvane-${String(at + 1).padStart(2, '0')}.md`
  return Object.fromEntries(chunks.map((chunk, at) => [nameOf(at), `---\ntrigger: always_on\n---\n\n${chunk}`]))
}

/**
 * Writes the rule files beside the session's own file of instructions, never into the repository. Answers the folder to
 * add to the workspace.
 */
export function stageRuleFiles(instructionsPath: string): string {
  const folder = `${instructionsPath}.rules`
  rmSync(folder, { recursive: true, force: true })
  for (const [name, content] of Object.entries({
    ...pluginManifest,
    ...buildRuleFiles(readFileSync(instructionsPath, 'utf8')),
  })) {
    mkdirSync(dirname(join(folder, name)), { recursive: true, mode: 0o700 })
    writeFileSync(join(folder, name), content)
  }
  return folder
}
