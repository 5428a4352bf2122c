import { join } from 'node:path'
import { unlessMissing } from '#backend/foundation/files/error-codes.ts'
import { writeOutsideFile } from '#backend/foundation/files/outside-files.ts'
import { readSmallFile } from '#backend/git/process/git-dir-files.ts'
import { wholeMessageConfigs } from '#backend/git/process/message-configs.ts'

/** Git's list of the files that were in conflict; below a line of scissors where the person has these set. */
const hints = /\n+(\S+) (?:Conflicts:\n(?:\1\t.*\n?)+|-+ >8 -+\n[^]*)$/

/** A rebase goes on with the second, into which newer gits write their hints, too. */
const messageFiles = ['MERGE_MSG', 'rebase-merge/message']

const readMessage = (gitDir: string, name: string) => unlessMissing(readSmallFile(join(gitDir, name)))

export async function removeHints(gitDir: string): Promise<void> {
  for (const name of messageFiles) {
    const written = await readMessage(gitDir, name)
    if (written !== undefined && hints.test(written))
      await writeOutsideFile(join(gitDir, name), written.replace(hints, '\n'))
  }
}

/**
 * Nobody edits the message when an operation goes on, and git would take all that looks like its hints out of it: headings
 * and the numbers of issues, too. So the hints go first. Answers what git is to run with.
 */
export async function keepWholeMessage(gitDir: string): Promise<readonly string[]> {
  const written = await readMessage(gitDir, 'MERGE_MSG')
  if (written === undefined) return []
  // A git that chooses its comment character by itself would take them for the person's words.
  await removeHints(gitDir)
  const [, comment = '#'] = hints.exec(written) ?? []
  const message = written.replace(hints, '\n')
  return message.split('\n').some((line) => line.startsWith(comment)) ? wholeMessageConfigs : []
}

/** Keeps the whole message of a commit that a rebase has stopped at. */
export async function keepRebasedMessage(gitDir: string): Promise<readonly string[]> {
  await removeHints(gitDir)
  // Git parts squashed messages by lines of its own, which go only by the comment character that they begin with.
  const comment = (await readMessage(gitDir, 'rebase-merge/message-squash'))?.split(' ', 1)[0]
  return comment ? ['-c', `core.commentChar=${comment}`] : wholeMessageConfigs
}
