import { randomUUID } from 'node:crypto'
import { parseJson, recordOf, textOf } from '#common/json/read.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { openOutsideFile } from '#backend/foundation/files/outside-files.ts'
import type { Environment } from '../agent-adapter.ts'
import { scanLinesBackwards } from '../shared/reverse-lines.ts'
import { isSafeId } from '../shared/stored-files.ts'
import { eventsPath } from './home.ts'

const type = 'session.permissions_changed'

/**
 * Takes back an earlier "allow all" before a conversation is resumed in a terminal, where it would still hold. No
 * option of the program does that, only a later event of the conversation.
 */
export async function takeBackAllowAll(sessionId: string, env: Environment): Promise<void> {
  if (!isSafeId(sessionId)) return
  const path = eventsPath(sessionId, env)
  const stored = await readLastGrant(path)
  if (!stored?.allowsAll) return
  const data = {
    previousAllowAllPermissions: true,
    allowAllPermissions: false,
    previousAllowAllPermissionMode: 'on',
    allowAllPermissionMode: 'off',
  }
  const event = { type, data, id: randomUUID(), timestamp: new Date().toISOString(), parentId: stored.lastId }
  await using file = await openOutsideFile(path, 'write')
  // The program may have been killed in the middle of its last line.
  await file.write(`${stored.isCutOff ? '\n' : ''}${JSON.stringify(event)}\n`, (await file.stat()).size)
}

async function readLastGrant(path: string) {
  try {
    await using file = await openOutsideFile(path)
    const { size } = await file.stat()
    const { buffer: end } = await file.read(Buffer.alloc(1), 0, 1, Math.max(0, size - 1))
    const found = { isCutOff: end.toString() !== '\n', lastId: undefined as string | undefined, allowsAll: false }
    const onLine = (line: string) => {
      if (found.lastId && !line.includes(type)) return false
      const event = recordOf(parseJson(line))
      found.lastId ??= textOf(event?.id)
      found.allowsAll = event?.type === type && recordOf(event.data)?.allowAllPermissions === true
      return event?.type === type
    }
    await scanLinesBackwards(file, size, onLine, { first: 64 * 1024, max: size, growth: 4 })
    return found
  } catch (err) {
    if (isMissing(err)) return undefined
    throw err
  }
}
