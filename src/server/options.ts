import { join, resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { userDataFolder } from '#platform/folders.ts'
import { hostRoot } from './built-files.ts'

export interface ServerOptions {
  /** 0 takes any free port, and null that of the last start. */
  port: number | null
  /** Absent: only programs of this machine reach the server. */
  host?: string
  /**
   * Where the data lies: by default in the folder of the desktop application, which then can't run beside the server.
   */
  dataDir: string
  /** Null keeps the server running. */
  idleShutdownMinutes: number | null
  /** Shares nothing with other Orvanes of the same account. */
  isolated: boolean
  /** Serves nothing: ends what outlived the last server of the data folder, before the folder goes. */
  endAgents: boolean
}

export class ServerOptionsError extends Error {}

const usage = `Usage: npm run serve -- [OPTION]...
From an installed Orvane: orvane/current/bin/node orvane/current/app/server.js [OPTION]...

Serves Orvane without a window, and prints its address with a sign-in code that works once.

  --port PORT              listens there; otherwise where it did the last time
  --host ADDRESS           listens at this address of the machine; otherwise only for programs of the machine itself
  --data-dir FOLDER        keeps all data in FOLDER; otherwise that of the windows, which can't open meanwhile
  --idle-shutdown MINUTES  ends once nobody has used it for so long
  --isolated               shares nothing with other Orvanes of this account
  --help                   shows this
  --version                shows the version`

/** What a start answers in the terminal without starting anything. */
export function answerServerQuestion(args: readonly string[], version: string): string | null {
  if (args.includes('--help') || args.includes('-h')) return usage
  return args.includes('--version') || args.includes('-v') ? version : null
}

export function readServerOptions(args: string[]): ServerOptions {
  const values = parse(args)
  // As of a variable that is not set. Else the data of every day would be served.
  if (values['data-dir'] === '') throw new ServerOptionsError('--data-dir takes a folder.\nTry --help.')
  return {
    port: readNumber('--port', values.port, { from: 0, to: 65_535 }),
    ...(values.host && { host: values.host }),
    dataDir: values['data-dir'] ? resolve(values['data-dir']) : hostRoot ? join(hostRoot, 'data') : userDataFolder(),
    idleShutdownMinutes: readNumber('--idle-shutdown', values['idle-shutdown'], { from: 1, to: 525_600 }),
    isolated: values.isolated ?? false,
    endAgents: values['end-agents'] ?? false,
  }
}

function parse(args: string[]) {
  const text = { type: 'string' } as const
  const flag = { type: 'boolean' } as const
  const options = {
    port: text,
    host: text,
    'data-dir': text,
    'idle-shutdown': text,
    isolated: flag,
    'end-agents': flag,
    // The back end does so by itself, unless somebody started it in a terminal.
    'adopt-login-path': flag,
    // Only tells whoever lists the processes of a host whose server it is.
    profile: text,
  }
  try {
    return parseArgs({ args, options }).values
  } catch (err) {
    throw new ServerOptionsError(`${(err as Error).message}\nTry --help.`)
  }
}

function readNumber(name: string, value: string | undefined, { from, to }: { from: number; to: number }) {
  if (value === undefined) return null
  const number = Number(value)
  if (/^\d+$/.test(value) && number >= from && number <= to) return number
  throw new ServerOptionsError(`${name} takes a whole number from ${from} to ${to}, not "${value}".\nTry --help.`)
}
