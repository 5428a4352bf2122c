/**
 * orvane-orbiter                  holds an agent or a shell; its settings come on standard input
 * orvane-orbiter --identity PID   prints when that process started; exit code 43 means that there is none
 * orvane-orbiter --spawn-server   starts processes for a back end at the other end of an SSH session
 * orvane-orbiter SCRIPT           runs a script of the folder that it lies in, which holds no other interpreter
 */
import { createRequire } from 'node:module'
import { text } from 'node:stream/consumers'
import { orbiterReadyLine, type OrbiterSettings } from '#common/orbiter/settings.ts'
import { log } from './log.ts'

const [mode, argument = ''] = process.argv.slice(2)

if (mode === undefined) await hold()
else if (mode === '--identity') process.exitCode = await (await import('./identity.ts')).printIdentity(argument)
else if (mode === '--spawn-server') (await import('./spawn-server/spawn-server.ts')).runSpawnServer()
else createRequire(process.execPath)(mode)

/** Windows switches it off in a process group of its own, as which we are started, and in all that comes from there. */
function switchCtrlCOn(): void {
  try {
    const { functions } = process.getBuiltinModule('node:ffi').dlopen('kernel32.dll', {
      SetConsoleCtrlHandler: { arguments: ['pointer', 'int32'], return: 'int32' },
    })
    functions.SetConsoleCtrlHandler(null, 0)
  } catch (err) {
    log('Ctrl+C stays without effect', err)
  }
}

async function hold(): Promise<void> {
  if (process.platform === 'win32') switchCtrlCOn()
  const { Orbiter } = await import('./orbiter.ts')
  const orbiter = await Orbiter.open(JSON.parse(await text(process.stdin)) as OrbiterSettings)
  process.on('SIGTERM', () => orbiter.stopUnheard()).on('SIGINT', () => orbiter.stopUnheard())
  // A fault of this program must not cost the life of the agent that it holds.
  process.on('uncaughtException', (err) => log('went on after a fault', err))
  process.stdout.on('error', () => {}).write(`${orbiterReadyLine}\n`)
}
