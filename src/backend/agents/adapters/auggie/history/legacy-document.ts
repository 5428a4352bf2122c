/*
 * Reads the session id, the title and the working folder out of a legacy session document, and
 * fails if the document is unsound. The file is pushed as text in pieces through a scanner, whose
 * callbacks note the few strings that matter; `finish` then checks what was found and builds the
 * result. The validator does not reset its state, so one instance serves one document, and
 * `finish` must come after the last piece.
 */
import type { FileHandle } from 'node:fs/promises'
import { promptTitleOf } from '#backend/agents/adapters/shared/prompt-title.ts'
import { storedTitleOf } from '#backend/agents/adapters/shared/stored-files.ts'
import { standardChunkBytes } from '#backend/foundation/files/read-chunks.ts'
import { readTextChunks } from './chunks.ts'
import { JsonScanner, type JsonPath } from './json-scanner.ts'

export interface LegacyFacts {
  sessionId: string
  cwd: string | undefined
  title: string | null
}

const largestChunkBytes = 1024 * 1024
export const requiredTexts = ['sessionId', 'created', 'modified']
/** Where a record of the editor's state may name the working folder, the most telling place first. */
const folderPlaces = [
  'current_terminal/current_working_directory',
  'workspace_folders/0/folder_root',
  'workspace_folders/0/repository_root',
]
/** How deep the editor's state lies in a document, as in `chatHistory/0/exchange/request_nodes/0/ide_state_node`. */
const stateDepth = 6

const invalid = () => new Error('Invalid legacy session document')
const isInState = (path: JsonPath) => path[0] === 'chatHistory' && path[stateDepth - 1] === 'ide_state_node'
const isPrompt = (path: JsonPath) => path.length === 4 && path[0] === 'chatHistory' && path[3] === 'request_message'

/** Checks a document of any size and picks out what a listing shows, without ever holding the whole. */
export class AuggieLegacyDocumentValidator {
  readonly #expectedId: string | undefined
  readonly #top = new Map<string | number, string>()
  /**
   * Candidates from the state record being read, by their path below it; `onClose` empties it for
   * the next record.
   */
  readonly #folders = new Map<string, string>()
  #hasHistory = false
  #cwd: string | undefined
  #firstPrompt: string | null = null
  readonly #scanner = new JsonScanner({
    // Once a folder and a prompt are found, later ones are skipped, so a long history costs no
    // memory for them.
    wants: (path) => path.length === 1 || (!this.#cwd && isInState(path)) || (!this.#firstPrompt && isPrompt(path)),
    onString: (path, text) => {
      if (path.length === 1) this.#top.set(path[0]!, text)
      else if (isPrompt(path)) this.#firstPrompt = promptTitleOf(text)
      else this.#folders.set(path.slice(stateDepth).join('/'), text)
    },
    onOpen: (path, bracket) => {
      if (path.length === 1 && path[0] === 'chatHistory') this.#hasHistory = bracket === '['
    },
    onClose: (path) => {
      if (path.length !== stateDepth || !isInState(path)) return
      // The choice waits for the end of the record, since a better place may come after a lesser
      // one: with `repository_root` read before `folder_root`, `folder_root` still wins. The first
      // record that names a folder settles it.
      this.#cwd ??= folderPlaces.map((place) => this.#folders.get(place)).find(Boolean)
      this.#folders.clear()
    },
  })

  constructor(expectedId?: string) {
    this.#expectedId = expectedId
  }

  push(text: string): void {
    this.#scanner.push(text)
  }

  finish(): LegacyFacts {
    this.#scanner.finish()
    const sessionId = this.#top.get('sessionId')!
    const isWhole = this.#hasHistory && requiredTexts.every((name) => this.#top.get(name))
    // Without an expected id, the id is compared with itself and passes.
    if (!isWhole || sessionId !== (this.#expectedId ?? sessionId)) throw invalid()
    const title =
      storedTitleOf(this.#top.get('customTitle')) ?? storedTitleOf(this.#top.get('title')) ?? this.#firstPrompt
    return { sessionId, cwd: this.#cwd, title }
  }
}

async function readWhole(file: FileHandle, size: number, chunkBytes: number, onText: (text: string) => void) {
  if (!(await readTextChunks(file, size, chunkBytes, onText))) throw new Error('History changed during read')
}

export async function validateLegacyDocument(
  file: FileHandle,
  size: number,
  expectedId?: string,
  chunkBytes = standardChunkBytes,
): Promise<LegacyFacts> {
  const validator = new AuggieLegacyDocumentValidator(expectedId)
  await readWhole(file, size, Math.min(chunkBytes, largestChunkBytes), (text) => validator.push(text))
  return validator.finish()
}
