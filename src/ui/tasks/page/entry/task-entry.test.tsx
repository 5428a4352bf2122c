/*
 * Runs the task entry hook against a layout store and checks which tabs end up open in the chat
 * and worktree slots. `open` mounts the hook with nothing read, hands it the lists one at a time,
 * and finishes with the full contents; `enter` does the same and returns the open tabs as text.
 * The layout and the remembered session outlast a single call, so they are reset before each test,
 * and one test enters several times to see what comes back.
 */
import { beforeEach, expect, test } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import type { ArchivedSession } from '#common/session/archived-session.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { WorktreeResource } from '#common/tasks/task-resources.ts'
import type { TaskPageSearch } from '#ui/foundation/routes/page-searches.ts'
import type { TaskContents } from '../data/task-contents.ts'
import { slotOfSelection } from '../data/slot-of.ts'
import { createLayoutStore } from '../layout/page-layout.ts'
import { rememberedTaskSession } from '../layout/remembered-session.ts'
import { createSlotTabs } from '../layout/task-tabs.ts'
import { buildRailSections } from '../rail/rail-sections.ts'
import { selectionKey } from '#ui/work/tasks/selection.ts'
import { useTaskEntry } from './use-task-entry.ts'

const taskId = 'task'
/**
 * The place gives both the worktree's id and its path, matching `worktreeOf`, so a session in
 * `two` leads to the resource `in-two`.
 */
const sessionOf = (id: string, place = 'one') =>
  ({ id, taskId, label: id, worktreeId: place, worktreePath: `/${place}`, state: 'idle' }) as SessionRecord
const worktreeOf = (worktreeId: string) =>
  ({
    kind: 'worktree',
    id: `in-${worktreeId}`,
    worktreeId,
    path: `/${worktreeId}`,
    branch: worktreeId,
    repo: { id: 'repo', name: 'shop' },
    bindingState: 'live',
    goneAt: null,
  }) as WorktreeResource
const archived = { sessionId: 'old', label: 'old' } as ArchivedSession

const loaded: TaskContents = {
  sessions: [sessionOf('a'), sessionOf('b', 'two')],
  archivedSessions: [archived],
  terminals: [],
  resources: [worktreeOf('one'), worktreeOf('two')],
}
/**
 * Undefined stands for not read, unlike the empty `terminals` above, which were read and hold
 * nothing.
 */
const unread: TaskContents = {
  sessions: undefined,
  archivedSessions: undefined,
  terminals: undefined,
  resources: undefined,
}

beforeEach(() => {
  localStorage.clear()
  rememberedTaskSession.set(taskId, '')
})

interface EnterOptions {
  contents?: TaskContents
  search?: TaskPageSearch
  /** The task's worktrees are listed after its agents. */
  isNew?: boolean
  /** The task's last session is listed after all else was read. */
  isLate?: boolean
  /** Somebody has opened this draft before the lists were read. */
  opened?: string
}

/** Enters the task, whose contents come one after another, and leads on to what happens then. */
async function open({ contents = loaded, search = {}, isNew = false, isLate = false, opened }: EnterOptions) {
  const store = createLayoutStore(taskId)
  // Slots are told by the full contents, not by what the hook knows so far, so a worktree's tab
  // lands in its slot at any stage.
  const tabs = createSlotTabs(store, (selection) => slotOfSelection(selection, contents.resources))
  let address = search
  const { rerender } = await renderHook(
    (known: TaskContents = unread) =>
      useTaskEntry({
        taskId,
        search: address,
        store,
        tabs,
        tabsEnabled: false,
        contents: known,
        sections: buildRailSections(
          [
            {
              key: 'sessions',
              labelKey: 'taskDetail.rail.section.chat',
              total: 0,
              items: (known.sessions ?? []).map((session) => ({
                selection: { kind: 'session', id: session.id },
                session,
              })),
            },
          ],
          { labelOf: () => '', repoNameOf: () => undefined },
        ),
        mayShowDraft: true,
        // Renders after this one pass an empty search, since `address` is read anew each time.
        // Lists that arrive later then meet no address.
        onAddressShown() {
          address = {}
        },
      }),
    { initialProps: unread },
  )
  // Comes after the first render with nothing read and before any list, so the hook has to leave
  // this tab in place.
  if (opened) tabs.open({ kind: 'session-preview', previewId: opened }, 'permanent', { focus: true })
  let known = unread
  for (const part of ['resources', 'terminals', 'sessions', 'archivedSessions'] as const) {
    const isMissing = (isNew && part === 'resources') || (isLate && part === 'sessions')
    // A missing part is read but incomplete, not undefined: `isNew` cuts the resources to none,
    // and `isLate` drops the last session, leaving `a` of `a` and `b`.
    known = { ...known, [part]: isMissing ? contents[part]?.slice(0, isNew ? 0 : -1) : contents[part] }
    await rerender(known)
  }
  // Brings in what was held back above.
  await rerender(contents)
  return { store, tabs, rerender }
}

/** Enters the task, and tells what is open then. */
async function enter(options: EnterOptions) {
  const { store } = await open(options)
  expect(store.read().focused).toBe('chat')
  const { chat, worktree } = store.read().slots
  // A slot with no tabs gives an empty text; the keys of several are joined by a space.
  return [chat, worktree].map((slot) => slot.tabs.map(selectionKey).join(' '))
}

test.each<[string, Parameters<typeof enter>[0], [chat: string, worktree: string]]>([
  ['the session that comes first, and where it works', {}, ['session:a', 'resource:in-one']],
  ['a task that was just launched, and where it works', { isNew: true }, ['session:a', 'resource:in-one']],
  ['a new session for a task that has none', { contents: { ...loaded, sessions: [] } }, ['preview:draft:task', '']],
  ['the session that the address names', { search: { session: 'b' } }, ['session:b', '']],
  [
    'the session that it names, also once it is listed',
    { search: { session: 'b' }, isLate: true },
    ['session:b', 'resource:in-one'],
  ],
  ['an archived session that it names', { search: { session: 'old' } }, ['preview:archived:old', '']],
  ['no session of another task', { search: { session: 'foreign' } }, ['session:a', 'resource:in-one']],
  ['what somebody was quick to open', { opened: 'draft:task:d' }, ['preview:draft:task:d', '']],
  ['a draft that it names', { search: { draft: 'draft:task:d' } }, ['preview:draft:task:d', '']],
])('%s', async (_what, options, shown) => {
  // The late case ends with `b` beside `in-one`, the worktree of `a`, which was the only session
  // listed at first.
  expect(await enter(options)).toEqual(shown)
})

test('the session that was shown last comes back, and what somebody has left open wins over it', async () => {
  rememberedTaskSession.set(taskId, 'b')
  // `b` works in `two`, so that worktree comes with it.
  expect(await enter({})).toEqual(['session:b', 'resource:in-two'])
  rememberedTaskSession.set(taskId, 'a')
  expect(await enter({})).toEqual(['session:b', 'resource:in-two'])
  // Its session is gone meanwhile.
  const contents = { ...loaded, sessions: [sessionOf('c')] }
  // `c` works in `one`, yet the worktree tab that was left open stays: only the chat tab lost its
  // subject.
  expect(await enter({ contents })).toEqual(['session:c', 'resource:in-two'])
})

test('a session that the address names does not come back once the person has archived it', async () => {
  const { store, tabs, rerender } = await open({ search: { session: 'a' } })
  const sessions = [sessionOf('b', 'two')]
  // Its page learns first that the session is gone, and then where it is now.
  await rerender({ ...loaded, sessions })
  // Opened between the two updates, so that there is a choice which the late news about `a` could
  // overturn.
  tabs.open({ kind: 'session', sessionId: 'b' }, 'preview')
  // An address that names an archived session opens its preview, so `a` would return here if the
  // address still counted.
  await rerender({ ...loaded, sessions, archivedSessions: [archived, { ...archived, sessionId: 'a' }] })
  expect(store.read().slots.chat.activeKey).toBe('session:b')
})
