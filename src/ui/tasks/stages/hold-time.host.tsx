/*
 * Shows the hold dialog in the main window while taskToHold has a task, loading its code on
 * demand; closing sets the value to null, and the task id as key gives another task fresh state.
 */
import { Suspense } from 'react'
import { usePageValue } from '#ui/foundation/page-value.ts'
import type { HostSlot } from '#ui/foundation/slots/slots.ts'
import { trackLazyResidency } from '#ui/foundation/start/lazy-module.tsx'
import { taskToHold } from './hold-time.ts'

const HoldTimeDialog = trackLazyResidency(() => import('./hold-time-dialog.tsx'), 'HoldTimeDialog')

function HoldTime() {
  const task = usePageValue(taskToHold)
  return (
    task && (
      <Suspense>
        <HoldTimeDialog key={task.id} task={task} onClose={() => taskToHold.set(null)} />
      </Suspense>
    )
  )
}

export default { windows: ['main'], gates: 'inside', Component: HoldTime } satisfies HostSlot
