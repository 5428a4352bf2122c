/*
 * Leaves trust marks for workspaces and tells whether the latest turn of a terminal run failed.
 * Both work in the `projects` folder of a Cursor home. A mark is found by the slug of its
 * workspace, a transcript by the id of its chat, which may lie under any project. Transcripts are
 * read from the end, since only the last turn counts.
 */
import { basename, join } from 'node:path'
import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { ExternalTranscripts } from '../members/transcripts.ts'
import { scanLinesBackwards } from '../shared/reverse-lines.ts'
import { findFile, folderForms, namesIn, statusOf } from '../shared/stored-files.ts'
import { markTrust } from '../shared/trust-marks.ts'
import { replaceFile } from '#backend/foundation/files/replace-file.ts'
import { cursorHome, names, workspaceSlug } from './layout.ts'

/** What Cursor keeps for each workspace: its trust mark, and the transcripts of runs in terminals. */

export function trustWorkspace(home: string, folder: string) {
  // The first form of the folder names both the slug and the path inside the mark, so the two
  // agree.
  const [workspacePath] = folderForms(folder) as [string]
  const path = join(home, names.projects, workspaceSlug(workspacePath), names.trust)
  return markTrust(path, async () => {
    // A mark that exists is left untouched, and false tells `markTrust` that nothing was written.
    if (await statusOf(path)) return false
    await replaceFile(path, JSON.stringify({ trustedAt: new Date().toISOString(), workspacePath }, null, 2))
    return true
  })
}

async function findAgentTranscript(chatId: string, home: string, known: string | undefined) {
  // The id becomes a folder and a file name below, so slashes and a leading dot are refused; `..`
  // cannot lead out of the project.
  if (!/^[\w-][\w.-]*$/.test(chatId)) return undefined
  const name = `${chatId}.jsonl`
  const projects = join(home, names.projects)
  const inProject = (project: string) => join(projects, project, 'agent-transcripts', chatId, name)
  // A path from outside counts only if its file name is that of this chat. If it is missing or
  // gone, all projects are searched.
  const given = known && basename(known) === name ? await findFile([known]) : undefined
  return given ?? findFile((await namesIn(projects)).map(inProject))
}

export const readTurnFailure: NonNullable<ExternalTranscripts['readTurnFailure']> = async ({
  sessionId,
  env,
  positionOnly,
  transcriptPath,
}) => {
  const transcript = await findAgentTranscript(sessionId, cursorHome(env), transcriptPath)
  // The size in bytes serves as the position, and -1 stands for no transcript.
  const position = { lastStep: transcript?.size ?? -1, failure: null, failureAt: null }
  if (!transcript || positionOnly) return position
  let failure: string | null = null
  try {
    await using file = await openOutsideFile(transcript.path)
    await scanLinesBackwards(file, transcript.size, (line) => {
      // A cheap look at the text spares parsing most lines. It may hit words quoted inside a
      // message, so the parsed fields decide afterwards.
      if (!line.includes('"turn_ended"') && !line.includes('"role":"user"')) return false
      const { role, type, status, error } = recordOf(parseJson(line)) ?? {}
      if (role !== 'user' && type === 'turn_ended' && status === 'error') failure = textOf(error)?.trim() || null
      // A prompt after the last end: the latest turn is still under way.
      return role === 'user' || type === 'turn_ended'
    })
  } catch {
    // Null means that the transcript could not be read, as opposed to a result whose `failure` is
    // null.
    return null
  }
  return { ...position, failure, latestTurnOnly: true }
}
