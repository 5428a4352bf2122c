import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import { serverFiles } from '#common/remote/server-files.ts'
import { replacePrivateFileSync } from '#backend/foundation/files/replace-file.ts'

type HostFile = keyof typeof serverFiles

export interface HostFacts {
  port: number
  token: string
  host: string
}

/** The files by which desktops find, use and stop a server on its host. */
export interface HostFiles {
  /** Tells that the server answers now. */
  announce(facts: HostFacts): void
  /** The stop that has begun is to end agents, too. */
  endsSessions(): boolean
  /** Calls the listener once, when somebody who can send no signal asks this server to stop. */
  onStopRequest(listener: () => void): void
  /** Takes back what was announced, unless another server has taken over. */
  withdraw(): void
}

const stopPollMs = 250

/**
 * Takes the server's files over, which counts as starting from here on. Whoever starts it may have written its process
 * id there before.
 */
export function openHostFiles(dataDir: string, schemaVersion: number): HostFiles {
  const pathOf = (name: HostFile) => join(dataDir, basename(serverFiles[name]))
  const remove = (...names: HostFile[]) => names.forEach((name) => rmSync(pathOf(name), { force: true }))
  const read = (name: HostFile) => {
    try {
      return readFileSync(pathOf(name), 'utf8').trim()
    } catch {
      return ''
    }
  }
  const write = (name: HostFile, value: string | number) => replacePrivateFileSync(pathOf(name), `${value}`)
  const pid = String(process.pid)

  mkdirSync(dataDir, { recursive: true, mode: 0o700 })
  write('pid', pid)
  write('schema', schemaVersion)
  // What was meant for the last server.
  remove('port', 'token', 'host', 'stopped', 'replace', 'endSessions', 'stopRequest')

  return {
    announce({ port, token, host }) {
      write('host', host)
      write('token', token)
      write('port', port)
    },
    endsSessions: () => existsSync(pathOf('endSessions')),
    onStopRequest(listener) {
      const timer = setInterval(() => {
        if (read('stopRequest') !== pid) return
        clearInterval(timer)
        listener()
      }, stopPollMs).unref()
    },
    withdraw() {
      if (read('pid') === pid) remove('port', 'token', 'host', 'pid', 'replace', 'endSessions', 'stopRequest')
    },
  }
}
