import { ownMetaKey } from '#common/agents/tool-call-meta.ts'
import { recordOf } from '#common/json/read.ts'

/**
 * What a diff that writes a whole file shows of the file before. `nothing`: there was none. `unread`: what the file
 * held isn't in the diff. `committed`: the diff has what the last commit held. Without the mark, nobody knows whether
 * there was a file.
 */
const marks = ['nothing', 'shown', 'unread', 'committed'] as const
export type OverwriteMark = (typeof marks)[number]

export const overwriteMeta = (overwrites: OverwriteMark) => ({ [ownMetaKey]: { overwrites } })

export function readOverwriteMark(meta: unknown): OverwriteMark | undefined {
  const found = recordOf(recordOf(meta)?.[ownMetaKey])?.overwrites
  return marks.find((mark) => mark === found)
}
