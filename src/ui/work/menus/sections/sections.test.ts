/*
 * Checks which entries the menu builders offer for files, notes, worktrees, tabs and links, and
 * how removals are worded. Where lists of ids are compared with `toEqual`, the order of the
 * entries is fixed as well. Small factories make a plain resource that a case overrides where it
 * matters; they cast partial objects, so a builder that starts to read another field may need it
 * added there. The translator is the English one, so that wording can be checked too.
 */
import { expect, test } from 'vitest'
import type {
  FileResource,
  LinkResource,
  NoteResource,
  TaskResourceRecord,
  WorktreeResource,
} from '#common/tasks/task-resources.ts'
import { translateToEnglish as t } from '#contract/messages/translator.ts'
import { findCopyShortcutAction } from '../copying/find-copy-action.ts'
import type { MenuEntry, MenuSection } from '../menu-section.ts'
import { linkMenuEntries } from './link-sections.ts'
import { noteMenuEntries } from './note-entries.ts'
import { fileMenuEntries } from './path-entries.ts'
import { resourceRemovalTexts } from './removal-texts.ts'
import { tabMoveSection } from './tab-sections.ts'
import { worktreeMenuSections, type WorktreeActions } from './worktree-sections.ts'

const nothing = () => {}
const idsOf = (entries: readonly MenuEntry[]) => entries.map(({ id }) => id)
/**
 * Flattens sections into one list. It is not the `entriesOf` with which the builders leave out
 * missing entries.
 */
const entriesOf = (sections: readonly MenuSection[]) => sections.flatMap(({ items }) => items)
/**
 * Gives undefined for an entry that is missing or not an action, and `toContain` then fails
 * instead of passing unnoticed.
 */
const lockOf = (sections: readonly MenuSection[], id: string) => {
  const entry = entriesOf(sections).find((each) => each.id === id)
  return entry?.type === 'action' ? entry.lockReason : undefined
}

const file = (more: Partial<FileResource>) =>
  ({ kind: 'file', path: '/a/notes.md', onDisk: true, ...more }) as FileResource
/**
 * With all callbacks present, an entry can be missing only because of the file itself.
 */
const allOfFile = { onOpenWithDefaultApp: nothing, onReveal: nothing, onSave: nothing }

test.each([
  { name: 'a file', given: {}, ids: ['open-default-app', 'reveal-in-file-manager', 'save-file', 'copy-path'] },
  { name: 'a file that is gone', given: { onDisk: false }, ids: ['copy-path'] },
  {
    name: 'a file that would start something',
    given: { path: '/a/setup.exe' },
    ids: ['reveal-in-file-manager', 'save-file', 'copy-path'],
  },
])('$name offers $ids', ({ given, ids }) => {
  // Joined in the order open, save, copy, which the expected ids follow.
  const { openExt, save, copy } = fileMenuEntries(t, file(given), allOfFile)
  expect(idsOf([...openExt, ...save, ...copy])).toEqual(ids)
})

test('of a note that is still read, only the address can be copied', () => {
  const note = { kind: 'note', id: 'n' } as NoteResource
  const { openExt, copy } = noteMenuEntries(t, note, {
    onSaveNote: nothing,
    content: undefined,
    link: 'orvane://note/n',
  })
  // An entry without a `disabled` field, such as 'copy-note-link', counts as enabled.
  const isEnabled = (entry: MenuEntry) => !('disabled' in entry && entry.disabled)
  expect(idsOf([...openExt, ...copy].filter(isEnabled))).toEqual(['copy-note-link'])
})

const worktree = (more: Partial<WorktreeResource> = {}) =>
  ({
    kind: 'worktree',
    path: '/shop/login',
    branch: 'login',
    base: 'main',
    goneAt: null,
    isMain: false,
    repo: { id: 'shop', name: 'shop' },
    ...more,
  }) as WorktreeResource
const worktreeActions: WorktreeActions = {
  onDetach: nothing,
  onDelete: nothing,
  // Always agrees, so when a lost worktree lacks 'recreate-worktree', that comes from its missing
  // branch and base.
  canRecreate: () => true,
  onRecreate: nothing,
  opensOutside: false,
}
const unused = { rootedSessionCount: 0, rootedSessionOwnCount: 0 }

test('a worktree in which sessions run says how many keep it from being removed, and from being deleted', () => {
  // The two counts differ to show which one each lock uses: removing from the task names this
  // task's 2 sessions, deleting names all 3.
  const sections = worktreeMenuSections(
    t,
    worktree(),
    { worktreeActions, rootedSessionOwnCount: 2, rootedSessionCount: 3, copyShortcut: true },
    [],
  )
  expect(lockOf(sections, 'detach-worktree')).toContain('2 sessions of this task')
  expect(lockOf(sections, 'delete-worktree')).toContain('3 sessions')
  // Calls the action found for the shortcut, which must give the worktree's path and not its
  // branch.
  expect(findCopyShortcutAction(sections)?.()).toBe('/shop/login')
})

test.each([
  { name: 'with a branch', given: {}, ids: ['copy-branch', 'recreate-worktree', 'detach-worktree'] },
  { name: 'that nothing is known of', given: { branch: null, base: null }, ids: ['detach-worktree'] },
])('a lost worktree $name offers $ids', ({ given, ids }) => {
  // A `goneAt` that isn't null makes the worktree a lost one, for which neither deleting nor
  // copying the path is expected.
  const lost = worktree({ goneAt: '2026-01-01T00:00:00Z', ...given })
  expect(idsOf(entriesOf(worktreeMenuSections(t, lost, { worktreeActions, ...unused }, [])))).toEqual(ids)
})

test('the main worktree is never deleted', () => {
  // `onDelete` is passed here too, so it is `isMain` that keeps the entry out.
  const sections = worktreeMenuSections(t, worktree({ isMain: true }), { worktreeActions, ...unused }, [])
  expect(idsOf(entriesOf(sections))).not.toContain('delete-worktree')
})

test('a tab is offered the ways that it can go, and only the active one by its keys', () => {
  const moves = {
    onMoveTabLeft: nothing,
    onMoveTabRight: nothing,
    canMoveTabLeft: () => true,
    canMoveTabRight: () => false,
  }
  // `toMatchObject` also compares the length of an array, so an entry for moving right would fail
  // this.
  expect(tabMoveSection(t, 'tab', { ...moves, isActiveTab: false })?.items).toMatchObject([{ id: 'move-tab-left' }])
  expect(tabMoveSection(t, 'tab', { ...moves, isActiveTab: true })?.items[0]).toHaveProperty('shortcut')
  // Without callbacks there is no section at all, rather than an empty one.
  expect(tabMoveSection(t, 'tab', { isActiveTab: true })).toBeUndefined()
})

const link = (more: Partial<LinkResource> = {}) =>
  ({
    kind: 'link',
    linkKind: 'url',
    url: 'https://example.com/a',
    identifier: null,
    headBranch: null,
    ...more,
  }) as LinkResource

test('a link that could start a program can be copied, and not opened', () => {
  // Both removal callbacks are passed, so the resulting id shows which one the link kind selects.
  const handlers = { onOpenUrl: nothing, onDetach: nothing, onDeleteLink: nothing }
  const idsFor = (more: Partial<LinkResource>) => {
    const { open, copy, remove } = linkMenuEntries(t, { kind: 'bound', link: link(more) }, handlers)
    return idsOf([...open, ...copy, ...remove])
  }
  // The default link kind 'url' leads to deletion, and the missing identifier and branch leave
  // just one copy entry.
  expect(idsFor({ url: 'file:///a/setup.exe' })).toEqual(['copy-link', 'delete-link'])
  expect(idsFor({ linkKind: 'pr', identifier: '7', headBranch: 'login' })).toEqual([
    'open-link',
    'copy-link',
    'copy-identifier',
    'copy-branch',
    'detach-link',
  ])
})

test.each<{ resource: Partial<TaskResourceRecord>; menuLabel: string; confirmVariant: string }>([
  { resource: { kind: 'worktree' }, menuLabel: 'Remove from task…', confirmVariant: 'primary' },
  { resource: { kind: 'file', owned: false }, menuLabel: 'Remove from task…', confirmVariant: 'primary' },
  { resource: { kind: 'file', owned: true }, menuLabel: 'Delete file…', confirmVariant: 'destructive' },
  { resource: { kind: 'note' }, menuLabel: 'Delete note…', confirmVariant: 'destructive' },
  { resource: link({ linkKind: 'issue' }), menuLabel: 'Remove from task…', confirmVariant: 'primary' },
  { resource: link(), menuLabel: 'Delete link…', confirmVariant: 'destructive' },
])('removing $resource.kind is named "$menuLabel"', ({ resource, ...texts }) => {
  // `texts` is the rest of the row, here `menuLabel` and `confirmVariant`; `toMatchObject` ignores
  // the other fields of the result.
  expect(resourceRemovalTexts(t, resource as TaskResourceRecord)).toMatchObject(texts)
})

test('a pull request that is set aside says so', () => {
  const texts = resourceRemovalTexts(t, link({ linkKind: 'pr' }), { archives: true })
  // Looked up by its key, so this checks which message is chosen and survives a change of its
  // wording.
  expect(texts.description).toBe(t('taskDetail.detach.link.archiveBody'))
})
