import { createHash } from 'node:crypto'
import { actionText } from '#common/orbiter/action-text.ts'

/** The digest under which an action is known to whoever takes it. */
export const actionDigest = (action: Parameters<typeof actionText>[0]): string =>
  createHash('sha256').update(actionText(action)).digest('hex')
