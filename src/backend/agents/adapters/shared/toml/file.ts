import { createKeyedQueue } from '#common/async/keyed-queue.ts'
import { isMissing, unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { readOutsideText, readOutsideTextSync } from '#backend/foundation/files/outside-files.ts'
import { noOpenerThanItIs } from '../file-mode.ts'
import { resolveSymbolicLinks } from '../symbolic-links.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import { parseTomlTables, refuseDamagedToml, type TomlTable } from './tables.ts'

const writers = createKeyedQueue()

/**
 * Reads the tables of a file; a missing file has none. With `strict`, a damaged file fails like one that cannot be
 * read.
 */
export function readTomlFile(path: string, { strict = false } = {}): TomlTable[] {
  try {
    const text = readOutsideTextSync(path)
    if (strict) refuseDamagedToml(path, text)
    return parseTomlTables(text)
  } catch (err) {
    if (isMissing(err)) return []
    throw err
  }
}

/**
 * Changes a TOML file, which is read right before. `edit` fails to refuse; when it answers the same text, nothing is
 * written.
 */
export function editTomlFile(path: string, mode: number, edit: (text: string) => string): Promise<void> {
  const target = resolveSymbolicLinks(path)
  return writers.run(target, async () => {
    const text = (await unlessMissing(readOutsideText(target))) ?? ''
    refuseDamagedToml(path, text)
    const edited = edit(text)
    if (edited !== text) await replaceFile(target, edited, await noOpenerThanItIs(target, mode))
  })
}
