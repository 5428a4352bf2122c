/*
 * Stores the dashboard's views, their order, and for each view an optional order of tasks. Both
 * orders rest on text keys that sort between their neighbours, so a move can rewrite the keys of
 * the moved rows alone. `createDashboardViewStore` prepares its statements once and returns
 * methods that share them. Each method that reads before it writes runs in a transaction, so the
 * keys it computes still fit the rows when they are stored. The four methods that move tasks all
 * end in `move`, which answers only the keys that changed.
 */
import type {
  DashboardView,
  DashboardViewPatch,
  DashboardViewSeeds,
  NewDashboardView,
  TaskOrderKeys,
} from '#common/tasks/organising.ts'
import { randomUUID } from 'node:crypto'
import { layChanges } from '#common/json/changes.ts'
import { recordOf } from '#common/json/read.ts'
import type { TableContext } from '../table-context.ts'
import type { OrderAnchor } from '#common/tasks/organising.ts'
import { moveNextTo, orderKeysBetween, placeAmong, putFirst, type OrderedList } from '#common/collections/order-keys.ts'
import { createOrderedRows, keysAtEnd } from './ordered-rows.ts'
import { createRecordTable, json, nullable, oneOf, orElse, text } from './record-table.ts'

export interface DashboardViewStore {
  /** The views in their order. */
  listDashboardViews(): DashboardView[]
  /**
   * `afterId` places the new view behind another one, and `duplicateOf` copies that view's task
   * order. Without `afterId` the view goes to the end.
   */
  createDashboardView(input: NewDashboardView): DashboardView
  /**
   * Answers undefined when there is no view with this id.
   */
  updateDashboardView(id: string, patch: DashboardViewPatch): DashboardView | undefined
  deleteDashboardView(id: string): boolean
  /** Moves the views to the beginning, or next to another one. */
  reorderDashboardViews(ids: string[], anchor?: OrderAnchor): DashboardView[]
  /** Creates each starter view once. One that the person deleted does not come back. */
  ensureDashboardViews(seeds: DashboardViewSeeds): { views: DashboardView[]; changed: boolean }

  getViewTaskOrder(viewId: string): TaskOrderKeys
  /** The orders of tasks by view id. A view without an order is left out. */
  listViewTaskOrders(): Record<string, TaskOrderKeys>
  /**
   * Moves a task and answers the keys that changed. A task without a key has no place in the order yet;
   * `adoptViewOrderAndMove` gives it one.
   * @uncalled
   */
  moveTaskInViewOrder(viewId: string, taskId: string, anchor: OrderAnchor): TaskOrderKeys
  moveTasksInViewOrder(viewId: string, taskIds: string[], anchor: OrderAnchor): TaskOrderKeys
  /**
   * Stores the order that a page showed, and then moves the task. A task that has a place already keeps it, because
   * another page may have put it there meanwhile, unless the person has agreed to replace the order.
   * @uncalled
   */
  adoptViewOrderAndMove(
    viewId: string,
    taskId: string,
    anchor: OrderAnchor,
    adopted: string[],
    replaces?: boolean,
  ): TaskOrderKeys
  /**
   * The form for several tasks, with the same rules for adopted places.
   */
  adoptViewOrderAndMoveMany(
    viewId: string,
    taskIds: string[],
    anchor: OrderAnchor,
    adopted: string[],
    replaces?: boolean,
  ): TaskOrderKeys
}

export function createDashboardViewStore(context: TableContext): DashboardViewStore {
  const { db, transaction } = context
  // The stored row has two more fields than a view: its order key and its creation time. `toView`
  // drops them, so callers do not see them. An unreadable type falls back to `tasks`, and an
  // unreadable state to an empty object.
  const views = createRecordTable<DashboardView & { orderKey: string; createdAt: string }>(
    context,
    'dashboard_views',
    {
      id: text,
      type: orElse(oneOf('tasks', 'todo'), () => 'tasks'),
      name: text,
      state: orElse(json(recordOf), () => ({})),
      icon: nullable(json((value) => value)),
      orderKey: text,
      createdAt: text,
    },
    ['id'],
  )
  // The id breaks ties, so views with equal keys still come in a fixed order.
  const selectAll = views.select('ORDER BY order_key, id')
  const selectOne = views.select('WHERE id = ?')
  const deleteOne = db.prepare('DELETE FROM dashboard_views WHERE id = ?')
  // A seed's row means that its view was made once. It is kept apart from the view, so deleting
  // the view does not free the seed.
  const claimSeed = db.prepare('INSERT INTO dashboard_view_seeds (seed) VALUES (?) ON CONFLICT DO NOTHING')
  const viewOrder = createOrderedRows(db, { table: 'dashboard_views' })()

  // Called with a view id, this gives the ordered list of that view alone.
  const taskOrderOf = createOrderedRows(db, {
    table: 'dashboard_view_task_orders',
    idColumn: 'task_id',
    listColumn: 'view_id',
  })
  const selectOrders = db.prepare<{ viewId: string; taskId: string; key: string }>(`
    SELECT view_id AS viewId, task_id AS taskId, order_key AS key
    FROM dashboard_view_task_orders ORDER BY view_id, order_key, task_id`)
  // The keys are copied unchanged, so the new view starts with the same order. Later moves in one
  // do not affect the other.
  const copyOrder = db.prepare(`
    INSERT INTO dashboard_view_task_orders (view_id, task_id, order_key)
    SELECT ?, task_id, order_key FROM dashboard_view_task_orders WHERE view_id = ?`)
  // Selecting from `tasks` makes an unknown task id insert nothing instead of failing. A task that
  // already has a row in this view keeps its key.
  const placeTask = db.prepare(`
    INSERT INTO dashboard_view_task_orders (view_id, task_id, order_key)
    SELECT ?, id, ? FROM tasks WHERE id = ? ON CONFLICT DO NOTHING`)

  const toView = ({ id, type, name, state, icon }: DashboardView): DashboardView => ({ id, type, name, state, icon })
  const listDashboardViews = () => selectAll.all().map(toView)

  function insert({ type, name, state, icon = null }: NewDashboardView, orderKey: string): DashboardView {
    const view: DashboardView = { id: randomUUID(), type, name, state, icon }
    views.insert({ ...view, orderKey, createdAt: new Date().toISOString() })
    return view
  }

  // With views A, B and C, a view placed after A gets a key between those of A and B. Without an
  // id, or when the id has no key, the view goes to the end.
  function keyAfter(afterId: string | undefined): string {
    const key = afterId && viewOrder.keyOf(afterId)
    return key ? orderKeysBetween(key, viewOrder.keyAbove(key, new Set()), 1)[0]! : keysAtEnd(viewOrder, 1)[0]!
  }

  const keysOf = (list: OrderedList): TaskOrderKeys =>
    Object.fromEntries(list.entries().map(({ id, key }) => [id, key]))

  // The steps depend on their order: snapshot, fill in the adopted places, replace the order if
  // that was agreed, then move. The defaults adopt nothing, so a plain move gives no new task a
  // place.
  function move(
    viewId: string,
    taskIds: string[],
    anchor: OrderAnchor,
    adopted: string[] = [],
    replaces = false,
  ): TaskOrderKeys {
    return transaction(() => {
      const list = taskOrderOf(viewId)
      // The snapshot is taken before the first write, so that keys given by adoption are reported
      // as well as those changed by the move.
      const before = keysOf(list)
      for (const [id, key] of placeAmong(list, adopted)) placeTask.run(viewId, key, id)
      // This comes after the placing, so that adopted tasks without a place have a row by now and
      // take part in the new order.
      if (replaces) putFirst(list, adopted)
      for (const [id, key] of moveNextTo(list, taskIds, anchor)) list.setKey(id, key)
      // A task that was new to the order has no key in `before`, so it counts as changed. A move
      // that leaves the keys as they were answers an empty object.
      return Object.fromEntries(Object.entries(keysOf(list)).filter(([id, key]) => before[id] !== key))
    })
  }

  return {
    listDashboardViews,
    createDashboardView: (input) =>
      transaction(() => {
        const view = insert(input, keyAfter(input.afterId))
        if (input.duplicateOf) copyOrder.run(view.id, input.duplicateOf)
        return view
      }),
    updateDashboardView: (id, { name, state, icon, stateChanges }) =>
      transaction(() => {
        const known = selectOne.get(id)
        // Changes are laid over the state in the same patch if there is one, otherwise over the
        // stored state. Without changes, or without a stored view, this is not an object and the
        // patch's own `state` is used below.
        const changed = stateChanges && known && layChanges(state ?? known.state, stateChanges)
        views.update({ id }, { name, state: changed ?? state, icon })
        const view = selectOne.get(id)
        return view && toView(view)
      }),
    deleteDashboardView: (id) => deleteOne.run(id).changes > 0,
    reorderDashboardViews: (ids, anchor) =>
      transaction(() => {
        if (anchor) for (const [id, key] of moveNextTo(viewOrder, ids, anchor)) viewOrder.setKey(id, key)
        else putFirst(viewOrder, ids)
        return listDashboardViews()
      }),
    ensureDashboardViews: (seeds) =>
      transaction(() => {
        // The filter also writes: it claims each seed and keeps those whose row was new. Claim and
        // view belong in one transaction, because a seed claimed without its view would not be
        // tried again.
        const missing = Object.entries(seeds).filter(([seed]) => claimSeed.run(seed).changes > 0)
        for (const [seed, view] of missing) {
          // The end is looked up anew for each view, so the starters follow one another in the
          // order of the seeds.
          insert({ ...view, type: seed === 'todo' ? 'todo' : 'tasks' }, keyAfter(undefined))
        }
        return { views: listDashboardViews(), changed: missing.length > 0 }
      }),

    getViewTaskOrder: (viewId) => keysOf(taskOrderOf(viewId)),
    listViewTaskOrders() {
      // Grouping keeps the order of the rows, which come sorted by key within each view.
      const orders = Map.groupBy(selectOrders.all(), ({ viewId }) => viewId)
      return Object.fromEntries(
        [...orders].map(([viewId, rows]) => [viewId, Object.fromEntries(rows.map(({ taskId, key }) => [taskId, key]))]),
      )
    },
    moveTaskInViewOrder: (viewId, taskId, anchor) => move(viewId, [taskId], anchor),
    moveTasksInViewOrder: (viewId, taskIds, anchor) => move(viewId, taskIds, anchor),
    adoptViewOrderAndMove: (viewId, taskId, ...rest) => move(viewId, [taskId], ...rest),
    adoptViewOrderAndMoveMany: move,
  }
}
