import type { TerminalRecord } from '#common/terminal/records.ts'
import type { ListedProcess } from '#common/orbiter/frames.ts'

/** The terminals that agent programs run in, as the manager needs them to end the programs. */
export interface AgentTerminals {
  listTerminals(): readonly Pick<TerminalRecord, 'id' | 'agentSessionId' | 'repoId' | 'worktreePath'>[]
  sendInput(terminalId: string, input: string): unknown
  /** Closes a terminal and waits for the end. `abandoned`: nobody knows whether the program has ended. */
  closeTerminalAndWait(
    terminalId: string,
    options?: { force?: boolean },
  ): Promise<{ status: 'exited' | 'abandoned' | 'already_absent' }>
  waitForTerminalExit(terminalId: string): Promise<unknown>
  /** The processes in a terminal, the program first. Undefined when the terminal's host doesn't tell. */
  readTerminalProcesses(terminalId: string): Promise<ListedProcess[] | undefined>
}
