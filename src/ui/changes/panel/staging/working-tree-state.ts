import type { SeenFiles } from '#common/git/seen-files.ts'
import type { ConflictMarkerCheck, ConflictSide } from '#common/git/status.ts'
import { createPageValue, type PageValue } from '#ui/foundation/page-value.ts'
import type { DiscardFacts, DiscardKind, DiscardStep } from './discard-plan.ts'

/** The files as they are when the question comes up. Somebody may write into them before it is answered. */
interface AsSeen {
  seen: SeenFiles | undefined
}

/** What a person is asked before something happens to a worktree. */
export interface Questions {
  discard: AsSeen & {
    steps: readonly DiscardStep[]
    facts: DiscardFacts
    /** The files are all that it holds. */ folder?: string
  }
  delete: AsSeen & { paths: readonly string[] }
  resolve: { paths: readonly string[]; marked: readonly ConflictMarkerCheck[] }
  replace: AsSeen & { paths: readonly string[]; side: ConflictSide; isRebasing: boolean }
  amend: { answer: (isWanted: boolean) => void }
  /** The bin refused the remaining files. */
  trashFailed: AsSeen & { paths: readonly string[] } & (
      | { verb: 'delete' }
      | { verb: 'resolve'; side: ConflictSide }
      | { verb: 'discard'; kind: DiscardKind; steps: readonly DiscardStep[] }
    )
}

export type QuestionName = keyof Questions

/** Each slot belongs to the panel that asked. */
export type PendingConfirmations = {
  readonly [Name in QuestionName]: { owner: string; data: Questions[Name] } | null
}

const noQuestions: PendingConfirmations = {
  discard: null,
  delete: null,
  resolve: null,
  replace: null,
  amend: null,
  trashFailed: null,
}

/** Answers the same record when the panel has asked nothing. */
export function dropQuestionsOf(pending: PendingConfirmations, owner: string): PendingConfirmations {
  const own = Object.entries(pending).filter(([, slot]) => slot?.owner === owner)
  return own.length === 0 ? pending : { ...pending, ...Object.fromEntries(own.map(([name]) => [name, null])) }
}

/** What all views of a worktree know of the person's actions on it. */
export interface WorkingTreeState {
  /** The paths of each action under way. */
  busy: readonly (readonly string[])[]
  isCommitting: boolean
  pending: PendingConfirmations
}

const atRest: WorkingTreeState = { busy: [], isCommitting: false, pending: noQuestions }
const states = new Map<string, PageValue<WorkingTreeState>>()

export const workingTreeStateOf = (worktreePath: string): PageValue<WorkingTreeState> =>
  states.getOrInsertComputed(worktreePath, () => createPageValue(atRest))

/** Marks the paths as busy until the work is over, however it ends. */
export async function whileBusy<Answer>(
  state: PageValue<WorkingTreeState>,
  paths: readonly string[],
  work: () => Promise<Answer>,
): Promise<Answer> {
  const own = [...paths]
  state.set({ ...state.read(), busy: [...state.read().busy, own] })
  try {
    return await work()
  } finally {
    state.set({ ...state.read(), busy: state.read().busy.filter((each) => each !== own) })
  }
}
