import http from 'node:http'
import { entries } from '#backend/foundation/entries.ts'
import { defineConfig, type Plugin } from 'vite'
import { asciiOutput } from './scripts/build/ascii-output.ts'
import { buildHostScript, hostScriptFile } from './scripts/build/host-script.ts'
import { outsidePackages } from './scripts/build/outside-packages.ts'

/** The main program, the server, and every worker and helper that they start by file. */
export default defineConfig({
  publicDir: false,
  plugins: [lightHttp(), hostScript(), asciiOutput()],
  ssr: { noExternal: true, external: outsidePackages },
  build: {
    ssr: true,
    target: 'esnext',
    minify: false,
    rolldownOptions: {
      checks: { bundlerTimings: false },
      input: Object.fromEntries(Object.entries(entries).map(([name, file]) => [name, `src/${file}`])),
      // Shared chunks lie beside the entries: `entryFile` looks for its neighbours next to the code that runs.
      output: { entryFileNames: '[name].js', chunkFileNames: '[name]-[hash].js' },
    },
  },
})

/**
 * An import of `node:http` reads every member, also the ones that load a whole second HTTP client when they are read.
 * That costs each start of each program 40 ms, so ours get the module without them.
 */
function lightHttp(): Plugin {
  const name = 'orvane:light-http'
  const members = Object.keys(http).filter((member) => !['WebSocket', 'CloseEvent', 'MessageEvent'].includes(member))
  return {
    name,
    enforce: 'pre',
    resolveId: (id) => (id === 'node:http' ? `\0${name}` : null),
    load: (id) =>
      id === `\0${name}`
        ? `const http = process.getBuiltinModule('node:http')
           export default http
           export const { ${members.join()} } = http`
        : null,
  }
}

/** Windows get their bridge to the main process as a text, so it lies beside the programs as one. */
function hostScript(): Plugin {
  return {
    name: 'orvane:host-script',
    async generateBundle() {
      this.emitFile({ type: 'asset', fileName: hostScriptFile, source: await buildHostScript() })
    },
  }
}
