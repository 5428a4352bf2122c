import { resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { userDataFolder } from '#platform/folders.ts'

export interface ServerOptions {
  /** 0 takes any free port. */
  port: number
  /** By default the one of the desktop application, which then can't run beside the server. */
  dataDir: string
  /** Null keeps the server running. */
  idleShutdownMinutes: number | null
}

export class ServerOptionsError extends Error {}

const usage = 'Usage: npm run serve -- [--port PORT] [--data-dir FOLDER] [--idle-shutdown MINUTES]'

export function readServerOptions(args: string[]): ServerOptions {
  const values = parse(args)
  return {
    port: readNumber('--port', values.port, { from: 0, to: 65_535 }) ?? 0,
    dataDir: values['data-dir'] ? resolve(values['data-dir']) : userDataFolder(),
    idleShutdownMinutes: readNumber('--idle-shutdown', values['idle-shutdown'], { from: 1, to: 525_600 }),
  }
}

function parse(args: string[]) {
  try {
    const text = { type: 'string' } as const
    return parseArgs({ args, options: { port: text, 'data-dir': text, 'idle-shutdown': text } }).values
  } catch (err) {
    throw new ServerOptionsError(`${(err as Error).message}\n${usage}`)
  }
}

function readNumber(name: string, value: string | undefined, { from, to }: { from: number; to: number }) {
  if (value === undefined) return null
  const number = Number(value)
  if (/^\d+$/.test(value) && number >= from && number <= to) return number
  throw new ServerOptionsError(`${name} takes a whole number from ${from} to ${to}, not "${value}".\n${usage}`)
}
