// oxlint-disable-next-line no-restricted-imports -- the files are our own
import { readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { isRecord, parseJson, type JsonRecord } from '#common/json/read.ts'
import type { HookRelay } from '#backend/agents/adapters/members/hooks.ts'
import { entryFile } from '#backend/foundation/entries.ts'
import { isMissing } from '#backend/foundation/files/error-codes.ts'
import { holdsPath } from '#backend/foundation/files/holds-path.ts'
import { writePrivateFile } from '#backend/foundation/files/replace-file.ts'

/**
 * The files through which the relay and the back end find each other. They stay when the back end ends, because agents
 * do.
 */
export interface RelayFiles {
  /** Copies the relay to a place where no rebuild removes it. */
  stageRelay(): void
  readonly moduleUrl: string
  /** A shell command that runs the relay. */
  command(...args: string[]): string
  relayFor(adapterId: string): HookRelay
  writeEndpoint(endpoint: { port: number; token: string; proof: string }): void
  removeEndpoint(): void
  keepUndelivered(runId: string, event: JsonRecord): void
  /** Takes the events that could not be delivered, oldest first. They are gone afterwards. */
  takeUndelivered(runId: string): JsonRecord[]
  dropUndelivered(runId: string): void
  pruneUndelivered(now: number): void
}

const heldTimeoutSeconds = 86_400
const undeliveredRetentionMs = 14 * 24 * 60 * 60_000

export function createRelayFiles(folder: string): RelayFiles {
  const source = entryFile('hook-relay')
  const script = join(folder, 'relay', basename(source))
  const moduleUrl = pathToFileURL(script).href
  const endpointFile = join(folder, 'endpoint.json')
  const undelivered = join(folder, 'undelivered')
  const folderOfRun = (runId: string) => join(undelivered, safeName(runId))
  const command = (...args: string[]) => [process.execPath, script, ...args].map((word) => shellWord(word)).join(' ')
  const dropUndelivered = (runId: string) => rmSync(folderOfRun(runId), { recursive: true, force: true })

  return {
    moduleUrl,
    command,
    dropUndelivered,
    stageRelay() {
      // From its sources the relay is a folder; the build makes one file of it.
      const sources = source.endsWith('.ts') ? readdirSync(dirname(source)) : [basename(source)]
      writePrivateFile(join(dirname(script), 'package.json'), '{"type":"module"}')
      for (const name of sources.filter((file) => !file.includes('.test.'))) {
        writePrivateFile(join(dirname(script), name), readFileSync(join(dirname(source), name), 'utf8'))
      }
    },
    relayFor: (adapterId) => ({
      command: (event) => command('hook', adapterId, event),
      heldTimeoutSeconds,
      moduleUrl,
      stageFile(relativePath, content) {
        const own = join(folder, 'agents', safeName(adapterId))
        const path = join(own, relativePath)
        if (!holdsPath(own, path)) throw new Error(`Hook file path escapes its folder: ${relativePath}`)
        writePrivateFile(path, content)
        return path
      },
    }),
    writeEndpoint: (endpoint) => writePrivateFile(endpointFile, JSON.stringify(endpoint)),
    removeEndpoint: () => rmSync(endpointFile, { force: true }),
    keepUndelivered(runId, event) {
      writePrivateFile(join(folderOfRun(runId), `${safeName(String(event.event))}.json`), JSON.stringify(event))
    },
    takeUndelivered(runId) {
      const events = namesIn(folderOfRun(runId))
        .filter((name) => name.endsWith('.json'))
        .map((name) => parseJson(readFileSync(join(folderOfRun(runId), name), 'utf8')))
      dropUndelivered(runId)
      return events
        .filter(isRecord)
        .toSorted((a, b) => Date.parse(String(a.updatedAt)) - Date.parse(String(b.updatedAt)))
    },
    pruneUndelivered(now) {
      for (const runId of namesIn(undelivered)) {
        if (now - statSync(join(undelivered, runId)).mtimeMs > undeliveredRetentionMs) dropUndelivered(runId)
      }
    },
  }
}

const safeName = (name: string) => name.replace(/[^\w-]/g, '_')

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch (err) {
    if (isMissing(err)) return []
    throw err
  }
}

/** Quotes a word for a shell. On Windows, both `cmd.exe` and a POSIX shell take double quotes and forward slashes. */
export function shellWord(word: string, platform = process.platform): string {
  const plain = platform === 'win32' ? word.replaceAll('\\', '/') : word
  if (/^[\w./:-]+$/.test(plain)) return plain
  return platform === 'win32' ? `"${plain}"` : `'${plain.replaceAll("'", `'\\''`)}'`
}
