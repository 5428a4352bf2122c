import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'

/** The diff renderer highlights with its own engine, so its imports of Shiki get a module that refuses. */
const diffsWithoutShiki = (): Plugin => ({
  name: 'diffs-without-shiki',
  enforce: 'pre',
  resolveId: {
    filter: { id: /^shiki(?:\/|$)/ },
    handler: (_source, importer) =>
      importer && /@pierre[\\/]/.test(importer)
        ? fileURLToPath(new URL('src/ui/shell/theme/diffs/absent-engine.ts', import.meta.url))
        : null,
  },
})

/** The pages. The programs beside them are bundled by `vite.programs.config.ts`. */
export default defineConfig({
  root: 'src/ui',
  plugins: [react(), diffsWithoutShiki()],
  worker: { format: 'es', plugins: () => [diffsWithoutShiki()] },
  build: { target: 'esnext', emptyOutDir: true, chunkSizeWarningLimit: 2_000 },
})
