import type { AnyRouter } from '@tanstack/react-router'
import { toPlace } from '#ui/foundation/routes/to-place.ts'
import { listHidden } from './list-hidden.ts'
import { pendingLanding } from '../lists/navigation/landing.ts'

/** Leads the person to a task's row, or to its group where that is folded. */
export function revealTaskOnDashboard(router: AnyRouter, taskId: string): void {
  const { pathname, search } = router.latestLocation
  if (listHidden.read()) listHidden.update(() => false)
  pendingLanding.set({ id: taskId, focus: true, locate: true, reveals: true })
  if (pathname === '/dashboard' && search.seg === 'tasks') return
  void toPlace(router, 'dashboard', { to: '/dashboard', search: { seg: 'tasks' } }, { exactSearch: true })
}
