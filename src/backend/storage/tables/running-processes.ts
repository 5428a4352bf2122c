import type { TableContext } from '../table-context.ts'
import { createRecordTable, nullable, number, text } from './record-table.ts'

/** An agent's process that a back end spawned, so that a later start can end it when it was left running. */
export interface RunningProcess {
  pid: number
  /** The process id of the back end that started it. */
  orvanePid: number
  sessionId: string
  adapterId: string
  startedAt: string
  terminalId: string | null
  /** The boot of the system in which it started; on Linux only. */
  bootId: string | null
  startTicks: number | null
  /** Tells the process from a later one with the same pid. Unless it matches, the process must not be ended. */
  startIdentity: string | null
}

type Required = 'pid' | 'orvanePid' | 'sessionId' | 'adapterId' | 'startedAt'

export interface RunningProcessStore {
  /** Records a process, in place of an earlier one with the same pid. */
  recordRunningProcess(process: Pick<RunningProcess, Required> & Partial<Omit<RunningProcess, Required>>): void
  deleteRunningProcess(pid: number): void
  deleteRunningProcesses(pids: number[]): void
  getAllRunningProcesses(): RunningProcess[]
}

export function createRunningProcessStore(context: TableContext): RunningProcessStore {
  const processes = createRecordTable<RunningProcess>(
    context,
    'running_processes',
    {
      pid: number,
      orvanePid: number,
      sessionId: text,
      adapterId: text,
      startedAt: text,
      terminalId: nullable(text),
      bootId: nullable(text),
      startTicks: nullable(number),
      startIdentity: nullable(text),
    },
    ['pid'],
  )
  const selectAll = processes.select('ORDER BY started_at, pid')
  const deleteListed = context.db.prepare('DELETE FROM running_processes WHERE pid IN (SELECT value FROM json_each(?))')
  const unknown = { terminalId: null, bootId: null, startTicks: null, startIdentity: null }

  const deleteRunningProcesses = (pids: number[]) => {
    if (pids.length > 0) deleteListed.run(JSON.stringify(pids))
  }

  return {
    recordRunningProcess: (process) => processes.save({ ...unknown, ...process }),
    deleteRunningProcess: (pid) => deleteRunningProcesses([pid]),
    deleteRunningProcesses,
    getAllRunningProcesses: () => selectAll.all(),
  }
}
