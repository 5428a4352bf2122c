/**
 * Every `npm run` of this project comes through here, on a fresh clone with whatever Node.js the machine has. So this
 * file and `setup/` use built-in modules alone and no TypeScript; the commands run on the Node.js that the set-up installs.
 */
import { spawn } from 'node:child_process'
import { realpathSync } from 'node:fs'
import nodeModule from 'node:module'
import { delimiter, join } from 'node:path'
import { arePackagesCurrent, preparePackages, binFolder, pinnedNode, root } from './setup/packages.js'
import { SetupError, checkMachine } from './setup/machine.js'

const [command = '', ...args] = process.argv.slice(2)

try {
  const isSetUp = arePackagesCurrent()
  // The window waits for every step here. A machine that was set up has passed, and Orvane itself says when git is gone.
  if (command !== 'start' || !isSetUp) checkMachine()
  const installed = !isSetUp && (await preparePackages())
  // The system's own, since only that answers one spelling where upper and lower case are the same to the disk.
  if (installed || realpathSync.native(process.execPath) !== realpathSync.native(pinnedNode)) {
    process.exitCode = await continueOnPinnedNode()
  } else {
    // Not a named import: the oldest Node.js that gets here lacks it.
    nodeModule.enableCompileCache(join(root, '.cache/compiled'))
    const { default: run } = await import(`./commands/${command}.ts`)
    process.exitCode = (await run(args)) ?? process.exitCode
  }
} catch (err) {
  if (!(err instanceof SetupError)) throw err
  console.error(err.message)
  process.exitCode = 1
}

/** @returns {Promise<number>} */
function continueOnPinnedNode() {
  const child = spawn(pinnedNode, process.argv.slice(1), {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, PATH: binFolder + delimiter + process.env.PATH },
  })
  // A Ctrl+C reaches the child from the terminal as well; this process only has to outlive it. So it is on Windows when the
  // console is closed, and there any signal of ours would kill the child at once.
  process.on('SIGINT', () => {})
  for (const signal of /** @type {const} */ (['SIGTERM', 'SIGHUP'])) {
    process.on(signal, () => {
      if (process.platform !== 'win32') child.kill(signal)
    })
  }
  return new Promise((resolve, reject) => {
    child.on('error', reject)
    child.on('exit', (code) => resolve(code ?? 1))
  })
}
