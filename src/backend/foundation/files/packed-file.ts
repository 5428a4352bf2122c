import { open, type FileHandle } from 'node:fs/promises'
import { promisify } from 'node:util'
import { constants, zstdCompress, zstdDecompress } from 'node:zlib'

/**
 * Files are packed in pieces of this size. A piece is compressed with the bytes around the same place of another file
 * as its dictionary, so a program that holds a whole Node.js takes next to no room beside another such program.
 */
const pieceBytes = 8 * 1024 * 1024
/**
 * How far a piece also looks before and behind its own place in the other file, where the same bytes may have moved.
 */
const reachBytes = 1024 * 1024
const lengthBytes = 4

const { ZSTD_c_compressionLevel, ZSTD_c_windowLog, ZSTD_c_hashLog, ZSTD_c_chainLog } = constants
/** The compressor's window spans a whole piece, so that the last byte still sees the dictionary. */
const windowLog = Math.log2(pieceBytes)
const alone = { [ZSTD_c_compressionLevel]: 19, [ZSTD_c_windowLog]: windowLog }
const beside = {
  // A higher one takes ten times as long, for what two files share.
  [ZSTD_c_compressionLevel]: 9,
  [ZSTD_c_windowLog]: windowLog,
  // By default, these tables would forget half of the other file's bytes.
  [ZSTD_c_hashLog]: windowLog + 1,
  [ZSTD_c_chainLog]: windowLog + 1,
}

const compress = promisify(zstdCompress)
const decompress = promisify(zstdDecompress)

export async function packFile(path: string, destination: string, like?: string): Promise<void> {
  await using source = await open(path)
  await using other = like === undefined ? undefined : await open(like)
  await using packed = await open(destination, 'wx')
  const { size } = await source.stat()
  const starts = Array.from({ length: Math.ceil(size / pieceBytes) }, (_, index) => index * pieceBytes)
  const pieces = starts.map(async (start) => {
    const piece = await readAt(source, start, pieceBytes)
    return other
      ? compress(piece, { params: beside, dictionary: await readAround(other, start) })
      : compress(piece, { params: alone })
  })
  for (const bytes of await Promise.all(pieces)) {
    const length = Buffer.alloc(lengthBytes)
    length.writeUInt32LE(bytes.length)
    await packed.writeFile(Buffer.concat([length, bytes]))
  }
}

/**
 * Yields the original content of a file that `packFile` has made; `like` must be the same other file. Callers that need
 * certainty compare the digest.
 */
export async function* unpackFile(packed: FileHandle, like?: string): AsyncGenerator<Buffer> {
  await using other = like === undefined ? undefined : await open(like)
  const { size } = await packed.stat()
  for (let at = 0, start = 0; at < size; start += pieceBytes) {
    const length = (await readAt(packed, at, lengthBytes)).readUInt32LE()
    const piece = await readAt(packed, at + lengthBytes, length)
    const dictionary = other && (await readAround(other, start))
    yield await decompress(piece, { maxOutputLength: pieceBytes, ...(dictionary && { dictionary }) })
    at += lengthBytes + length
  }
}

const readAround = (file: FileHandle, start: number) => {
  const from = Math.max(0, start - reachBytes)
  return readAt(file, from, start + pieceBytes + reachBytes - from)
}

/** Reads `length` bytes, or fewer where the file ends. */
async function readAt(file: FileHandle, position: number, length: number): Promise<Buffer> {
  const bytes = Buffer.allocUnsafe(Math.min(length, Math.max(0, (await file.stat()).size - position)))
  for (let done = 0; done < bytes.length;) {
    const { bytesRead } = await file.read(bytes, done, bytes.length - done, position + done)
    if (bytesRead === 0) throw new Error('a file has shrunk while it was read')
    done += bytesRead
  }
  return bytes
}
