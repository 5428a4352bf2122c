import { fileURLToPath } from 'node:url'
import type { Plugin } from 'vite'

/** The diff renderer highlights with its own engine, so its imports of Shiki get a module that refuses. */
export const diffsWithoutShiki = (): Plugin => ({
  name: 'orvane:diffs-without-shiki',
  enforce: 'pre',
  resolveId: {
    filter: { id: /^shiki(?:\/|$)/ },
    handler: (_source, importer) =>
      importer && /@pierre[\\/]/.test(importer)
        ? fileURLToPath(new URL('../../src/ui/shell/theme/diffs/absent-engine.ts', import.meta.url))
        : null,
  },
})
