import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import { readOutsideFile } from '#backend/foundation/files/outside-files.ts'

const maxFileBytes = 1024 * 1024
const maxDescriptionLength = 300

/** Not through a link: a repository that nobody trusts yet could name any of the person's files. */
async function readText(folder: string, name: string): Promise<string> {
  const path = join(folder, name)
  const stats = await lstat(path).catch(() => undefined)
  return stats?.isFile() ? readOutsideFile(path, { maxBytes: maxFileBytes }).then(String, () => '') : ''
}

/** What the folder's package manifest says that it is. */
export async function readFolderDescription(folder: string): Promise<string | null> {
  const described = textOf(recordOf(parseJson(await readText(folder, 'package.json')))?.description)?.trim()
  if (described) return described
  for (const name of ['pyproject.toml', 'Cargo.toml']) {
    const quoted = /^[ \t]*description[ \t]*=[ \t]*"((?:[^"\\\n]|\\.)*)"/m.exec(await readText(folder, name))?.[1]
    if (quoted?.trim()) return quoted.replaceAll('\\"', '"').trim()
  }
  return null
}

/** The first paragraph of prose: no heading, badge, list, table or code. */
export async function readReadmeDescription(folder: string): Promise<string | null> {
  for (const name of ['README.md', 'readme.md', 'Readme.md', 'README', 'README.txt']) {
    const paragraph = (await readText(folder, name))
      .slice(0, 20_000)
      .replace(/^```[^]*?^```|^#.*$|^.+\r?\n[=-]{3,}\s*$/gm, '\n')
      .split(/\n\s*\n/)
      .map((text) => text.trim())
      .find((text) => /^[*_[]{0,2}\p{L}/u.test(text))
    if (!paragraph) continue
    const plain = paragraph
      .replace(/\[([^[\]]*)\]\([^()]*\)/g, '$1')
      .replace(/\*\*|`/g, '')
      .replace(/\s+/g, ' ')
    return plain.length > maxDescriptionLength ? `${plain.slice(0, maxDescriptionLength - 1).trimEnd()}…` : plain
  }
  return null
}
