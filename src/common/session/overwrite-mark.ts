import { ownMetaKey } from '#common/agents/tool-call-meta.ts'
import { recordOf } from '#common/json/read.ts'

/** On a diff that takes the place of a whole file. `unread`: what the file holds now isn't in the diff. */
export type OverwriteMark = 'shown' | 'unread'

export const overwriteMeta = (overwrites: OverwriteMark) => ({ [ownMetaKey]: { overwrites } })

export function readOverwriteMark(meta: unknown): OverwriteMark | undefined {
  const mark = recordOf(recordOf(meta)?.[ownMetaKey])?.overwrites
  return mark === 'shown' || mark === 'unread' ? mark : undefined
}
