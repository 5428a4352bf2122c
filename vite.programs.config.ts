import { entries } from '#backend/foundation/entries.ts'
import { defineConfig } from 'vite'

/** Packages that load a binary lying beside their own files, and so have to stay where they are. */
const nativePackages = ['@lydell/node-pty', '@napi-rs/keyring', '@parcel/watcher']

/** The main program, the server, and every worker and helper that they start by file. */
export default defineConfig({
  publicDir: false,
  ssr: { noExternal: true, external: nativePackages },
  build: {
    ssr: true,
    target: 'esnext',
    minify: false,
    rolldownOptions: {
      input: Object.fromEntries(Object.entries(entries).map(([name, file]) => [name, `src/${file}`])),
      // Shared chunks lie beside the entries: `entryFile` looks for its neighbours next to the code that runs.
      output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
    },
  },
})
