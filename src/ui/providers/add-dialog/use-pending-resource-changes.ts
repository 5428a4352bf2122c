import { useEffect, useLayoutEffect, useState } from 'react'
import type { TaskResourceRecord } from '#common/tasks/task-resources.ts'
import { usePageValue } from '#ui/foundation/page-value.ts'
import {
  createHeldChanges,
  type HeldChangeOperations,
  type HeldChanges,
  type ResourceStateCalls,
} from './held-changes.ts'

interface PendingResourceChangesInput extends ResourceStateCalls {
  resources: readonly TaskResourceRecord[]
}

export interface PendingResourceChanges extends HeldChangeOperations {
  pending: HeldChanges
}

/** Changes resources so that a removal can be undone for a while. What is held when the caller goes is carried out then. */
export function usePendingResourceChanges(input: PendingResourceChangesInput): PendingResourceChanges {
  const [machine] = useState(() => createHeldChanges(input))
  useLayoutEffect(() => machine.connect(input))
  useEffect(() => () => void machine.flush(), [machine])
  const { resources } = input
  useEffect(() => machine.follow(resources), [machine, resources])
  const { apply, dismiss, flush, pause, resume, start, undo } = machine
  return { pending: usePageValue(machine), apply, dismiss, flush, pause, resume, start, undo }
}
