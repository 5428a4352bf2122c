/*
 * Checks requests to change the dashboard's views, hands them to the database, and sends the new
 * list to listeners. Checks come before the write, so refused input changes nothing and sends no
 * event. An update, deletion or seeding that changes nothing sends none either.
 */
import { isRecord } from '#common/json/read.ts'
import { CodedError } from '#common/server/coded-error.ts'
import {
  anchorIdOf,
  type DashboardView,
  type DashboardViewPatch,
  type DashboardViewSeeds,
  type NewDashboardView,
  type OrderAnchor,
} from '#common/tasks/organising.ts'
import type { TaskParts } from '../service/task-parts.ts'
import { isAnchor } from './task-order.ts'

const maxNameLength = 200
/**
 * Measured on the JSON text, where a plain string has its two quotes counted: 4094 simple
 * characters just fit.
 */
const maxIconLength = 4096

export class DashboardViewInputInvalidError extends CodedError {
  override name = 'DashboardViewInputInvalidError'

  constructor(part: string) {
    super('dashboard_view_input_invalid', `The ${part} of the view is not valid.`, { kind: 'invalid', data: { part } })
  }
}

/**
 * The `asserts` return type lets the compiler narrow the checked value after the call, as with
 * `type` and `afterId` below.
 */
function check(part: string, isValid: boolean): asserts isValid {
  if (!isValid) throw new DashboardViewInputInvalidError(part)
}

const isId = (value: unknown): value is string => typeof value === 'string' && value !== ''
/**
 * An empty name is valid.
 */
const isName = (value: unknown) => typeof value === 'string' && value.length <= maxNameLength
/**
 * Null and undefined pass as well, so a tab needs no icon and a patch may leave it out.
 */
const isIcon = (value: unknown) =>
  value == null || ((typeof value === 'string' || isRecord(value)) && JSON.stringify(value).length <= maxIconLength)

function checkTab(tab: unknown): void {
  check('input', isRecord(tab))
  const { name, state, icon } = tab as Record<string, unknown>
  check('tab name', isName(name))
  check('tab state', isRecord(state))
  check('tab icon', isIcon(icon))
}

/** Manages the tabs of the dashboard. It checks its input, and announces every change. */
export function createDashboardViews({ db, events }: Pick<TaskParts, 'db' | 'events'>) {
  // The default is read at each call, so it must be called after the write to send the new state.
  const announce = (views = db.listDashboardViews()) => events.emit('dashboard-views-changed', views)

  return {
    listDashboardViews: (): DashboardView[] => db.listDashboardViews(),

    createDashboardView(this: void, input: NewDashboardView): DashboardView {
      check('input', isRecord(input))
      const { type, duplicateOf, afterId } = input
      check('type', type === 'tasks' || type === 'todo')
      checkTab(input)
      check('duplicate source', duplicateOf === undefined || typeof duplicateOf === 'string')
      check('position', afterId === undefined || typeof afterId === 'string')
      const view = db.createDashboardView(input)
      // Only a copy has its task order read back. It is sent before the list, and only if it has
      // entries.
      const keys = duplicateOf ? db.getViewTaskOrder(view.id) : {}
      if (Object.keys(keys).length > 0) events.emit('dashboard-view-task-order-changed', { viewId: view.id, keys })
      announce()
      return view
    },

    updateDashboardView(this: void, id: string, patch: DashboardViewPatch) {
      check('id', isId(id))
      check('patch', isRecord(patch))
      check('tab name', patch.name === undefined || isName(patch.name))
      // A patch may carry `state`, `stateChanges`, both or neither; each one present must be a
      // record.
      for (const state of [patch.state, patch.stateChanges]) check('tab state', state === undefined || isRecord(state))
      check('tab icon', isIcon(patch.icon))
      const view = db.updateDashboardView(id, patch)
      if (view) announce()
      return view
    },

    deleteDashboardView(this: void, id: string): void {
      check('id', isId(id))
      if (db.deleteDashboardView(id)) announce()
    },

    reorderDashboardViews(this: void, ids: string[], anchor?: OrderAnchor): DashboardView[] {
      check('order', Array.isArray(ids) && ids.every(isId))
      // The anchor must stay put while the others move: placing `a` and `b` next to `b` is
      // refused.
      check('position', anchor == null || (isAnchor(anchor) && !ids.includes(anchorIdOf(anchor))))
      const views = db.reorderDashboardViews(ids, anchor)
      announce(views)
      return views
    },

    ensureDashboardViews(this: void, seeds: DashboardViewSeeds): DashboardView[] {
      check('seeds', isRecord(seeds))
      // One bad seed refuses them all, before the database is touched.
      Object.values(seeds).forEach(checkTab)
      const { views, changed } = db.ensureDashboardViews(seeds)
      if (changed) announce(views)
      return views
    },
  }
}
