import { hash } from 'node:crypto'
import { createReadStream, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { relative } from 'node:path'
import { fileURLToPath } from 'node:url'
import react from '@vitejs/plugin-react'
import { build, type Plugin } from 'vite'
import { probeProcessIdentity } from '#backend/foundation/processes/identity.ts'
import { asciiOutput } from '../scripts/build/ascii-output.ts'
import { diffsWithoutShiki } from '../scripts/build/diffs-without-shiki.ts'

const root = fileURLToPath(new URL('../', import.meta.url))
const allRuns = '.cache/bundled-tests'
/** Two runs may stand beside each other. */
const folder = `${allRuns}/${process.pid}`
/** How many files are worth a bundle: for fewer, it would take longer than it saves. */
const fewestFiles = 30
/** Modules that so many parts need lie in one file; what is loaded with it runs only where it is imported. */
const fewestUsers = 20

/**
 * Gives a browser many test files in a few larger ones, since each loads a thousand modules anew, which takes longer
 * than its tests do. A file that is run by itself is served from its sources, and so are its errors.
 */
export function bundledTests(findFiles: () => readonly string[]): Plugin {
  let bundled: Promise<ReadonlySet<string>> | undefined
  return {
    name: 'bundled-tests',
    enforce: 'pre',
    configureServer({ middlewares }) {
      middlewares.use(`/${folder}`, (request, response, next) => {
        const path = request.url!.split('?', 1)[0]!
        // Vitest must be the one that runs the tests, so its modules take the usual way.
        if (!path.endsWith('.js') || path.startsWith('/vitest')) return next()
        response.setHeader('Content-Type', 'text/javascript')
        response.setHeader('Cache-Control', 'max-age=86400')
        createReadStream(`${root}${folder}${path}`).on('error', next).pipe(response)
      })
    },
    async load(id) {
      const file = id.split('?', 1)[0]!
      if (!file.endsWith('.test.tsx')) return null
      const files = await (bundled ??= bundle(findFiles()))
      if (!files.has(file)) return null
      // Vite would prepare a file that it can read here.
      return `await import(/* @vite-ignore */ location.origin + ${JSON.stringify(`/${folder}/${nameOf(file)}.js`)})`
    },
  }
}

const nameOf = (file: string) => relative(root, file).replaceAll(/[\\/]/g, '.')

async function bundle(all: readonly string[]): Promise<ReadonlySet<string>> {
  // A module is replaced where it is served.
  const files = all.filter((file) => !readFileSync(file, 'utf8').includes('vi.mock('))
  if (files.length < fewestFiles) return new Set()
  await removeEarlierRuns()
  await build({
    configFile: false,
    root,
    base: `/${folder}/`,
    mode: 'test',
    logLevel: 'error',
    publicDir: false,
    plugins: [vitestOutside(), stylesInScripts(), react(), diffsWithoutShiki(), asciiOutput()],
    worker: { format: 'es', plugins: () => [diffsWithoutShiki()] },
    css: {
      modules: { generateScopedName: (name, file) => `${name}_${hash('sha1', file.split('?', 1)[0]!).slice(0, 8)}` },
    },
    build: {
      outDir: folder,
      assetsDir: '',
      target: 'esnext',
      minify: false,
      modulePreload: false,
      reportCompressedSize: false,
      rolldownOptions: {
        input: Object.fromEntries(files.map((file) => [nameOf(file), file])),
        output: {
          entryFileNames: '[name].js',
          // Modules that are put together must still run in the order of their imports, and only where they are imported.
          strictExecutionOrder: true,
          codeSplitting: {
            includeDependenciesRecursively: false,
            groups: [{ name: 'shared', minShareCount: fewestUsers }],
          },
        },
      },
    },
  })
  return new Set(files)
}

async function removeEarlierRuns(): Promise<void> {
  mkdirSync(root + allRuns, { recursive: true })
  for (const pid of readdirSync(root + allRuns)) {
    const { status } = await probeProcessIdentity(Number(pid))
    if (status === 'dead') rmSync(`${root}${allRuns}/${pid}`, { recursive: true, force: true })
  }
}

const vitestOutside = (): Plugin => ({
  name: 'vitest-outside',
  enforce: 'pre',
  resolveId(source) {
    if (!/^vitest(\/|$)/.test(source)) return null
    const fileName = `${source.replaceAll('/', '-')}.js`
    this.emitFile({ type: 'asset', fileName, source: `export * from '${source}'` })
    return { id: `/${folder}/${fileName}`, external: 'absolute' }
  },
})

/** A build collects styles in files of their own, but each test has only those of the modules that it imports. */
const stylesInScripts = (): Plugin => ({
  name: 'styles-in-scripts',
  enforce: 'pre',
  async resolveId(source, importer, options) {
    if (!source.endsWith('.css') || importer?.startsWith('\0style:')) return null
    const found = await this.resolve(source, importer, { ...options, skipSelf: true })
    return found && `\0style:${found.id}.js`
  },
  load(id) {
    if (!id.startsWith('\0style:')) return null
    const file = id.slice('\0style:'.length, -'.js'.length)
    const classes = file.endsWith('.module.css') ? `export { default } from ${JSON.stringify(file)}\n` : ''
    return `${classes}import text from ${JSON.stringify(`${file}?inline`)}
      document.head.append(Object.assign(document.createElement('style'), { textContent: text }))`
  },
})
