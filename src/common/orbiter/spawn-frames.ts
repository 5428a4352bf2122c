/**
 * Starts processes on another machine through one stream each way. A frame is the length of what follows (4 bytes), its
 * type (1), the id of the process that it is about (4) and its payload; numbers are little-endian.
 */
export const spawnProtocol = 1

export const spawnFrameTypes = {
  /* From the client */
  spawn: 1,
  stdin: 2,
  stdinEnd: 3,
  /** The signal's name. */
  kill: 4,
  /** `pause`, `resume` and `closeStream` hold the stream's number, see `spawnStreams`. */
  pause: 5,
  resume: 6,
  closeStream: 7,
  /** A ping's id is a counter, which comes back in the `pong`. */
  ping: 8,
  /* From the server; those with members hold them as JSON */
  /** { protocol, pid } */
  ready: 65,
  /** { pid } */
  spawned: 66,
  /** { code, message } */
  spawnError: 67,
  stdout: 68,
  stderr: 69,
  /** { code, signal }, after all output. */
  close: 70,
  pong: 71,
} as const

export type SpawnFrameType = keyof typeof spawnFrameTypes

export const spawnStreams = { stdout: 1, stderr: 2 } as const

/** How many bytes may follow the length of a frame. */
export const maxSpawnFrameBytes = 16_777_216
const headerBytes = 5
const lengthBytes = 4

export interface SpawnFrame {
  /** Null for a type that this version doesn't know. */
  type: SpawnFrameType | null
  id: number
  payload: Uint8Array
}

const typeNames = new Map(
  Object.entries(spawnFrameTypes).map(([name, code]) => [code as number, name as SpawnFrameType]),
)

export function encodeSpawnFrame(type: SpawnFrameType, id: number, payload: Uint8Array | string = ''): Uint8Array {
  const bytes = typeof payload === 'string' ? new TextEncoder().encode(payload) : payload
  const frame = new Uint8Array(lengthBytes + headerBytes + bytes.length)
  const view = new DataView(frame.buffer)
  view.setUint32(0, headerBytes + bytes.length, true)
  view.setUint8(4, spawnFrameTypes[type])
  view.setUint32(5, id, true)
  frame.set(bytes, lengthBytes + headerBytes)
  return frame
}

/** Takes a stream apart. Frames within one chunk are handed on without a copy. */
export class SpawnFrameDecoder {
  #chunks: Uint8Array[] = []
  #length = 0
  #needed = lengthBytes;

  /** Fails at a length that no frame has; the stream is of no use from there on. */
  *push(chunk: Uint8Array): Generator<SpawnFrame, void, undefined> {
    this.#chunks.push(chunk)
    this.#length += chunk.length
    if (this.#length < this.#needed) return

    const bytes = this.#chunks.length === 1 ? chunk : join(this.#chunks, this.#length)
    const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
    let start = 0
    this.#needed = lengthBytes
    while (bytes.length - start >= lengthBytes) {
      const length = view.getUint32(start, true)
      if (length < headerBytes || length > maxSpawnFrameBytes) throw new Error(`a frame declared ${length} bytes`)
      const end = start + lengthBytes + length
      if (end > bytes.length) {
        this.#needed = end - start
        break
      }
      const type = typeNames.get(view.getUint8(start + 4)) ?? null
      yield {
        type,
        id: view.getUint32(start + 5, true),
        payload: bytes.subarray(start + lengthBytes + headerBytes, end),
      }
      start = end
    }
    this.#chunks = start < bytes.length ? [bytes.subarray(start)] : []
    this.#length = bytes.length - start
  }
}

function join(chunks: Uint8Array[], length: number): Uint8Array {
  const bytes = new Uint8Array(length)
  let at = 0
  for (const chunk of chunks) {
    bytes.set(chunk, at)
    at += chunk.length
  }
  return bytes
}

/** The payload of `spawn`. */
export interface SpawnRequest {
  file: string
  args: string[]
  stdinPiped: boolean
  /** The server's own folder and environment when absent. */
  cwd?: string
  env?: Record<string, string>
}

const spawnFlags = { stdinPiped: 1, cwd: 2, env: 4 }

/** Flags, then the texts that they announce. Texts stand behind their length, lists behind their count. */
export function encodeSpawnRequest({ file, args, stdinPiped, cwd, env }: SpawnRequest): Uint8Array {
  const flags =
    (stdinPiped ? spawnFlags.stdinPiped : 0) | (cwd === undefined ? 0 : spawnFlags.cwd) | (env ? spawnFlags.env : 0)
  const parts = [Uint8Array.of(flags)]
  const addCount = (count: number) => {
    const bytes = new Uint8Array(4)
    new DataView(bytes.buffer).setUint32(0, count, true)
    parts.push(bytes)
  }
  const addText = (text: string) => {
    const bytes = new TextEncoder().encode(text)
    addCount(bytes.length)
    parts.push(bytes)
  }
  addText(file)
  if (cwd !== undefined) addText(cwd)
  addCount(args.length)
  args.forEach(addText)
  if (env) {
    addCount(Object.keys(env).length)
    Object.entries(env).flat().forEach(addText)
  }
  return join(
    parts,
    parts.reduce((sum, { length }) => sum + length, 0),
  )
}

export function decodeSpawnRequest(payload: Uint8Array): SpawnRequest {
  const view = new DataView(payload.buffer, payload.byteOffset, payload.length)
  const flags = view.getUint8(0)
  let at = 1
  const readCount = () => {
    at += 4
    return view.getUint32(at - 4, true)
  }
  const readText = () => {
    const length = readCount()
    at += length
    if (at > payload.length) throw new RangeError('a spawn request is cut short')
    return new TextDecoder().decode(payload.subarray(at - length, at))
  }
  const readList = <T>(read: () => T) => {
    const list: T[] = []
    for (let left = readCount(); left > 0; left -= 1) list.push(read())
    return list
  }
  const file = readText()
  const cwd = flags & spawnFlags.cwd ? { cwd: readText() } : {}
  const args = readList(readText)
  const env = flags & spawnFlags.env ? { env: Object.fromEntries(readList(() => [readText(), readText()])) } : {}
  return { file, args, stdinPiped: Boolean(flags & spawnFlags.stdinPiped), ...cwd, ...env }
}
