import type { KnipConfig } from 'knip'
import { entries } from './src/backend/foundation/entries.ts'

/**
 * What Orvane offers by a fixed name although nothing of it calls that: readers of forms that only other builds write,
 * counts, reports and rules for services that nobody runs, what programs and models need that nobody has published yet, and
 * controls and helpers of the pages for which no screen has a use. All of it is whole and tested. It isn't a place for code
 * that waits for its caller.
 *
 * It lies in folders of this name, which running code may not import, or says `@uncalled` beside what is called. For the
 * functions of interfaces, `scripts/commands/members.ts` holds that.
 */
const uncalled = 'src/**/uncalled/**/*.{ts,tsx}'

const programs = [
  ...Object.values(entries).map((file) => `src/${file}`),
  'src/ui/{start.tsx,public/*.js}',
  // Found by their names: see `pages.ts`, `slots.ts` and `event-slots.ts`.
  'src/ui/**/*.{page.tsx,search.ts,top-bar.tsx,host.tsx,provider.tsx,flow.tsx,events.ts,sections.ts}',
  'src/bridge/host/host-script.ts',
  'scripts/{run.js,commands/*.ts,build/*.ts}',
  // `vite.config.ts` puts it in the place of a library.
  'src/ui/shell/theme/diffs/absent-engine.ts',
  // They print `boot-theme.js` and `palette.css`.
  'src/ui/shell/theme/{boot/boot-theme,boot/print-boot-theme,colors/print-palette-css}.ts',
]

/** `npm run check` runs it on the product alone, marked by `!`: a test is no user. */
export default {
  entry: [...[...programs, uncalled].map((pattern) => `${pattern}!`), '!**/*.test.*!'],
  project: ['src/**/*.{ts,tsx}!', '!**/testing/**!', '!**/*.test.*!'],
  tags: ['-uncalled'],
  ignoreExportsUsedInFile: true,
  // Style sheets import the fonts, and `overrides` names the empty package.
  ignoreDependencies: [
    'no-program',
    '@agentclientprotocol/codex-acp',
    '@modelcontextprotocol/server-everything',
    '@fontsource-variable/inter',
    '@fontsource-variable/jetbrains-mono',
  ],
  // The registry of query keys is also the table of recoveries, under that name.
  exclude: ['duplicates'],
} satisfies KnipConfig
