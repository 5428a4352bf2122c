import { readOutsideText } from '#backend/foundation/files/outside-files.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'

/** Answers the path of the file, or null when it could not be written. */
export async function writeFileIfChanged(path: string, content: string): Promise<string | null> {
  if ((await readOutsideText(path).catch(() => null)) === content) return path
  return replaceFile(path, content).then(
    () => path,
    () => null,
  )
}
