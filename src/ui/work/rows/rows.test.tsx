/*
 * Checks the row models of resources and terminals, the folder placement of agents, and the
 * session tooltip, using the English translator so that expectations are the words on screen.
 * Small builders (`rowOf`, `terminal`, `account`) cast partial records to full types, so each case
 * must supply the fields that its path through the code reads. Most checks compare plain model
 * values; only the link icons are rendered in a browser, because their state shows up as an
 * attribute of the drawn SVG.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import type { ListedAgentAccount } from '#common/agents/accounts.ts'
import type { SessionRecord } from '#common/session/record.ts'
import type { FileResource, TaskResourceRecord, WorktreeResource } from '#common/tasks/task-resources.ts'
import type { ListedTerminal } from '#common/terminal/calls.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { sessionOf } from '#ui/session/view/testing/test-view.tsx'
import { resourceRowModel } from './resource-rows.tsx'
import { sessionTooltipModel } from '#ui/session/tips/session-tooltip.ts'
import { terminalExitStatus, terminalFolderPlacement, terminalRowModel } from './terminal-rows.tsx'

/**
 * The name here differs in case from the worktree's own `shop`, so the expected 'Shop' proves that
 * the map is used.
 */
const repoNames = new Map([['shop', 'Shop']])
/**
 * No `branchOf` is passed, so worktree rows fall back to the recorded branch.
 */
const rowOf = (resource: Partial<TaskResourceRecord>) =>
  resourceRowModel(resource as TaskResourceRecord, { t, repoNames })

test('a worktree is named by its branch, and says from what it was begun', () => {
  const worktree: Partial<WorktreeResource> = {
    kind: 'worktree',
    path: '/code/login',
    branch: 'login',
    base: 'main',
    goneAt: null,
    isMain: false,
    repo: { id: 'shop', name: 'shop' },
  }
  expect(rowOf(worktree)).toMatchObject({ name: 'login', meta: 'from main · Shop' })
  // Without path and branch, the name falls back to the label for a missing folder; without a
  // base, the line holds only the repository.
  const planned = rowOf({ ...worktree, path: null, branch: null, base: null } as Partial<WorktreeResource>)
  expect(planned).toMatchObject({ name: 'No folder yet', meta: 'Shop' })
  expect(planned.tip?.rows).toContainEqual({ value: 'No folder yet' })
})

test.each<{ file: Partial<FileResource>; meta: string | undefined }>([
  { file: { owned: true, onDisk: true }, meta: 'In the task’s folder' },
  { file: { owned: true, onDisk: false }, meta: 'No longer on the disk' },
  { file: { owned: false, onDisk: true }, meta: undefined },
])('of a file with $file, the row says "$meta"', ({ file, meta }) => {
  // This looks at `metaText` because the line of a missing file is an element. A file outside the
  // task's folder shows its path in `meta` and sets no `metaText`, hence the undefined.
  expect(rowOf({ kind: 'file', name: 'a.png', path: '/a.png', ...file } as Partial<FileResource>).metaText).toBe(meta)
})

test.each([
  { status: 'opened', meta: '#41 · Open · GitHub' },
  { status: 'closed', meta: '#41 · Closed · GitHub' },
  { status: 'In QA', meta: '#41 · In QA · GitHub' },
])("an issue's state $status is told in our words, unless its tracker has names of its own", ({ status, meta }) => {
  const url = 'https://github.com/ada/shop/issues/41'
  // The identifier '41' is all digits and so becomes '#41'. 'opened' and 'closed' are translated,
  // while 'In QA' passes through linkStateText unchanged.
  const link = { kind: 'link', linkKind: 'issue', provider: 'github', identifier: '41', url, status, headBranch: null }
  expect(rowOf({ ...link, title: 'Off by a cent', label: null } as Partial<TaskResourceRecord>).meta).toBe(meta)
})

test.each([
  { linkKind: 'pr', status: null, state: undefined },
  { linkKind: 'issue', status: null, state: undefined },
  { linkKind: 'pr', status: 'closed', state: 'closed' },
  { linkKind: 'issue', status: 'opened', state: 'open' },
] as const)('the icon of a link to a $linkKind shows its state $status once a host has told it', async (link) => {
  const { container } = await render(rowOf({ kind: 'link', url: 'https://github.com/ada/shop/pull/4', ...link }).icon)
  // `dataset.state` is undefined when the attribute is absent, so the null cases prove that no
  // state is drawn. The links carry no category, so for the issues the status alone decides.
  expect(container.querySelector('svg')?.dataset.state).toBe(link.state)
})

/**
 * The base is a terminal that has ended with neither code nor signal. Cases about a running
 * program must therefore set `exited: false`.
 */
const terminal = (more: Partial<ListedTerminal>) =>
  ({
    kind: 'user',
    label: 'zsh',
    worktreePath: '/code/login',
    createdAt: '2026-01-01T10:00:00Z',
    exited: true,
    exitCode: null,
    exitSignal: null,
    programStatus: {},
    ...more,
  }) as ListedTerminal
const blocked = { headline: { id: '', state: 'blocked', kind: 'input', updatedAt: '' } } as const

// The first two cases fix the order of precedence: a signal beats exit code 3, and a deliberate
// stop beats the signal. The last one shows that an agent's terminal ignores the program's state.
test.each<{ name: string; given: Partial<ListedTerminal>; text: string | undefined }>([
  { name: 'killed by a signal', given: { exitCode: 3, exitSignal: 'SIGTERM' }, text: 'Ended by SIGTERM' },
  { name: 'stopped by the person', given: { stopped: true, exitSignal: 'SIGTERM' }, text: 'Stopped' },
  { name: 'without a code', given: {}, text: 'Ended with code -1' },
  { name: 'that simply runs', given: { exited: false }, text: undefined },
  {
    name: 'whose program waits',
    given: { exited: false, programStatus: blocked },
    text: t('programStatus.state.blocked'),
  },
  { name: 'of an agent', given: { exited: false, agentSessionId: 's', programStatus: blocked }, text: undefined },
])('a terminal $name says "$text"', ({ given, text }) => {
  expect(terminalExitStatus(terminal(given), t).text).toBe(text)
  // Ties emphasis to the blocked text: among these cases, only the waiting program's row may stand
  // out.
  expect(terminalRowModel(terminal(given), t).emphasis).toBe(text === t('programStatus.state.blocked'))
})

const inWorktree = { repoId: 'shop', worktreeId: 'login', worktreePath: '/code/login' }

// 'outside' counts as leaving only for a session that has a worktree. At 'root' there is no
// `folder` at all, so the optional access gives undefined rather than false.
test.each<{ session: Partial<SessionRecord>; leftWorktree: boolean | undefined }>([
  { session: { ...inWorktree, folderPlacement: 'outside' }, leftWorktree: true },
  { session: { folderPlacement: 'outside' }, leftWorktree: false },
  { session: { ...inWorktree, folderPlacement: 'inside' }, leftWorktree: false },
  { session: { ...inWorktree, folderPlacement: 'root' }, leftWorktree: undefined },
])('an agent at $session.folderPlacement of $session.worktreeId has left its worktree: $leftWorktree', (given) => {
  const { folder } = terminalFolderPlacement(sessionOf(given.session), t, {
    folderReported: true,
    programReporting: false,
  })
  expect(folder?.leftWorktree).toBe(given.leftWorktree)
})

test('a tooltip names the account only where the login alone does not', () => {
  const account = (id: string, more: Partial<ListedAgentAccount>) =>
    ({ id, baseAdapterId: 'one', isCli: false, label: '', login: null, ...more }) as ListedAgentAccount
  const accounts = [
    account('a', { label: ' Ada ', login: 'ada' }),
    account('b', { label: 'Work', login: 'ada@work' }),
    account('c', {}),
  ]
  const textsOf = (accountId: string) => {
    const data = sessionTooltipModel(sessionOf({ adapterId: 'one', accountId }), t, { accounts })
    return [data.account, data.signedInAs]
  }
  // The label ' Ada ' differs from the login 'ada' only by spaces and case, so it adds nothing and
  // is left out.
  expect(textsOf('a')).toEqual([undefined, 'ada'])
  expect(textsOf('b')).toEqual(['Work', 'ada@work'])
  // With neither label nor login, the third account in the list is told by its number.
  expect(textsOf('c')).toEqual(['3', undefined])
})

test('a tooltip lists the first of the work that goes on beside the turn', () => {
  const backgroundTasks = Array.from({ length: 9 }, (_, index) => ({
    taskId: `${index}`,
    description: index ? `Work ${index}` : '',
  }))
  const { background } = sessionTooltipModel(sessionOf({ backgroundTasks }), t, {})
  // The first of the nine tasks has an empty description and is not counted: of the eight others,
  // five are shown and three remain.
  expect(background).toEqual({ shown: ['Work 1', 'Work 2', 'Work 3', 'Work 4', 'Work 5'], more: 3 })
})
