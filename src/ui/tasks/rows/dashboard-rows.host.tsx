/*
 * Computes the rows of all known tasks in one place and publishes them through `dashboardRows`,
 * while drawing nothing itself. Tasks, sessions, stages, terminals and repositories flow into one
 * memo that writes the rows. From these rows it then derives the stages to report. Lists read the
 * published value, so this component has to be mounted for them to have any rows.
 */
import { useQuery } from '@tanstack/react-query'
import { useLayoutEffect, useMemo, useState } from 'react'
import { buildAttentionModel } from '#common/attention/attention-model.ts'
import { repoDisplayNames } from '#common/repositories/display-names.ts'
import { useBackendClient } from '#ui/foundation/client/backend-client.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { terminalsQuery } from '#ui/foundation/terminals/terminals-query.ts'
import { useAgentSessions } from '#ui/session/data/roster.ts'
import { useNow } from '#ui/shell/hooks/use-now.ts'
import { useRepositoryList } from '#ui/work/tasks/places.ts'
import { useTaskStages } from '#ui/work/tasks/task-stages.ts'
import { useKnownTasks } from '#ui/work/tasks/archive.ts'
import { dashboardRows } from './dashboard-rows.ts'
import { useReportTaskStages } from '../stages/report-stages.ts'
import { useTaskStageInputs } from '../stages/stage-inputs.ts'
import { useStageReads } from '../stages/use-stage-reads.ts'
import { createTaskRowWriter } from './task-rows.ts'

/**
 * One shared array keeps the same identity between renders. A fresh `[]` as the default would make
 * the memos below run on every render while data is missing.
 */
const none: readonly never[] = []

/** Follows how far all tasks are, for every list of this window and for the back end. */
function DashboardRows() {
  const now = useNow()
  const { tasks, archivedStages } = useKnownTasks()
  const { data: sessions } = useAgentSessions()
  const { data: repositories = none } = useRepositoryList()
  const { data: stages = none, isPending: awaitsStages } = useTaskStages()
  const { data: terminals = none } = useQuery(terminalsQuery(useBackendClient()))
  // The worktree paths found here are what `useStageReads` needs, so this call comes first.
  const { inputs, worktreePaths } = useTaskStageInputs(tasks ?? none, repositories)
  useStageReads({ tasks: tasks ?? none, repositories, worktreePaths })

  const repoNames = useMemo(() => repoDisplayNames(repositories), [repositories])
  // Passed as an initializer, so React makes one writer and keeps it while the component is
  // mounted.
  const [writeRows] = useState(createTaskRowWriter)
  const rows = useMemo(() => {
    // Without their stages, tasks would stand in other groups first.
    if (!tasks || !sessions || awaitsStages) return undefined
    // Only tasks, sessions and stages hold the rows back. Terminals and repositories count as
    // empty until they arrive, and the rows are then written again.
    const { sessionsByTaskId, blockedTerminals } = buildAttentionModel({ tasks, sessions, terminals })
    return writeRows({
      tasks,
      sessionsByTaskId,
      inputs,
      stages: [...archivedStages, ...stages],
      repoNames,
      context: { blockedTerminalTaskIds: new Set(blockedTerminals.map(({ taskId }) => taskId)) },
      now,
    })
  }, [writeRows, tasks, sessions, terminals, inputs, stages, archivedStages, awaitsStages, repoNames, now])
  // Lists show them in the same frame.
  useLayoutEffect(() => dashboardRows.set(rows), [rows])

  // Both results come from the same filtered rows, so they cover the same tasks: those whose stage
  // is settled and that are not archived. Before there are rows, both are empty.
  const { reports, evidence } = useMemo(() => {
    const current = rows?.filter(({ task, stageSettled }) => stageSettled && task.status !== 'archived') ?? none
    return {
      // What somebody has set, and a hold, are nothing that the page has seen.
      reports: current.map(({ id, stageEvidence }) => ({ taskId: id, stage: stageEvidence })),
      evidence: new Map(current.map(({ id, stageEvidence }) => [id, { evidenceStage: stageEvidence }])),
    }
  }, [rows])
  // Hooks cannot wait for the rows, so this one runs from the first render on, with nothing to
  // report at first.
  useReportTaskStages(reports, evidence)
  return null
}

export default { windows: ['main'], gates: 'inside', Component: DashboardRows } satisfies HostSlot
