/*
 * Lets an agent list the dashboard's views and add or change one, with each filter shown and
 * accepted as query text. Stored state is read into a filter and rendered as text on the way out,
 * while a query argument is parsed and written back into state on the way in. Both directions need
 * a context built from the names known at that moment. Saving creates a view or updates one,
 * depending on whether a view id was passed.
 */
import { z } from 'zod'
import { buildTaskQueryContext } from '#common/task-query/context.ts'
import { taskFilterStateKey } from '#common/task-query/parse-query.ts'
import { renderTaskQuery } from '#common/task-query/render.ts'
import { readViewFilterState, writeViewFilterState } from '#common/task-query/saved-views.ts'
import type { DashboardView } from '#common/tasks/organising.ts'
import type { AppDatabase } from '#backend/storage/app-database.ts'
import type { createDashboardViews } from '#backend/tasks/organising/dashboard-views.ts'
import { readQueryNames } from '#backend/tasks/search/facet-matcher.ts'
import { listAnswer, recordAnswer } from '../server/answers.ts'
import { badArgument, unknownId } from '../server/refusals.ts'
import { defineTool, type ToolFamily } from '../server/tool.ts'
import { parseQueryArgument } from '../server/query-argument.ts'
import { parseToolId, typedId } from '../text/tool-ids.ts'

export function createDashboardViewsPort(
  db: AppDatabase,
  views: ReturnType<typeof createDashboardViews>,
  listAdapterIds: () => string[],
) {
  return {
    list: views.listDashboardViews,
    create: views.createDashboardView,
    update: views.updateDashboardView,
    // Gathered on each call, so names and adapters added since the tools were created are known to
    // the next query.
    querySources: () => ({ ...readQueryNames(db), adapterIds: listAdapterIds() }),
  }
}

type ViewContent = Pick<DashboardView, 'type' | 'state'>

/** The tools for the tabs of the dashboard, each of which is a saved query. */
export function createViewTools(views: ReturnType<typeof createDashboardViewsPort>): ToolFamily {
  // Builds the context twice: a plain one is enough to read the stored filter, and the filter then
  // goes into the one used for rendering. A scope other than "everything" counts as "related".
  function read(view: ViewContent) {
    const sources = views.querySources()
    const filter = readViewFilterState(view, buildTaskQueryContext(view.type, sources))
    const todoScope = view.state.todoScope === 'everything' ? 'everything' : 'related'
    const context = buildTaskQueryContext(view.type, sources, filter.filters, todoScope, filter.anyOf)
    return { filter, context, query: renderTaskQuery(filter, context) }
  }

  const toRow = (view: DashboardView) => ({
    id: typedId('view', view.id),
    name: view.name,
    type: view.type,
    query: read(view).query,
  })

  function create(name: string | undefined, type: DashboardView['type'], query = '') {
    if (!name) throw badArgument('A new view needs a name. Pass name, or viewId to change a view.')
    // There is no stored view yet, so the query is parsed in the context of an empty one of the
    // same type.
    const state = writeViewFilterState({}, parseQueryArgument('task_list', query, read({ type, state: {} }).context))
    return { ...toRow(views.create({ type, name, state })), status: 'created' }
  }

  function update(viewId: string, name: string | undefined, type: string | undefined, query: string | undefined) {
    const { raw } = parseToolId(viewId, 'view', 'viewId')
    const view = views.list().find(({ id }) => id === raw)
    if (!view) throw unknownId('view', raw, 'view_list')
    if (type && type !== view.type) throw badArgument("A view's type cannot change. Leave out viewId to add a view.")
    const before = read(view)
    // Leaving out the query keeps the filter, whereas an empty string is parsed as a new one.
    const filter = query === undefined ? before.filter : parseQueryArgument('task_list', query, before.context)
    const isRenamed = Boolean(name) && name !== view.name
    // Compares the keys of the filters, not their texts, so a query worded differently that yields
    // the same key does not count as a change.
    const isFilteredAnew = taskFilterStateKey(filter) !== taskFilterStateKey(before.filter)
    if (!isRenamed && !isFilteredAnew) return { ...toRow(view), unchanged: true }
    // Only what differs is sent. The new filter is written over the view's present state, not over
    // an empty one.
    const row = toRow(
      views.update(raw, {
        ...(isRenamed && { name }),
        ...(isFilteredAnew && { state: writeViewFilterState(view.state, filter) }),
      })!,
    )
    // The new values come from the row that the update returned, so the answer shows what was
    // stored.
    const changed = {
      ...(isRenamed && { name: { from: view.name, to: row.name } }),
      ...(isFilteredAnew && { query: { from: before.query, to: row.query } }),
    }
    return { id: row.id, changed }
  }

  const list = defineTool({
    name: 'view_list',
    description: "Lists the views of the user's dashboard, each with its query.",
    readOnly: true,
    inputSchema: {},
    handler() {
      const rows = views.list().map(toRow)
      return listAnswer({ total: rows.length }, rows)
    },
  })

  const save = defineTool({
    name: 'view_save',
    description: "Adds a view to the user's dashboard, or with viewId changes one, when the user asked for that.",
    inputSchema: {
      viewId: z.string().optional().describe('The view to change (view:…).'),
      name: z.string().trim().min(1).max(200).optional().describe('The name of its tab.'),
      type: z.enum(['tasks', 'todo']).optional().describe('tasks (default), or todo for issues and pull requests.'),
      query: z.string().optional().describe('Its whole filter, written as for task_list. Empty shows everything.'),
    },
    handler: ({ viewId, name, type, query }) =>
      recordAnswer(viewId === undefined ? create(name, type ?? 'tasks', query) : update(viewId, name, type, query)),
  })

  return { tools: [list, save], executors: [] }
}
