import { listLosses, type FileMarks, type GuardedWork, type WorktreeLoss } from './deletion-guard.ts'

/** What somebody has agreed to lose, which is what they were shown, and no more. */
export interface AgreedLoss {
  /** The commit that the worktree was at. Null when no commits were to be lost. */
  head: string | null
  files: FileMarks
}

export const nothingAgreed: AgreedLoss = { head: null, files: {} }

/** The agreement of somebody who was shown nothing in detail, as by an earlier version. */
export const allThatIsThere = (headSha: string | null): AgreedLoss => ({ head: headSha, files: null })

export const losesSomething = ({ head, files }: AgreedLoss): boolean =>
  head !== null || files === null || Object.keys(files).length > 0

interface MarkedWork extends GuardedWork {
  fileMarks: FileMarks
}

/** What somebody agrees to lose when they are shown the guard. */
export function agreementTo(guard: MarkedWork, options: { deleteBranch: boolean }): AgreedLoss {
  const kinds = listLosses(guard, options).map(({ kind }) => kind)
  return {
    head: kinds.some((kind) => kind !== 'uncommitted') ? guard.headSha : null,
    files: kinds.length > 0 ? guard.fileMarks : {},
  }
}

const listFilesBeyond = (marks: FileMarks, { files }: AgreedLoss): string[] =>
  files ? Object.keys(marks ?? {}).filter((name) => files[name] !== marks![name]) : []

/** Whether somebody who has agreed to the one loss has also agreed to the other. */
export const isWithin = (loss: AgreedLoss, agreed: AgreedLoss): boolean =>
  (loss.head === null || loss.head === agreed.head) &&
  (loss.files !== null || agreed.files === null) &&
  listFilesBeyond(loss.files, agreed).length === 0

/** What would be lost beyond what somebody has agreed to. */
export function listLossesBeyond(
  guard: MarkedWork,
  options: { deleteBranch: boolean },
  agreed: AgreedLoss,
): WorktreeLoss[] {
  return listLosses(guard, options).flatMap((loss): WorktreeLoss[] => {
    if (loss.kind === 'statusUnavailable') return agreed.files === null ? [] : [loss]
    if (loss.kind !== 'uncommitted') return guard.headSha !== null && guard.headSha === agreed.head ? [] : [loss]
    const files = listFilesBeyond(guard.fileMarks, agreed)
    // One mark may stand for a whole folder.
    const count = Object.keys(guard.fileMarks ?? {}).length === files.length ? loss.count : files.length
    return files.length > 0 ? [{ ...loss, count, files }] : []
  })
}
