/** For checking a speech model with a known recording. */

const textAt = (view: DataView, offset: number) =>
  String.fromCharCode(...[0, 1, 2, 3].map((index) => view.getUint8(offset + index)))

/** Samples of a WAV file in the one format that speech models take: 16 kHz, mono, 16 bits. */
export function decodeVerificationRecording(bytes: Uint8Array): Float32Array<ArrayBuffer> {
  // The offset matters when `bytes` is a part of a larger buffer.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  if (view.byteLength < 12 || textAt(view, 0) !== 'RIFF' || textAt(view, 8) !== 'WAVE') {
    throw new Error('The verification recording is not a WAV file')
  }
  let hasFormat = false
  let offset = 12
  // Walks the chunks, each with a four-letter id and a little-endian length before its body.
  // Unknown chunks are skipped.
  while (offset + 8 <= view.byteLength) {
    const [id, length, body] = [textAt(view, offset), view.getUint32(offset + 4, true), offset + 8]
    if (id === 'fmt ') {
      if (!isExpectedFormat(view, body, length)) {
        throw new Error('The verification recording is not 16 kHz mono 16-bit PCM')
      }
      hasFormat = true
    } else if (id === 'data') {
      if (!hasFormat) throw new Error('The verification recording has no format before its data')
      // A length beyond the end of the file is cut to what is there, and an odd last byte is
      // dropped: 5 bytes give 2 samples.
      const count = Math.floor(Math.min(length, view.byteLength - body) / 2)
      // Dividing by 32768 maps -32768 to -1 and 32767 to just below 1.
      return Float32Array.from({ length: count }, (_, index) => view.getInt16(body + 2 * index, true) / 32768)
    }
    // Chunks are padded to even lengths: a body of 5 bytes at 20 puts the next chunk at 26.
    offset = body + length + (length % 2)
  }
  throw new Error('The verification recording has no audio')
}

function isExpectedFormat(view: DataView, body: number, length: number): boolean {
  // Without this check, a truncated chunk would make the reads below throw a `RangeError`.
  if (length < 16 || body + 16 > view.byteLength) return false
  const [tag, channels] = [view.getUint16(body, true), view.getUint16(body + 2, true)]
  const [rate, bits] = [view.getUint32(body + 4, true), view.getUint16(body + 14, true)]
  return tag === 1 && channels === 1 && rate === 16_000 && bits === 16
}
