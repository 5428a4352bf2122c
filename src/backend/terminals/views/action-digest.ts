import { createHash } from 'node:crypto'
import { actionText } from '#common/orbiter/action-text.ts'

/** The hash by which an action is recognised when it is sent again. */
export const actionDigest = (action: Parameters<typeof actionText>[0]): string =>
  createHash('sha256').update(actionText(action)).digest('hex')
