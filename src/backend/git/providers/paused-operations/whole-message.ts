import { join } from 'node:path'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { writeOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { readSmallFile } from '#backend/git/process/git-dir-files.ts'
import { wholeMessageConfigs } from '#backend/git/process/message-configs.ts'

/** Git's list of the files that were in conflict; below a line of scissors where the person has these set. */
const hints = /\n+(\S+) (?:Conflicts:\n(?:\1\t.*\n?)+|-+ >8 -+\n[^]*)$/

/**
 * Nobody edits the message when an operation goes on, and git would take all that looks like its hints out of it: headings
 * and the numbers of issues, too. So the hints go first. Answers what git is to run with.
 */
export async function keepWholeMessage(gitDir: string): Promise<readonly string[]> {
  const path = join(gitDir, 'MERGE_MSG')
  const written = await unlessMissing(readSmallFile(path))
  if (written === undefined) return []
  const [, comment = '#'] = hints.exec(written) ?? []
  const message = written.replace(hints, '\n')
  if (!message.split('\n').some((line) => line.startsWith(comment))) return []
  await writeOutsideFile(path, message)
  return wholeMessageConfigs
}
