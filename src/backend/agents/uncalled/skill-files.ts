/*
 * Looks for a skill's SKILL.md in two passes over one ordered list of folders: first in a folder
 * with the skill's name, then in any folder whose file declares it. The first match wins, so the
 * order matters: a plugin's folders come before the general ones, and within each group `cwd`
 * comes before `home`.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { namesIn, statusOf } from '../adapters/shared/stored-files.ts'

const largestSkillBytes = 1_048_576

const skillFoldersOf = (root: string) => ['.claude/skills', '.agents/skills'].map((folder) => join(root, folder))

async function pluginFoldersOf(root: string, plugin: string): Promise<string[]> {
  const marketplaces = join(root, '.claude/plugins/marketplaces')
  return [
    ...skillFoldersOf(join(root, plugin)),
    join(root, '.claude/plugins', plugin, 'skills'),
    ...(await namesIn(marketplaces)).toSorted().map((name) => join(marketplaces, name, 'plugins', plugin, 'skills')),
  ]
}

/** The name that a skill's file declares; null when it declares none, undefined when there is no such file. */
async function readDeclaredName(path: string): Promise<string | null | undefined> {
  const bytes = await readOutsideFile(path, { maxBytes: largestSkillBytes }).catch(() => undefined)
  if (!bytes) return undefined
  const frontMatter = /^---\r?\n([^]*?)\n---/.exec(bytes.toString())?.[1] ?? ''
  return (
    /^name:(.*)$/m
      .exec(frontMatter)?.[1]
      ?.trim()
      .replace(/^["']|["']$/g, '') || null
  )
}

/** The file of a skill. `skill` is `plugin:name` or `name`, as the agent called it. */
export async function findSkillFile(skill: string, cwd: string, home = homedir()): Promise<string | undefined> {
  const colon = skill.indexOf(':')
  // `p:a` gives plugin p and name a. Without a colon the index is -1, so the second slice starts
  // at 0 and takes the whole text.
  const [plugin, name] = [colon < 0 ? undefined : skill.slice(0, colon), skill.slice(colon + 1)]
  // The name becomes part of a path, so separators and `..` are refused before anything is read.
  if (!name || name === '..' || /[\\/]/.test(name) || (plugin !== undefined && !/^\w[\w.-]*$/.test(plugin)))
    return undefined
  const roots = [cwd, home]
  const ofPlugin = plugin ? await Promise.all(roots.map((root) => pluginFoldersOf(root, plugin))) : []
  const folders = [...ofPlugin.flat(), ...roots.flatMap(skillFoldersOf)]
  for (const path of folders.map((folder) => join(folder, name, 'SKILL.md'))) {
    const declared = await readDeclaredName(path)
    // A file without a declared name goes by its folder; one that declares another name is passed
    // over.
    if (declared === null || declared === name) return path
  }
  const commands = plugin ? [] : roots.map((root) => statusOf(join(root, '.claude/commands', `${name}.md`)))
  // A command file of that name ends the search before declared names are tried.
  if ((await Promise.all(commands)).some(Boolean)) return undefined
  for (const folder of folders) {
    for (const path of (await namesIn(folder)).map((entry) => join(folder, entry, 'SKILL.md'))) {
      if ((await readDeclaredName(path)) === name) return path
    }
  }
  return undefined
}
