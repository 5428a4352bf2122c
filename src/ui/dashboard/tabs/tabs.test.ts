/*
 * Pins down the rules behind the dashboard's tabs and the items opened in them, with plain values
 * and no page drawn. An address is parsed into a search, the search becomes the state of a tab,
 * and the way back must give the same state. Edits of tabs are followed through saving, failing
 * and reading again, with a save function that the test controls. The last tests press, open and
 * close items on an open-items state and compare what is open and active afterwards.
 */
import { expect, test, vi } from 'vitest'
import type { DashboardView } from '#common/tasks/organising.ts'
import { loadLocale, locales } from '#contract/messages/locales.ts'
import { createTranslator, type Translator } from '#contract/messages/translator.ts'
import { parseDashboardSearch } from '../page/dashboard-search.ts'
import {
  closeGoneItems,
  listGoneItems,
  openGroup,
  planOpenGroup,
  pressOpenItem,
  showOpenItem,
  type OpenItemsState,
  type SelectionGesture,
} from '../page/open-items.ts'
import { shownTabName } from './starter-names.ts'
import { createTabEdits } from './tab-edits.ts'
import {
  changesOfTab,
  dashboardSearchFromTab,
  dashboardTabStateFromSearch,
  readAgentGraphOptions,
  readDashboardTabState,
  resolveDashboardTab,
  sameDashboardTabState,
} from './tab-state.ts'

test('a damaged address loses only its bad fields', () => {
  // Twenty items are more than an address may hold. The first sixteen stay, '0' to '15', so '19'
  // is no longer among them and can't stay pinned either.
  const items = Array.from({ length: 20 }, (_, index) => `${index}`)
  // Each bad field is dropped by itself, and the rest is still read. The old view 'grid' isn't
  // dropped: it becomes 'rows', with legacyGrid to tell where it came from.
  expect(
    parseDashboardSearch({
      seg: 'moon',
      view: 'grid',
      sort: 'loud',
      q: '',
      tab: 7,
      items,
      pinned: ['1', '19'],
      days: -1,
    }),
  ).toEqual({ view: 'rows', legacyGrid: true, items: items.slice(0, 16), pinned: ['1'] })
})

/**
 * The state is copied, so that tabs made from one object don't share it. The name is the id, which
 * keeps the expected values short.
 */
const tabOf = (id: string, state: object = {}, type: DashboardView['type'] = 'tasks'): DashboardView => ({
  id,
  type,
  name: id,
  state: { ...state },
  icon: null,
})

test('an address and a tab say the same', () => {
  const search = parseDashboardSearch({
    seg: 'tasks',
    groupBy: 'progress',
    together: 'true',
    sort: 'name',
    q: ' a  b ',
  })
  // seg says which kind of tab is meant and doesn't become part of the state. Spaces around the
  // words go, those between them stay.
  const state = dashboardTabStateFromSearch(search)
  expect(state).toEqual({ groupBy: 'progress', groupsTogether: true, sort: 'name', q: 'a  b' })
  const back = dashboardTabStateFromSearch(dashboardSearchFromTab(tabOf('t', state)))
  expect(sameDashboardTabState(back, state)).toBe(true)
  // Words that differ only in how many spaces stand between them count as the same state, though
  // the text itself is kept as typed.
  expect(sameDashboardTabState(back, { ...state, q: 'a b' })).toBe(true)
  expect(sameDashboardTabState(back, { ...state, sort: 'created' })).toBe(false)
})

test('a stored tab drops what its kind can’t have', () => {
  const stored = { sort: 'smart', view: 'columns', searchIn: ['name'], graph: { depth: 9 }, todoScope: 'everything' }
  expect(readDashboardTabState('todo', stored)).toEqual({ todoScope: 'everything' })
  expect(readDashboardTabState('tasks', stored)).toEqual({ sort: 'smart', view: 'columns', searchIn: ['name'] })
  // A state that is no object at all reads as an empty one instead of failing. In the options of a
  // graph, an old liveOnly of false is read as sessions 'all', and a depth of 2.5 is dropped.
  expect(readDashboardTabState('tasks', 'broken')).toEqual({})
  expect(readAgentGraphOptions({ liveOnly: false, depth: 2.5, orientation: 'vertical' })).toEqual({
    sessions: 'all',
    orientation: 'vertical',
  })
})

// The arguments are the search, the tabs there are, the tab kept for each segment and the earlier
// order of ids. With the order a, x, b and x deleted, b is shown because it came behind x. With a,
// b, x nothing came behind, so b is shown as the one before. In the last row g is kept for 'tasks'
// but draws a graph, so a is chosen.
test.each<[string, Parameters<typeof resolveDashboardTab>, string]>([
  ['the one that is named', [{ tab: 'b' }, [tabOf('a'), tabOf('b')]], 'b'],
  ['behind a deleted one', [{ tab: 'x' }, [tabOf('a'), tabOf('b')], {}, ['a', 'x', 'b']], 'b'],
  ['before a deleted last one', [{ tab: 'x' }, [tabOf('a'), tabOf('b')], {}, ['a', 'b', 'x']], 'b'],
  ['the graph’s', [{ seg: 'agent-graph' }, [tabOf('a'), tabOf('g', { view: 'graph' })]], 'g'],
  ['one that lists', [{ seg: 'tasks' }, [tabOf('g', { view: 'graph' }), tabOf('a')], { tasks: 'g' }], 'a'],
])('the shown tab is %s', (_name, given, id) => expect(resolveDashboardTab(...given)?.id).toBe(id))

test('the first tabs are named in the language of the page, whichever they were made in', async () => {
  const translators = await Promise.all(locales.map(async ({ tag }) => createTranslator(await loadLocale(tag))))
  const keys = ['dashboard.tabs.starterTodo', 'dashboard.tabs.starterTasks', 'dashboard.segment.agentGraph'] as const
  const namesIn = (t: Translator) => keys.map((key) => t(key))
  // Every language is tried as the stored one against every language as the shown one, so a
  // starter name must be recognised whatever language it was saved in.
  for (const stored of translators) {
    for (const t of translators) expect(namesIn(stored).map((name) => shownTabName(name, t))).toEqual(namesIn(t))
  }
  // A name that is none of the starter names belongs to the person and stays as it is.
  expect(shownTabName('Release', translators[0]!)).toBe('Release')
})

test('an edit sends what has changed, once, and lasts until it is saved', async () => {
  const saves: object[] = []
  let fails = true
  // Changes are recorded before the failure is thrown, so saves also counts the attempts that
  // fail.
  const edits = createTabEdits(async (_id, changes) => {
    saves.push(changes)
    if (fails) throw new Error('offline')
  })
  const tab = tabOf('t', { graph: { depth: 3 }, q: 'old', sort: 'name' })
  // A timer runs after the promise callbacks that are already waiting, so a refused save has been
  // dealt with by then.
  const settle = () => new Promise((resolve) => setTimeout(resolve))
  // The sort is missing from the new state, so it is sent as null, which takes it out of the
  // stored one. The edit of the graph that follows joins the same save.
  edits.edit(tab, changesOfTab({ q: 'old', sort: 'name' }, { q: 'new' }))
  edits.edit(tab, { graph: { orientation: 'vertical' } })
  edits.flush()
  const changes = { q: 'new', sort: null, graph: { orientation: 'vertical' } }
  expect(saves.splice(0)).toEqual([changes])
  // The list still holds the old state, so reading it must not drop the edit.
  edits.observe([tab])
  expect(edits.read().get('t')).toEqual(changes)
  await settle()
  edits.retry()
  expect(saves.splice(0)).toEqual([changes])
  // The stored graph also has a depth that the edit never named. The edit still counts as saved,
  // because each value it names is there and sort, sent as null, is absent.
  const stored = { graph: { depth: 3, orientation: 'vertical' }, q: 'new' }
  edits.observe([{ id: 't', state: stored }])
  expect(edits.read().size).toBe(0)

  // Whoever takes a change back leaves the list of tabs as it was. What others change of the tab later must be seen.
  fails = false
  await settle()
  // These are the values the tab in the list already has. They are sent all the same, since the
  // back end may hold what was saved before.
  edits.edit(tab, { q: 'old', sort: 'name' })
  edits.flush()
  edits.edit(tab, { q: 'older' })
  await settle()
  // The first save has ended and took its changes along, so sort is gone. The word typed while it
  // ran is still to be sent.
  expect(edits.read().get('t')).toEqual({ q: 'older' })
  edits.flush()
  await vi.waitFor(() => expect(edits.read().size).toBe(0))
  expect(saves).toEqual([{ q: 'old', sort: 'name' }, { q: 'older' }])
})

test('the words before are saved before the last ones, and don’t come back when they are read between', async () => {
  const saves: { changes: object; end: () => void }[] = []
  // Each save stays open until the test calls end, which lets it look at the time between two
  // saves.
  const edits = createTabEdits((_id, changes) => new Promise<void>((end) => void saves.push({ changes, end })))
  const tab = tabOf('t')
  for (const q of ['cart', null]) {
    edits.edit(tab, { q })
    edits.flush()
  }
  // A tab without q looks as if q: null were saved already. The edit must stay nevertheless,
  // because 'cart' is still on its way and would otherwise come back.
  edits.observe([tab])
  expect(edits.read().get('t')).toEqual({ q: null })
  expect(saves.map(({ changes }) => changes)).toEqual([{ q: 'cart' }])
  saves[0]!.end()
  await vi.waitFor(() => expect(saves.map(({ changes }) => changes)).toEqual([{ q: 'cart' }, { q: null }]))
  saves[1]!.end()
  await vi.waitFor(() => expect(edits.read().size).toBe(0))

  // A page that ends waits for no answer.
  for (const q of ['a', 'b']) edits.edit(tab, { q })
  // 'a' and 'b' were typed before this flush, so one save carries just 'b'. It is still open when
  // flushLast sends 'c' without waiting for it.
  edits.flush()
  edits.edit(tab, { q: 'c' })
  edits.flushLast()
  expect(saves.slice(2).map(({ changes }) => changes)).toEqual([{ q: 'b' }, { q: 'c' }])
})

test('filters and the groups that were made with them change together', () => {
  const before = { filters: ['a'], groupBy: 'progress', sort: 'name' } as const
  // Changed filters take their companions along: anyOf, anyOfBase and groupsTogether are sent as
  // null though neither state has them. The sort is the same in both and isn't sent.
  expect(changesOfTab({ ...before, filters: ['a'] }, { filters: ['a', 'b'], groupBy: 'inbox', sort: 'name' })).toEqual({
    filters: ['a', 'b'],
    anyOf: null,
    anyOfBase: null,
    groupBy: 'inbox',
    groupsTogether: null,
  })
})

const ids = ['a', 'b', 'c', 'd']
/**
 * The item named last is the active one, and with none open there is no active one.
 */
const open = (...opened: string[]): OpenItemsState => ({ open: opened, pinned: [], active: opened.at(-1) ?? null })
// Each row gives the gesture, the pressed item, the state before, the open items joined to one
// word and the active item. A range runs from the active item to the pressed one, so b to d opens
// b, c and d. An item that isn't listed, such as x, has no range and is opened alone. A press on
// an open item only makes it active, and a press on the active one closes the others.
test.each<[SelectionGesture, string, OpenItemsState, string, string | null]>([
  ['toggle', 'b', open('a'), 'ab', 'b'],
  ['toggle', 'b', open('a', 'b'), 'a', 'a'],
  ['range', 'd', open('b'), 'bcd', 'd'],
  ['range', 'x', open('b'), 'x', 'x'],
  ['press', 'a', open('a', 'b'), 'ab', 'a'],
  ['press', 'b', open('a', 'b'), 'b', 'b'],
  ['press-focused', 'a', open('a'), '', null],
  ['repeat', 'b', open('a', 'b'), 'ab', 'b'],
])('%s on %s', (gesture, id, state, shown, active) => {
  const next = pressOpenItem(state, id, gesture, ids)
  expect([next.open.join(''), next.active]).toEqual([shown, active])
})

test('an opened item takes the place of the only one, unless that is pinned', () => {
  expect(showOpenItem(open('a'), 'b').open).toEqual(['b'])
  expect(showOpenItem({ ...open('a'), pinned: ['a'] }, 'b').open).toEqual(['a', 'b'])
  // The third argument names the item to replace. The new one takes its place in the order and its
  // pin too.
  expect(showOpenItem({ ...open('a', 'b'), pinned: ['a'] }, 'c', 'a')).toEqual({
    open: ['c', 'b'],
    pinned: ['c'],
    active: 'c',
  })
  // Sixteen items are as many as can be open, so one more has to push one out.
  const full = open(...Array.from({ length: 16 }, (_, index) => `${index}`))
  expect(showOpenItem(full, 'new').open).toEqual([...full.open.slice(1), 'new'])
  // '0', '2' and '1' were used lately and '3' is pinned, so '4' is the first that may go.
  const used = showOpenItem({ ...full, recent: ['0', '2', '1'], pinned: ['3'] }, 'new')
  expect(full.open.filter((id) => !used.open.includes(id))).toEqual(['4'])
  // Fifteen are pinned, so only '15' can make room, though it is the active one.
  const pinned = showOpenItem({ ...full, pinned: full.open.slice(0, 15) }, 'new')
  expect(pinned.open).toEqual([...full.open.slice(0, 15), 'new'])
})

test('a deleted task leaves no empty panel, and none closes before the tasks are known', () => {
  const shown = { ...open('a', 'gone', 'pr'), active: 'gone' }
  const isLink = (id: string) => id === 'pr'
  // Without a list of tasks nobody can tell which are gone, so none is reported.
  expect(listGoneItems(shown, undefined, isLink)).toEqual([])
  // 'pr' isn't among the tasks either, but it is a link and stays. It becomes active in place of
  // the closed item before it.
  expect(closeGoneItems(shown, listGoneItems(shown, [{ id: 'a' }], isLink))).toMatchObject({
    open: ['a', 'pr'],
    active: 'pr',
  })
})

test('a whole group is opened as far as there is room', () => {
  const names = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => `${from + index}`)
  const some = open(...names(0, 14))
  // Fourteen are open, which leaves room for two. '3' is open already, so it is neither counted
  // among the five candidates nor opened again.
  expect(planOpenGroup(new Set(some.open), ['3', ...names(20, 25)])).toEqual({ toOpen: ['20', '21'], candidates: 5 })
  expect(openGroup(some, names(20, 25))).toMatchObject({ open: [...some.open, '20', '21'], active: '20' })
  // When the whole group is open already, nothing is opened and its first item becomes the active
  // one.
  expect(openGroup(some, ['3', '4'])).toMatchObject({ open: some.open, active: '3' })
})
