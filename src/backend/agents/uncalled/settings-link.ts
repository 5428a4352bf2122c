import { hash } from 'node:crypto'
import { join } from 'node:path'
import { writeFileIfChanged } from './write-if-changed.ts'

const files = [
  [
    '.claude-plugin/plugin.json',
    `${JSON.stringify({ name: 'orvane-link', description: 'Marks a session that Orvane hosts' })}\n`,
  ],
] as const

/**
 * Writes the plugin that links to Orvane's settings. Its folder is named after its contents, so that agents which an
 * older Orvane started keep theirs.
 */
export async function resolveClaudeSettingsLink(dir: string): Promise<string | null> {
  const digest = hash('sha256', files.map(([, content]) => content).join(''))
  const folder = join(dir, 'claude', `orvane-link-${digest.slice(0, 12)}`)
  const written = await Promise.all(files.map(([name, content]) => writeFileIfChanged(join(folder, name), content)))
  return written.includes(null) ? null : folder
}
