/*
 * Looks programs up in the folders of the path variable, without starting any.
 */
import { accessSync, constants, statSync } from 'node:fs'
import { delimiter, join } from 'node:path'

export function isProgram(path: string): boolean {
  try {
    // Folders pass this check too, hence the look at the file kind.
    accessSync(path, constants.X_OK)
    return statSync(path).isFile()
  } catch {
    return false
  }
}

/** The first of these commands that the path of programs leads to. */
export function findProgram(
  commands: readonly string[],
  { env = process.env, platform = process.platform }: { env?: NodeJS.ProcessEnv; platform?: NodeJS.Platform } = {},
): string | null {
  const folders = (env.PATH ?? env.Path ?? '').split(delimiter).filter(Boolean)
  const ending = platform === 'win32' ? '.exe' : ''
  // The order of commands outranks that of folders: a, b in /x, /y tries /x/a, /y/a, /x/b, /y/b.
  return commands.flatMap((command) => folders.map((folder) => join(folder, command + ending))).find(isProgram) ?? null
}
