export const programStates = ['idle', 'working', 'done', 'error', 'blocked'] as const
export type ProgramState = (typeof programStates)[number]

/** What a blocked program waits for. */
export const programBlockers = ['permission', 'question', 'auth', 'input'] as const
export type ProgramBlocker = (typeof programBlockers)[number]

/** What a program in a terminal says that it is doing. */
export interface ProgramStatus {
  /** Tells several sources in one terminal apart; empty for the one that named none. */
  id: string
  state: ProgramState
  /** What the program waits for, when it is blocked. */
  kind?: ProgramBlocker
  /** Percent; only when working or blocked. */
  progress?: number
  title?: string
  msg?: string
  /** The program's name as it gives it. */
  app?: string
}

export interface ProgramStatusRecord extends ProgramStatus {
  /** ISO time. */
  updatedAt: string
}

export interface ProgramStatusSummary {
  /** The status that matters most to someone who looks at the terminal; absent when no program reports. */
  headline?: ProgramStatusRecord
}

const blockedKeys = {
  permission: 'programStatus.state.blockedPermission',
  question: 'programStatus.state.blockedQuestion',
  auth: 'programStatus.state.blockedAuth',
} as const

/** The message that names a status. */
export function programStatusLabelKey({ state, kind }: Pick<ProgramStatus, 'state' | 'kind'>) {
  if (state !== 'blocked') return `programStatus.state.${state}` as const
  return kind && kind !== 'input' ? blockedKeys[kind] : 'programStatus.state.blocked'
}
