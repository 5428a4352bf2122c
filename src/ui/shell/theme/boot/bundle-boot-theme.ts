import { build } from 'vite'

/** One classic script: pages may neither run inline code nor wait for a module before the first paint. */
export async function bundleBootTheme(): Promise<string> {
  const result = await build({
    configFile: false,
    logLevel: 'error',
    build: {
      write: false,
      minify: false,
      target: 'es2022',
      rolldownOptions: {
        input: new URL('./boot-theme.ts', import.meta.url).pathname,
        output: { format: 'iife', comments: false },
        // Else it names the files as they are seen from the current folder.
        experimental: { attachDebugInfo: 'none' },
      },
    },
  })
  const [output] = [result].flat()
  if (!output || !('output' in output)) throw new Error('The boot script was not built')
  return `// Made from src/ui/shell/theme/boot by print-boot-theme.ts.\n// @ts-nocheck\n// prettier-ignore\n${output.output[0].code}`
}
