/*
 * Runs findReachedTests on a small invented project that exists only as a table of paths and
 * texts. Each case changes one file and names the tests that must be found, through imports,
 * started programs, globs, listed folders or built pages. Nothing in the table is run or read from
 * disk, so a text needs only the one line that leads to another file.
 */
import { expect, test } from 'vitest'
import { findReachedTests } from './reached-tests.ts'

/**
 * The keys are paths from the top of the project, the values what the files contain. The names of
 * entries and aliases come from the real project, so orbiter and #common must exist there.
 */
const project: Record<string, string> = {
  'package.json': '',
  'vitest.config.ts': `import { bundled } from './test/bundled.ts'`,
  'test/bundled.ts': '',
  'scripts/run.js': 'import(`./commands/${command}.ts`)',
  'scripts/commands/serve.ts': `await build('vite.config.ts')`,
  'scripts/commands/release.ts': '',
  'vite.config.ts': `export default { root: 'src/ui' }`,

  'src/common/names.ts': `export type Name = string`,
  'src/common/sort.ts': `import { cut } from './cut.ts'`,
  'src/common/cut.ts': '',
  'src/common/sort.test.ts': `import { sort } from './sort.ts'\nimport type { Name } from './names.ts'`,

  'src/orbiter/main.ts': `import '#common/cut.ts'`,
  'src/backend/host.ts': `spawn(process.execPath, [entryFile('orbiter')])`,
  'src/backend/host.test.ts': `import { startHost } from './host.ts'`,
  'src/backend/testing/killed.ts': '',
  'src/backend/killed.test.ts': 'startProgram({ args: [`${import.meta.dirname}/testing/killed.ts`] })',

  'src/ui/pages.ts': "import.meta.glob('./**/*.page.tsx')",
  'src/ui/help/help.page.tsx': `import styles from './help.module.css'`,
  'src/ui/help/help.module.css': '',
  'src/ui/pages.test.tsx': `import { pages } from './pages.ts'`,

  'test/story.test.ts': `startProgram({ args: ['scripts/run.js', 'serve'] })`,
  'test/soak/long.soak.ts': '',
  'test/soak/soaks.test.ts': `test.each(discover(import.meta.url, '.soak.ts'))`,
}

// The first case takes two roads: cut.ts to sort.ts to its test, and cut.ts to orbiter/main.ts,
// which host.ts starts, to the test of host.ts. The style goes through its page to the glob in
// pages.ts, and through vite.config.ts and the serve command to the story.
test.each([
  {
    what: 'a module that others import, and a program starts',
    changed: 'src/common/cut.ts',
    reached: ['src/common/sort.test.ts', 'src/backend/host.test.ts'],
  },
  { what: 'types, which the compiler checks', changed: 'src/common/names.ts', reached: [] },
  { what: 'a test', changed: 'src/common/sort.test.ts', reached: ['src/common/sort.test.ts'] },
  { what: 'a program of a test', changed: 'src/backend/testing/killed.ts', reached: ['src/backend/killed.test.ts'] },
  {
    what: 'the style of a page that is found by its name, and built for a story',
    changed: 'src/ui/help/help.module.css',
    reached: ['src/ui/pages.test.tsx', 'test/story.test.ts'],
  },
  { what: 'a command that no test runs', changed: 'scripts/commands/release.ts', reached: [] },
  {
    what: 'a file that its folder is listed for',
    changed: 'test/soak/long.soak.ts',
    reached: ['test/soak/soaks.test.ts'],
  },
  { what: 'a file that is gone', changed: 'src/backend/testing/gone.ts', reached: ['src/backend/gone.test.ts'] },
  { what: 'what every test runs with', changed: 'test/bundled.ts', reached: 'all' },
  { what: 'the packages', changed: 'package-lock.json', reached: 'all' },
])('$what', ({ changed, reached }) => {
  // Adds a test that names testing/gone.ts, which has no entry here: like a deleted file, it is
  // known only from the list of changes.
  const sources = {
    ...project,
    'src/backend/gone.test.ts': `readFileSync(new URL('testing/gone.ts', import.meta.url))`,
  }
  const files = Object.keys(sources)
  const found = findReachedTests({ files, changed: [changed], read: (file) => (sources as typeof project)[file]! })
  // For "all", every test of the table is expected. Both sides are sorted, as the order does not
  // matter.
  expect(found.toSorted()).toEqual(
    (typeof reached === 'string' ? files.filter((file) => file.includes('.test.')) : reached).toSorted(),
  )
})
