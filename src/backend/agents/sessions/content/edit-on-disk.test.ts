/*
 * Compares what `editOnDisk` makes of a tool call with real files in a temporary folder. The table
 * covers single edits before the tool runs: whole files, new files, unreadable ones and replaced
 * passages. The tests after it cover a tool that is already running, links that lead out of the
 * folder, and a call that edits nothing.
 */
import { symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { overwriteMeta } from '#common/session/overwrite-mark.ts'
import { temporaryFolder } from '#test/kit/folders.ts'
import { editOnDisk } from './edit-on-disk.ts'

/**
 * The mark of a change whose old text was read from the disk.
 */
const update = { kind: 'update' }

test.each([
  {
    name: 'a file that is there is overwritten',
    call: { content: [{ type: 'diff', path: 'old.txt', oldText: null, newText: 'new' }] },
    change: { oldText: 'a\nb\na\n', newText: 'new', _meta: { ...update, ...overwriteMeta('shown') } },
  },
  {
    name: 'so is one that its agent takes for empty',
    call: {
      content: [{ type: 'diff', path: 'old.txt', oldText: '', newText: 'new' }],
      rawInput: { path: 'old.txt', file_text: 'new' },
    },
    change: { oldText: 'a\nb\na\n', _meta: { ...update, ...overwriteMeta('shown') } },
  },
  {
    name: 'what nobody could read is overwritten all the same',
    call: { rawInput: { file_path: 'image.png', content: 'new' } },
    change: { oldText: null, _meta: overwriteMeta('unread') },
  },
  {
    name: 'a new file is new, whatever its agent says',
    call: {
      content: [{ type: 'diff', path: 'other.txt', oldText: '', newText: 'new' }],
      rawInput: { filePath: 'other.txt', content: 'new' },
    },
    change: { oldText: null, newText: 'new', _meta: overwriteMeta('nothing') },
  },
  {
    name: 'a passage stays one',
    call: { rawInput: { file_path: 'old.txt', old_string: 'a', new_string: 'c' } },
    change: { oldText: 'a', newText: 'c' },
  },
  {
    name: 'a passage that is replaced everywhere shows everywhere',
    call: { rawInput: { file_path: 'old.txt', old_string: 'a', new_string: '$&', replace_all: true } },
    change: { oldText: 'a\nb\na\n', newText: '$&\nb\n$&\n', _meta: update },
  },
] as const)('$name', ({ call, change }) => {
  // The passage `a` occurs twice, so replacing it everywhere has two places to show, and `$&` must
  // come out as it is, not as the matched text. The null character makes the picture count as
  // unreadable.
  using folder = temporaryFolder({ 'old.txt': 'a\nb\na\n', 'image.png': '\0' })
  const [entry, ...others] = editOnDisk(structuredClone(call) as Parameters<typeof editOnDisk>[0], folder.path) ?? []
  expect(others).toEqual([])
  // `change` comes last and overrides the defaults, so a case without `_meta` also demands that
  // none was added.
  expect(entry).toEqual({ type: 'diff', path: expect.anything() as string, newText: 'new', ...change })
})

test('of a file that may be written already, only what it held before says whether it is new', () => {
  using folder = temporaryFolder({ 'old.txt': 'old', 'written.txt': 'new' })
  const change = (path: string) => ({ type: 'diff' as const, path, oldText: null, newText: 'new' })
  const content = ['old.txt', 'written.txt', 'missing.txt'].map(change)
  // The first file still differs from the new text, so it holds the old one. The second equals it
  // already and may have been there before or not, so its entry comes back as given. The third
  // isn't written yet, so it is new.
  expect(editOnDisk({ content }, folder.path, { isRunning: true })).toEqual([
    { ...content[0], oldText: 'old', _meta: { ...update, ...overwriteMeta('shown') } },
    content[1],
    { ...content[2], _meta: overwriteMeta('nothing') },
  ])
})

test('a link that a commit may have brought doesn’t hide which file is written', () => {
  using folder = temporaryFolder({ 'home/.profile': 'PATH=/bin\n', 'shop/cart.ts': '' })
  const [home, shop] = [join(folder.path, 'home'), join(folder.path, 'shop')]
  symlinkSync('../home/.profile', join(shop, 'notes.txt'))
  // Nothing exists at this target, but a write through the link would create it, so it has to be
  // followed all the same.
  symlinkSync('../home/.zshenv', join(shop, 'more.txt'))
  symlinkSync('cart.ts', join(shop, 'same.ts'))
  const pathOf = (path: string) => {
    // This edit replaces a passage, which is returned without reading the file; the path is
    // settled before that.
    const [entry] = editOnDisk({ rawInput: { path, old_string: 'a', new_string: 'b' } }, shop) ?? []
    return entry?.type === 'diff' && entry.path
  }
  // The first two lead out of `shop` and show their real target. The link to `cart.ts` stays
  // inside, so its path is kept as given.
  expect(['notes.txt', join(shop, 'more.txt'), 'same.ts', 'cart.ts'].map(pathOf)).toEqual([
    join(home, '.profile'),
    join(home, '.zshenv'),
    'same.ts',
    'cart.ts',
  ])
})

test('what changes no file has no change to show', () => {
  // Neither a diff nor an edit of a file is in the call, which gives undefined and not an empty
  // list.
  expect(editOnDisk({ rawInput: { command: 'ls' } }, '/')).toBeUndefined()
})
