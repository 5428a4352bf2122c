/*
 * Checks the logic around the dashboard's panes and panels: opening and closing, where the focus
 * goes, what a panel resolves to, when a passing panel ends, and how summaries, links and
 * terminals are worded or grouped. The focus tests work on the real `document`, so they attach
 * their elements to the body and remove them at the end. The others call functions with plain
 * values, built from a shared base that each case overrides in part.
 */
import { expect, test } from 'vitest'
import type { LinkResource } from '#common/tasks/task-resources.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import type { DashboardItem } from '#ui/work/items/items.ts'
import { entrySummaryText, type SummaryEntry } from './chips/entry-summary.ts'
import { issueLinkKeys, relatedSections } from './chips/related-sections.ts'
import { focusIntoPane } from './focus-into-pane.ts'
import {
  resolvePanelItems,
  resolvePanelLookups,
  type PanelItemContext,
  type PanelLookup,
} from '../uncalled/panel-items.ts'
import { stepPanelSession } from '../uncalled/panel-session.ts'
import { closePreviewPane, openPreviewTarget, readPreviewPane } from './preview-panes.ts'
import { restoreWorktreeListFocus } from '../uncalled/list-focus.ts'
import { terminalTabLabels } from './worktrees/terminal-labels.ts'

test('a pane is opened, revealed again and dismissed, and gives the focus back', () => {
  const place = { viewKey: 'test', itemId: 'a' }
  const opener = document.body.appendChild(document.createElement('button'))
  // The opener needs the focus before the first opening, since that is when the pane remembers the
  // active element.
  opener.focus()
  openPreviewTarget(place, { kind: 'links' })
  const first = readPreviewPane(place)
  // Opening an equal target returns before anything is written, so the very same record object
  // must come back.
  openPreviewTarget(place, { kind: 'links' })
  expect(readPreviewPane(place)).toBe(first)
  // The added `linkKey` makes the target differ, but both are still the 'links' pane. It therefore
  // counts as being led there again, and `reveal` goes from 0 to 1.
  openPreviewTarget(place, { kind: 'links', linkKey: 'l' })
  expect(readPreviewPane(place)).toMatchObject({ reveal: 1, target: { linkKey: 'l' } })
  // Without this the button would still have the focus, and the check after closing would prove
  // nothing.
  opener.blur()
  closePreviewPane(place, { restoreFocus: true })
  expect(document.activeElement).toBe(opener)
  expect(readPreviewPane(place).dismissed).toBe(true)
  // Opening resets `dismissed`, and closing with `dismiss: false` must leave it so.
  openPreviewTarget(place, { kind: 'resources' })
  closePreviewPane(place, { restoreFocus: false, dismiss: false })
  expect(readPreviewPane(place).dismissed).toBe(false)
  opener.remove()
})

test('what comes late into a pane gets the focus, unless the person has gone elsewhere', async () => {
  const pane = document.body.appendChild(document.createElement('div'))
  const elsewhere = document.body.appendChild(document.createElement('button'))
  pane.id = 'late'
  // The observer's callback is a microtask queued by the change of children. Awaiting a resolved
  // promise lets it run before the focus is read.
  const arrive = async () => {
    pane.replaceChildren(document.createElement('button'))
    await Promise.resolve()
    return document.activeElement === pane.firstChild
  }
  // The pane is still empty, so the first attempt finds no target and the wait begins.
  focusIntoPane({ elementId: 'late', preferPrimary: false })
  expect(await arrive()).toBe(true)
  // Taking out the focused button puts the focus back on the body, where the second wait starts.
  // Focusing `elsewhere` then differs from both the starting element and the body, which ends the
  // wait.
  pane.replaceChildren()
  focusIntoPane({ elementId: 'late', preferPrimary: false })
  elsewhere.focus()
  expect(await arrive()).toBe(false)
  pane.remove()
  elsewhere.remove()
})

const issue = { kind: 'issue', id: 'i', provider: 'github', title: 'Listed' } as DashboardItem
/**
 * The base of each case: nothing in the pool, no lookups, tasks not loaded. The `given` of a row
 * is spread over it.
 */
const context: PanelItemContext = {
  pool: new Map(),
  lookups: new Map(),
  pendingLaunch: () => undefined,
  // Any id but 'i' and 't' has no subject, which is how 'x' stands for something without a panel.
  subjectOf: (id) => (id === 'i' ? 'issue' : id === 't' ? 'task' : undefined),
  title: (subject) => subject,
  tasksLoaded: false,
  signedOut: false,
}
const failed: PanelLookup = { status: 'failed' }

// Two rows settle an order of precedence: a lookup that says 'gone' beats the frozen copy, and a
// renamed item is found in the pool as 'n' but still handed out under the id 'i' that the panel
// asked for.
test.each<{ name: string; id: string; given: Partial<PanelItemContext>; expected: object[] }>([
  { name: 'a task that may still be listed', id: 't', given: {}, expected: [{ status: 'loading' }] },
  { name: 'a task that is gone', id: 't', given: { tasksLoaded: true }, expected: [] },
  { name: 'something that no panel shows', id: 'x', given: {}, expected: [] },
  { name: 'an issue as it was shown last', id: 'i', given: { frozen: new Map([['i', issue]]) }, expected: [issue] },
  {
    name: 'an issue that its host tells of now',
    id: 'i',
    given: { frozen: new Map([['i', issue]]), lookups: new Map([['i', { status: 'gone' }]]) },
    expected: [{ status: 'gone' }],
  },
  {
    name: 'an issue under its new id',
    id: 'i',
    given: { renames: new Map([['i', 'n']]), pool: new Map([['n', { ...issue, id: 'n' }]]) },
    expected: [issue],
  },
  {
    name: 'an issue that nobody may read',
    id: 'i',
    given: { lookups: new Map([['i', failed]]), signedOut: true },
    expected: [{ status: 'signed-out' }],
  },
])('a panel shows $name', ({ id, given, expected }) => {
  // `toMatchObject` compares the length of arrays too, so an expected empty array means that no
  // panel is left.
  expect(resolvePanelItems([id], { ...context, ...given })).toMatchObject(expected)
})

test('a read that failed can be tried again, and one that is not made can’t', () => {
  const query = { data: undefined, isPending: false, isError: true, isFetching: false, refetch: () => {} }
  // `isEnabled` says whether the read is made at all, and `more` overrides parts of the failed
  // query.
  const look = (isEnabled: boolean, more = {}) =>
    resolvePanelLookups(['a'], () => isEnabled, new Map([['a', { ...query, ...more }]]), false).get('a')
  expect(look(false)).toEqual({ status: 'failed' })
  expect(look(true)).toHaveProperty('retry')
  // A retry under way shows as loading, although `isError` is still true.
  expect(look(true, { isFetching: true })).toEqual({ status: 'loading' })
})

test('a panel in passing ends when the person moves on, and gives the focus back when its item is gone', () => {
  const state = { activeId: 'a', openIds: ['a'], ownsTerminal: true, archivedSeen: new Set<string>() }
  const input = { taskId: 't', openIds: ['a'], activeId: 'a', phone: false, panel: issue, terminalFree: true }
  const step = (more: Partial<Parameters<typeof stepPanelSession>[1]>) => stepPanelSession(state, { ...input, ...more })
  // A step that changes nothing hands back the same state object, not an equal copy.
  expect(step({}).state).toBe(state)
  // Another open id means that the person moved on, so the focus stays with them. A missing panel
  // ends the session too, but gives the focus back.
  expect(step({ openIds: ['a', 't'] }).end).toEqual({ restoreFocus: false })
  expect(step({ panel: undefined }).end).toEqual({ restoreFocus: true })
  expect(step({ terminalFree: false }).state.ownsTerminal).toBe(false)
})

const entry = (more: Partial<SummaryEntry>): SummaryEntry => ({
  kind: 'worktree',
  count: 3,
  mergedCount: 0,
  hasChanges: false,
  ...more,
})

// With 3 of 3 merged, the word joins the noun. With 1 of 3, the merged count comes last after
// changes, and is left out beside a requested change.
test.each([
  { given: entry({ mergedCount: 3 }), text: '3 merged worktrees' },
  { given: entry({ mergedCount: 1, decision: 'changes-requested' }), text: '3 worktrees, changes requested' },
  { given: entry({ mergedCount: 1, hasChanges: true }), text: '3 worktrees, with changes, 1 merged' },
])('a summary says "$text"', ({ given, text }) => expect(entrySummaryText(given, t)).toBe(text))

const link = (id: string, more: Partial<LinkResource>): LinkResource =>
  ({
    kind: 'link',
    linkKind: 'issue',
    id,
    provider: 'github',
    bindingState: 'live',
    addedAt: '',
    url: '',
    ...more,
  }) as LinkResource

test('links that lead to one issue belong together', () => {
  const url = 'https://github.com/Ada/shop/issues/7'
  // The second address differs from the first in case and fragment alone, so they belong together.
  // The third ends in 71, another issue, although it begins with the same text.
  const links = [link('a', { url }), link('b', { url: `${url.toLowerCase()}#comment` }), link('c', { url: `${url}1` })]
  expect(issueLinkKeys(links[0]!, links)).toEqual(['a', 'b'])
  // The addresses stay as they were, but here each link has its own node id, and that keeps 'a'
  // and 'b' apart.
  const hosted = links.map((each) => ({ ...each, provider: 'githubEnterprise', githubIssueNodeId: each.id }))
  expect(issueLinkKeys(hosted[0]!, hosted)).toEqual(['a'])
  expect(relatedSections(links, links, []).map(({ kind }) => kind)).toEqual(['issue'])
})

test('terminals are named by their branch, and commands by themselves', () => {
  const terminals = [
    { id: '1', kind: 'user', label: 'zsh', worktreeId: 'w' },
    { id: '2', kind: 'user', label: 'zsh', worktreeId: 'w', foreground: 'vim' },
    { id: '3', kind: 'command', label: 'Serve', worktreeId: 'w' },
  ] as Parameters<typeof terminalTabLabels>[0]
  // The two shells share a worktree, so both are called 'cart' and the second gets the ordinal 2.
  // Its foreground program becomes the secondary text, whereas the command keeps its label and has
  // the branch second.
  const labels = terminalTabLabels(terminals, new Map([['w', 'cart']]), true)
  expect(labels.map(({ primary, ordinal, secondary }) => [primary, ordinal, secondary])).toEqual([
    ['cart', null, null],
    ['cart', 2, 'vim'],
    ['Serve', null, 'cart'],
  ])
})

test('after a list of worktrees was drawn anew, the focus is where it was', () => {
  const list = document.body.appendChild(document.createElement('div'))
  // Both buttons have the same key, but the first lies in an inert part that cannot take the
  // focus. The search has to pass over it.
  list.innerHTML = '<div inert><button data-roving-key="more"></button></div><button data-roving-key="more"></button>'
  const memory = { last: null, pending: { pillId: null, identity: { key: 'more' } } }
  restoreWorktreeListFocus(memory, null, list, false)
  expect(document.activeElement).toBe(list.lastElementChild)
  // The pending focus is used up, so a later drawing does not move the focus again.
  expect(memory.pending).toBeNull()
  list.remove()
})
