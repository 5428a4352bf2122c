import type { ProgramStatusSummary } from './program-status.ts'
import type { TerminalRecord } from './records.ts'

/** What pages ask of terminals beside their views, and what they are told. */

export interface ListedTerminal extends TerminalRecord {
  programStatus: ProgramStatusSummary
  /** Greater than that of every earlier status; so a list that was read before an event can't undo it. */
  programStatusVersion?: number
  /** The program in front; absent while the shell waits for a command. */
  foreground?: string
  foregroundVersion?: number
}

/** A person tells their terminals apart by what runs in them. A command has a name of its own. */
export const terminalName = ({ foreground, kind, label }: Pick<ListedTerminal, 'foreground' | 'kind' | 'label'>) =>
  kind === 'command' ? label : foreground || label

/** Where a terminal opens: in a worktree or folder of a task, in its own folder, or at home without any of them. */
export interface TerminalPlace {
  taskId?: string | null
  worktreeId?: string
  repoId?: string
}

/** A plain folder of a task stands in for a worktree under an id of its own. */
export const folderWorktreeId = (resourceId: string): string => `direct:${resourceId}`

/** Undefined for the id of a real worktree. */
export const folderIdOfWorktreeId = (worktreeId: string): string | undefined => /^direct:(.*)/.exec(worktreeId)?.[1]

export interface PageTerminalStart extends TerminalPlace {
  label?: string
  cols?: number
  rows?: number
  /** Runs in the shell. With a `commandId` the terminal ends with it, else the shell goes on. */
  initialCommand?: string
  /** The command of the task that `initialCommand` is. */
  commandId?: string
}

/** Whether closing a terminal would end something that runs in it. */
export interface TerminalBusyProbe {
  busy: boolean
  reason: 'foreground-job' | 'suspended-job' | 'background-job' | 'alt-screen' | null
  /** The job's command line, where it is known. */
  command: string | null
}

/** Places whose terminals end together. */
export interface TerminalPlaces {
  taskIds?: string[]
  worktreeIds?: string[]
  /** Ids of repositories and folders of the library. */
  repoIds?: string[]
}

/** A terminal in which something runs that would end with it. */
export interface BusyTerminal {
  terminalId: string
  label: string
  /** The command line of what runs there, where it is known. */
  command: string | null
  taskId: string | null
  worktreeId: string
}

/** Names the form of views, leases and ordered actions that a back end speaks. */
export interface TerminalProtocolInfo {
  version: number
}
