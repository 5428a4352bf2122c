import { enableCompileCache } from 'node:module'
import { join } from 'node:path'
import { userDataFolder } from '#platform/folders.ts'

/** Where Orvane on the desktop begins. Code that was compiled once need not be compiled at the next start. */
try {
  enableCompileCache(join(userDataFolder(), 'compile-cache'))
} catch {
  // The start only takes a little longer.
}
await import('./main.ts')
