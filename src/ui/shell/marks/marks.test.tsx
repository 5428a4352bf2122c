/*
 * Draws the marks and the file font in a browser, where real geometry and font loading can be
 * measured. The remaining tests check plain functions: icon lookup, dangerous file extensions and
 * the chips that sum up a task.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { hasDangerousExtension } from '#common/files/dangerous-extensions.ts'
import * as marks from './brand-marks.tsx'
import { FileGlyph } from './file-icons/file-glyph.tsx'
import { fileIconFor } from './file-icons/file-icons.ts'
import { summarizeTaskResources, type TaskResourceCounts } from '../uncalled/task-resources.ts'

test('every mark fills its box, and the file font loads', async () => {
  const { container } = await render(
    <div style={{ fontSize: 32 }}>
      {Object.entries(marks).map(([name, Mark]) => (
        <Mark key={name} aria-label={name} size={32} />
      ))}
      <FileGlyph path="main.rs" />
    </div>,
  )
  const misfits = [...container.querySelectorAll('svg')].filter((svg) => {
    // Both widths are in the drawing's own units, so the rendered size of 32 plays no part. A
    // drawing 12 wide in a box of 24 gives 0.5 and fails; up to 5 percent of excess width is
    // accepted.
    const share = svg.getBBox().width / svg.viewBox.baseVal.width
    return share < 0.6 || share > 1.05
  })
  // Comparing labels makes a failure name the marks that don't fit.
  expect(misfits.map(({ ariaLabel }) => ariaLabel)).toEqual([])
  expect(await document.fonts.load('1em Seti', fileIconFor('main.rs').glyph)).toHaveLength(1)
})

test.each([
  { path: 'C:\\repo.js\\src\\MAIN.RS', like: 'a.rs', unlike: 'a.js' },
  { path: 'a/tsconfig.json', like: 'tsconfig.json', unlike: 'a.json' },
  { path: 'app.config.test.ts', like: 'a.test.ts', unlike: 'a.ts' },
  { path: 'a.b.mjs', like: 'a.js', unlike: 'unknown' },
  { path: 'notes.md.', like: 'unknown', unlike: 'a.md' },
  { path: 'py', like: 'unknown', unlike: 'a.py' },
])('$path has the icon of $like', ({ path, like, unlike }) => {
  expect(fileIconFor(path)).toEqual(fileIconFor(like))
  // Without this half, a lookup that gave every file the same icon would pass.
  expect(fileIconFor(path)).not.toEqual(fileIconFor(unlike))
})

test('a dangerous extension is known however Windows lets it be written', () => {
  const dangerous = ['a.EXE', 'setup.exe. .', 'a.txt.py', 'a.search-ms', 'a.dmg']
  // The added names must be filtered out: a bare exe, a harmless last extension, and an extension
  // that belongs to a folder.
  expect([...dangerous, 'exe', 'a.exe.txt', 'a.sh/notes'].filter(hasDangerousExtension)).toEqual(dangerous)
})

test('a task has a chip for each kind that it has any of, merged worktrees too', () => {
  const counts: TaskResourceCounts = {
    unmergedWorktreeCount: 0,
    mergedWorktreeCount: 2,
    worktreeHasChanges: false,
    prCount: 2,
    prDecisions: ['APPROVED'],
    issueCount: 0,
    noteCount: 0,
    fileCount: 0,
    folderCount: 0,
    linkCount: 0,
    relatedTaskCount: 1,
  }
  // Merged worktrees alone still earn a chip, and a single decision for two pull requests is not
  // shown as the decision of both.
  expect(summarizeTaskResources(counts)).toMatchObject([
    { kind: 'worktree', count: 0, mergedCount: 2 },
    { kind: 'pr', count: 2, decision: undefined },
    { kind: 'resources', count: 1 },
  ])
})
