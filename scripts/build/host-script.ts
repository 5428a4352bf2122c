import { fileURLToPath } from 'node:url'
import { build } from 'vite'

export const hostScriptFile = 'host-script.js'

/** What windows run in every document before the page's own code, as the text of one classic script. */
export async function buildHostScript(): Promise<string> {
  const result = await build({
    configFile: false,
    logLevel: 'error',
    publicDir: false,
    build: {
      write: false,
      target: 'esnext',
      rolldownOptions: {
        input: fileURLToPath(new URL('../../src/bridge/host/host-script.ts', import.meta.url)),
        output: { format: 'iife' },
      },
    },
  })
  const [output] = [result].flat()
  if (!output || !('output' in output)) throw new Error('The script of the windows was not built')
  return output.output[0].code
}
