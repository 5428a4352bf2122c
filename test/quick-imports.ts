import { enableCompileCache, flushCompileCache, registerHooks } from 'node:module'
import { fileURLToPath } from 'node:url'
import { afterAll } from 'vitest'
import packageFile from '../package.json' with { type: 'json' }

/**
 * Many test files import most of the back end. What Node compiled for one process serves the next. And Vitest would write down every import for its watch mode, which takes longer than the import itself: paths that
 * need no search are resolved here, before it hears of them.
 */
enableCompileCache(fileURLToPath(new URL('../.cache/compiled', import.meta.url)))
// Vitest ends its processes without the exit at which Node would save them.
afterAll(() => flushCompileCache())

const root = new URL('../', import.meta.url)
const folders = Object.entries(packageFile.imports).map(([pattern, target]) => ({
  prefix: pattern.slice(0, -1),
  url: new URL(target.slice(0, -1), root).href,
}))

registerHooks({
  resolve(specifier, context, next) {
    if (specifier.startsWith('node:')) return { url: specifier, format: 'builtin', shortCircuit: true }
    const { parentURL } = context
    if (!parentURL || !specifier.endsWith('.ts') || parentURL.includes('/node_modules/'))
      return next(specifier, context)
    if (specifier.startsWith('.')) return { url: new URL(specifier, parentURL).href, shortCircuit: true }
    const folder = folders.find(({ prefix }) => specifier.startsWith(prefix))
    if (!folder) return next(specifier, context)
    return { url: folder.url + specifier.slice(folder.prefix.length), shortCircuit: true }
  },
})
