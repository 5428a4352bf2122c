/*
 * Copies a file from the back end to the place where the person wants it. A question for 0 bytes
 * gives the name and size first. If the host bridge can take a file in pieces, each window is
 * written as it arrives and little is held in memory; otherwise the windows are gathered into one
 * Blob, up to a limit. Both ways read through readFileInChunks, inside whileSaving.
 */
import type { HostFiles, SaveOutcome } from '#contract/desktop-channels/host-bridge.ts'
import { toast } from '#ui/components/toasts/toast.tsx'
import { getHostBridge } from '#ui/foundation/host-bridge.ts'
import { saveBlob } from '#ui/foundation/host/save-blob.ts'
import { translate } from '#ui/foundation/settings/locale.tsx'
import { holdWorkUnderWay } from '#ui/foundation/unsaved-work.ts'
import { byteSize } from '#ui/session/byte-size.ts'
import { readFileInChunks, type FileReader } from './read-file-in-chunks.ts'

/** A window that can't pass a file on in pieces holds all of it. */
const maxHeldBytes = 512 * 1024 * 1024
/** What is smaller is here before a notice could be read. */
const minNoticedBytes = 16 * 1024 * 1024

/** Saves a copy of a file of the back end's machine where the person says. Rejects when that fails. */
export async function saveFileCopy(
  client: FileReader,
  path: string,
  options: { name?: string } = {},
): Promise<SaveOutcome> {
  const { name: fileName, totalBytes } = await client.app.readFile(path, { start: 0, maxBytes: 0 })
  const { name = fileName } = options
  const files = getHostBridge()?.files
  if (canStream(files)) return streamCopy(client, path, { name, totalBytes, files })

  refuseTooLarge(totalBytes)
  const parts: Uint8Array<ArrayBuffer>[] = []
  const { mimeType } = await whileSaving({ name, totalBytes }, () =>
    readFileInChunks(client, path, ({ start, bytes }, first) => {
      // The file may have grown since the size was first checked. One check on the first window is
      // enough, as the reader rejects when the size changes later.
      if (start === 0) refuseTooLarge(first.totalBytes)
      parts.push(bytes)
    }),
  )
  return saveBlob(name, new Blob(parts, { type: mimeType }))
}

type StreamingFiles = Required<Pick<HostFiles, 'beginSave' | 'writeSaveChunk' | 'endSave'>>

const canStream = (files: HostFiles | undefined): files is StreamingFiles =>
  files?.beginSave !== undefined && files.writeSaveChunk !== undefined && files.endSave !== undefined

interface NamedFile {
  name: string
  totalBytes: number
}

async function streamCopy(
  client: FileReader,
  path: string,
  { files, ...file }: NamedFile & { files: StreamingFiles },
): Promise<SaveOutcome> {
  const saveId = await files.beginSave(file.name)
  // Without an id no save was begun, so there is nothing to read or to end.
  if (saveId === undefined) return 'canceled'
  try {
    const { totalBytes } = await whileSaving(file, () =>
      readFileInChunks(client, path, ({ start, bytes }) => files.writeSaveChunk(saveId, start, bytes)),
    )
    // The size comes from the read itself and not from the earlier question, so it matches what
    // was written.
    return await files.endSave(saveId, true, totalBytes)
  } catch (err) {
    // A failure to end the save is swallowed here, so that the caller gets the error that came
    // first.
    await files.endSave(saveId, false, 0).catch(() => {})
    throw err
  }
}

function refuseTooLarge(totalBytes: number): void {
  if (totalBytes <= maxHeldBytes) return
  throw new Error(translate('files.saveTooLarge', { limit: byteSize(translate, maxHeldBytes) }))
}

async function whileSaving<Result>({ name, totalBytes }: NamedFile, read: () => Promise<Result>): Promise<Result> {
  if (totalBytes < minNoticedBytes) return read()
  const notice = toast.info({ title: translate('files.saving', { name }), duration: Infinity })
  const release = holdWorkUnderWay()
  try {
    return await read()
  } finally {
    release()
    toast.dismiss(notice)
  }
}
