import { enableCompileCache } from 'node:module'
import { join } from 'node:path'
import { userDataFolder } from '#platform/folders.ts'
import packageJson from '../../package.json' with { type: 'json' }
import { answerCommandLine } from './start/command-line.ts'

// An update asks a new version for its number before it takes the place of the old one.
const answer = answerCommandLine(process.argv.slice(2), packageJson.version)
if (answer) {
  console[answer.exitCode === 0 ? 'log' : 'error'](answer.text)
  process.exit(answer.exitCode)
}

/** Where Orvane on the desktop begins. Code that was compiled once need not be compiled at the next start. */
try {
  enableCompileCache(join(userDataFolder(), 'compile-cache'))
} catch {
  // The start only takes a little longer.
}
// Once the main program logs what nobody caught, a failed start would no longer end the process by itself.
await import('./main.ts').catch((err: unknown) => {
  console.error(err)
  process.exit(1)
})
