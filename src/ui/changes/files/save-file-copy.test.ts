/*
 * Runs saveFileCopy against a back end and a desktop that live in memory. The client cuts windows
 * out of a byte array, and the desktop gathers the chunks and keeps them under the file's name
 * only when the save ends as complete. The tests then compare what was kept with what was served.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { FileRange, FileWindow } from '#contract/requests/file-bytes.ts'
import { ConnectionLostError } from '#ui/foundation/client/errors.ts'
import type { HostBridge } from '#ui/foundation/host-bridge.ts'
import { saveFileCopy } from './save-file-copy.ts'

const chunkBytes = 4 * 1024 * 1024

/** A file that somebody writes while it is read, once `changesAfter` windows have been. */
function clientWith(bytes: Uint8Array<ArrayBuffer>, changesAfter = Infinity) {
  let reads = 0
  const readFile = async (_path: string, { start, maxBytes }: FileRange): Promise<FileWindow> => {
    // The question for 0 bytes, which learns the name and size before the read, isn't counted as a
    // window.
    if (maxBytes > 0) reads++
    const part = bytes.slice(start, start + maxBytes)
    const end = start + part.length
    // With changesAfter at 1, the first window has the time 1 and the second 2, which the reader
    // takes for a change.
    const mtimeMs = reads > changesAfter ? 2 : 1
    return { name: 'log.bin', mimeType: 'image/png', totalBytes: bytes.length, start, end, mtimeMs, bytes: part }
  }
  return { app: { readFile } }
}

/** A desktop that keeps a file once all of it was handed over. */
function installDesktop() {
  const saved = new Map<string, Uint8Array>()
  let parts: Uint8Array[] = []
  const files: HostBridge['files'] = {
    beginSave: async (name) => name,
    async writeSaveChunk(_saveId, _offset, bytes) {
      parts.push(bytes)
    },
    async endSave(name, complete) {
      if (complete) saved.set(name, Buffer.concat(parts))
      parts = []
      return complete ? 'saved' : 'canceled'
    },
  }
  vi.stubGlobal('__native', { files } satisfies HostBridge)
  return saved
}

afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('a copy is whole, in however many pieces it comes', async () => {
  const saved = installDesktop()
  const bytes = new Uint8Array(chunkBytes + 10).fill(7)
  await expect(saveFileCopy(clientWith(bytes), '/log.bin', { name: 'copy.bin' })).resolves.toBe('saved')
  // No name is given, so the copy is called 'log.bin' as the answer says, not 'empty' as the path
  // does.
  await expect(saveFileCopy(clientWith(new Uint8Array()), '/empty')).resolves.toBe('saved')
  expect(Buffer.compare(saved.get('copy.bin')!, bytes)).toBe(0)
  expect(saved.get('log.bin')).toHaveLength(0)
})

test('nothing is saved of a file that changes while it is read', async () => {
  const saved = installDesktop()
  const client = clientWith(new Uint8Array(chunkBytes + 10), 1)
  await expect(saveFileCopy(client, '/log.bin')).rejects.toThrow('File changed while being read')
  expect(saved).toEqual(new Map())
})

test('a copy goes on where the connection broke', async () => {
  vi.useFakeTimers()
  const saved = installDesktop()
  const bytes = new Uint8Array(3 * chunkBytes).fill(7)
  const { app } = clientWith(bytes)
  // Set.delete is true only the first time, so each of these two offsets fails once and its retry
  // goes through.
  const breaks = new Set([chunkBytes, 2 * chunkBytes])
  const readFile: typeof app.readFile = async (path, range) => {
    if (breaks.delete(range.start)) throw new ConnectionLostError()
    return app.readFile(path, range)
  }
  const saving = saveFileCopy({ app: { readFile } }, '/log.bin')
  // The retries wait on faked timers, so the clock has to be moved on while the save is awaited.
  await Promise.all([expect(saving).resolves.toBe('saved'), vi.advanceTimersByTimeAsync(5000)])
  expect(Buffer.compare(saved.get('log.bin')!, bytes)).toBe(0)
})
