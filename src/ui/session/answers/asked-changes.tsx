/*
 * Reshapes the diffs of a pending request into the changes that the transcript's diff view
 * understands, and draws one FileDiff for each.
 */
import { useMemo } from 'react'
import type { PendingRequestDetail } from '#common/session/pending-request-detail.ts'
import { overwriteMeta } from '#common/session/overwrite-mark.ts'
import { useShortPath } from '../transcript/requests/session-record.ts'
import { listChanges } from '../transcript/requests/tools/diff/file-change.ts'
import { FileDiff } from '../transcript/requests/tools/diff/file-diff.tsx'
import styles from './answers.module.css'

interface AskedChangesProps {
  sessionId: string
  diffs: NonNullable<PendingRequestDetail['diffs']>
}

/** The diffs of an edit that an agent asks to make. */
export function AskedChanges({ sessionId, diffs }: AskedChangesProps) {
  const shortPath = useShortPath(sessionId)
  // listChanges gets entries of type 'diff', with the overwrite mark under _meta rather than as a
  // field of its own; a diff without the mark gets no _meta from here. The result is kept until
  // the diffs change.
  const changes = useMemo(
    () =>
      listChanges(
        diffs.map(({ overwrites, ...diff }) => ({
          type: 'diff',
          ...diff,
          ...(overwrites && { _meta: overwriteMeta(overwrites) }),
        })),
      ),
    [diffs],
  )
  return (
    <div className={styles.changes}>
      {changes.map((change, index) => (
        <FileDiff key={index} change={change} path={shortPath(change.path)} />
      ))}
    </div>
  )
}
