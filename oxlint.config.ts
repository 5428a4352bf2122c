import { defineConfig, type OxlintOverride } from 'oxlint'

interface Ban {
  group: string[]
  importNames?: string[]
  message: string
}

/** Lowest first. A folder imports from its own floor and those below; what it needs of a higher one is passed in. */
const backendFloors = [
  ['foundation'],
  ['storage'],
  ['terminals', 'git', 'remote'],
  ['agents', 'repos', 'providers', 'account', 'themes'],
  ['tasks', 'sync', 'links'],
  ['tools', 'onboarding'],
  ['server'],
]
/**
 * Lowest first, as above. `work` holds what every screen knows of tasks, sessions, agents, links and places. A screen opens
 * a higher one by name: see `src/ui/slots.ts`.
 */
const pageFloors = [
  'foundation',
  'components',
  'shell',
  'work',
  'voice',
  'providers',
  'agents',
  'session',
  'changes',
  'tasks',
  'remote',
  'insights',
  'automations',
  'onboarding',
  'dashboard',
  'help',
  'settings',
  'palette',
  'assistant',
  'notices',
]

const programs = ['#main/**', '#orbiter/**', '#helpers/**', '#server/**']
const testHelpers: Ban = { group: ['**/testing/**', '#test/**'], message: 'Product code imports no test helpers.' }
const uncalled: Ban = { group: ['**/uncalled/**'], message: 'Nothing that runs needs it: see knip.config.ts.' }
const farRelatives: Ban = { group: ['../../**'], message: 'Use a subpath import, such as #common/….' }
const floorMessage = 'A lower floor gets what it needs of a higher one passed in.'

const backendBan: Ban = {
  group: ['#ui/**', '#main/**', '#platform/*/**'],
  message: 'The back end receives its platform; it never imports pages, the shell or an implementation.',
}
const pagesBan: Ban = {
  group: ['#backend/**', '#bridge/**', '#platform/**', ...programs, 'node:*'],
  message: 'Pages import contract, common and ui.',
}

/** These folders open what repositories and agents put on the disk, which may be a link to our own database. */
const outsideReaders = new Set(['git', 'agents', 'repos', 'sync', 'onboarding', 'tasks', 'themes'])
const plainReads: Ban = {
  group: ['node:fs', 'node:fs/promises'],
  importNames: ['readFile', 'readFileSync', 'open', 'openSync', 'createReadStream', 'copyFile', 'copyFileSync'],
  message: 'Open files of others through #backend/foundation/files/outside-files.ts.',
}

const globalFetch = { name: 'fetch', message: "Take one that is passed in: Node's own knows no proxy." }

/** The first adds the proxy itself. The others ask programs of this machine, or through a tunnel, and one is of tests alone. */
const globalFetchUsers = [
  'src/backend/providers/clients/core/http-client.ts',
  'src/backend/agents/launch/sign-in/auth-callback.ts',
  'src/backend/remote/server-health.ts',
  'src/main/remote/**',
  'src/platform/single-instance.ts',
  'src/backend/agents/uncalled/confirm-package.ts',
]

/** A later override replaces the rule of an earlier one, so each names all of its bans. */
const restrict = (files: string[], ...bans: Ban[]): OxlintOverride => ({
  files,
  rules: { 'no-restricted-imports': ['error', { patterns: [...bans, testHelpers, uncalled, farRelatives] }] },
})

const backendFloorRules = backendFloors.slice(0, -1).flatMap((folders, floor) => {
  const above = backendFloors.slice(floor + 1).flat()
  const byAlias: Ban = { group: above.map((folder) => `#backend/${folder}/**`), message: floorMessage }
  const byPath: Ban = { group: above.map((folder) => `../${folder}/**`), message: floorMessage }
  return folders.flatMap((folder) => {
    const bans = [backendBan, byAlias, ...(outsideReaders.has(folder) ? [plainReads] : [])]
    // Only from the top of a folder does `../` lead to another floor.
    return [restrict([`src/backend/${folder}/**`], ...bans), restrict([`src/backend/${folder}/*`], ...bans, byPath)]
  })
})

const pageFloorRules = pageFloors.flatMap((folder, floor) => {
  const allowed = pageFloors.slice(0, floor + 1)
  const byAlias: Ban = { group: ['#ui/**', ...allowed.map((name) => `!#ui/${name}/**`)], message: floorMessage }
  const byPath: Ban = { group: ['../**'], message: 'Use a subpath import, such as #ui/foundation/….' }
  return [
    restrict([`src/ui/${folder}/**`], pagesBan, byAlias),
    restrict([`src/ui/${folder}/*`], pagesBan, byAlias, byPath),
  ]
})

export default defineConfig({
  plugins: ['typescript', 'unicorn', 'oxc', 'import', 'react', 'vitest'],
  categories: { correctness: 'error' },
  ignorePatterns: ['dist', 'node_modules'],
  rules: {
    'import/no-cycle': 'error',
    'typescript/no-floating-promises': 'error',
    'typescript/no-misused-promises': ['error', { checksVoidReturn: false }],
    'typescript/no-explicit-any': 'error',
    'typescript/await-thenable': 'error',
    'no-unused-vars': [
      'error',
      { argsIgnorePattern: '^_', varsIgnorePattern: '^_', caughtErrorsIgnorePattern: '^_', ignoreRestSiblings: true },
    ],
    'no-control-regex': 'off',
    eqeqeq: ['error', 'smart'],
  },
  overrides: [
    { files: ['src/**'], rules: { 'no-restricted-imports': ['error', { patterns: [testHelpers, uncalled] }] } },
    restrict(['src/backend/**'], backendBan),
    ...backendFloorRules,
    restrict(['src/common/**', 'src/backend/contract/**'], {
      group: ['#backend/**', '#platform/**', '#ui/**', '#bridge/**', ...programs, 'node:*'],
      message: 'common and contract run everywhere and import only each other.',
    }),
    restrict(['src/bridge/**'], {
      group: ['#backend/**', '#ui/**', ...programs, 'node:*'],
      message: 'Bridge scripts run in pages: they import contract and common.',
    }),
    restrict(['src/ui/**'], pagesBan),
    ...pageFloorRules,
    {
      files: ['src/backend/**', 'src/main/**', 'src/platform/**'],
      rules: { 'no-restricted-globals': ['error', globalFetch] },
    },
    {
      files: ['**/*.test.ts', '**/*.test.tsx', '**/testing/**'],
      rules: { 'no-restricted-imports': 'off', 'no-restricted-globals': 'off' },
    },
    { files: globalFetchUsers, rules: { 'no-restricted-globals': 'off' } },
  ],
})
