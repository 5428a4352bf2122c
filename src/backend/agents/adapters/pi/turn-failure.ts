import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { ChatMembers } from '../members/chat.ts'
import { scanLinesBackwards } from '../shared/reverse-lines.ts'
import { locateSession } from './stored-conversations.ts'

/**
 * Why a turn has failed. The bridge tells nothing of a model that refuses; Pi writes the refusal down as its last
 * answer.
 */
export const readTurnFailure: NonNullable<ChatMembers['readTurnFailure']> = async ({
  env,
  acpSessionId,
  cwd,
  since,
}) => {
  const path = await locateSession(acpSessionId, cwd, env)
  if (path === undefined) return undefined
  await using file = await openOutsideFile(path)
  let failure: string | undefined
  await scanLinesBackwards(file, (await file.stat()).size, (line) => {
    const entry = recordOf(parseJson(line))
    if (entry?.type !== 'message') return false
    const message = recordOf(entry.message)
    const isOfTurn = Date.parse(textOf(entry.timestamp) ?? '') >= since
    if (isOfTurn && message?.stopReason === 'error') failure = textOf(message.errorMessage) ?? ''
    return true
  })
  return failure
}
