import { readdirSync, readFileSync } from 'node:fs'
import { setTimeout as delay } from 'node:timers/promises'

const everyMs = 10

/** Every command line of the processes that run with this home folder, for as long as it watches. Linux only. */
export function watchCommandLines(home: string): { seen: ReadonlySet<string>; stop: () => Promise<void> } {
  const seen = new Set<string>()
  const isOurs = new Map<string, boolean>()
  let isWatching = true
  const read = (pid: string, file: string) => {
    try {
      return readFileSync(`/proc/${pid}/${file}`, 'utf8')
    } catch {
      return ''
    }
  }

  async function watch() {
    while (isWatching) {
      const pids = readdirSync('/proc').filter((name) => /^\d+$/.test(name))
      for (const pid of isOurs.keys()) if (!pids.includes(pid)) isOurs.delete(pid)
      for (const pid of pids) {
        const isKnown = isOurs.get(pid)
        if (isKnown === false) continue
        const commandLine = read(pid, 'cmdline').replaceAll('\0', ' ').trim()
        // Right after a fork, a process still has the words of the one that it came from.
        if (isKnown === undefined && commandLine) isOurs.set(pid, read(pid, 'environ').includes(home))
        if (isOurs.get(pid)) seen.add(commandLine)
      }
      await delay(everyMs)
    }
  }
  const watching = watch()
  return {
    seen,
    async stop() {
      isWatching = false
      await watching
    },
  }
}
