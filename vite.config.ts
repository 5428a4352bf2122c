import { hash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'
import { asciiOutput } from './scripts/build/ascii-output.ts'
import { diffsWithoutShiki } from './scripts/build/diffs-without-shiki.ts'
import { createPageChunks, openPagesEarly } from './scripts/build/page-chunks.ts'
import { voiceRuntime } from './scripts/build/voice-runtime.ts'

/** Every first paint waits for this script. Named after what it holds, it comes from the browser's cache. */
function keptBootTheme(): Plugin {
  const source = readFileSync(new URL('src/ui/public/boot-theme.js', import.meta.url), 'utf8')
  const fileName = `assets/boot-theme-${hash('sha256', source).slice(0, 8)}.js`
  return {
    name: 'kept-boot-theme',
    apply: 'build',
    buildStart() {
      this.emitFile({ type: 'asset', fileName, source })
    },
    transformIndexHtml: (html) => html.replace('src="/boot-theme.js"', `src="/${fileName}"`),
  }
}

/** The pages. The programs beside them are bundled by `vite.programs.config.ts`. */
export default defineConfig({
  root: 'src/ui',
  plugins: [react(), diffsWithoutShiki(), keptBootTheme(), voiceRuntime(), asciiOutput(), openPagesEarly()],
  worker: { format: 'es', plugins: () => [diffsWithoutShiki()] },
  build: {
    target: 'esnext',
    emptyOutDir: true,
    chunkSizeWarningLimit: 2_000,
    rolldownOptions: {
      // Builds run when somebody starts Orvane, who can do nothing about such advice. A page that loads on demand may also share
      // a module with another one.
      checks: { bundlerTimings: false, ineffectiveDynamicImport: false },
      output: {
        // Modules that are put together must still run in the order of their imports.
        strictExecutionOrder: true,
        codeSplitting: {
          includeDependenciesRecursively: false,
          groups: [
            {
              debugName: 'first pages',
              name: createPageChunks(fileURLToPath(new URL('src/ui/start.tsx', import.meta.url))),
            },
          ],
        },
      },
    },
  },
})
