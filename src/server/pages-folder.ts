import { fileURLToPath } from 'node:url'

/** The built pages lie beside the built programs; a program that runs from source shows the last build's. */
export const pagesFolder = fileURLToPath(
  new URL(import.meta.url.endsWith('.ts') ? '../../dist/pages/' : './pages/', import.meta.url),
)
