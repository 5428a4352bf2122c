/*
 * Makes test recordings: each sound becomes 16-bit samples at 16 kHz, the pieces are joined
 * without a gap, and one WAV header goes in front. Speech comes from the `espeak-ng` program,
 * which has to be installed, and is brought to the common rate first.
 */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'
import { readFileSync } from 'node:fs'
import { temporaryFolder } from '../folders.ts'

const sampleRate = 16_000

export type Sound =
  /** A voice speaks it. */
  | { say: string }
  | { silence: number }
  | { noise: number }
  /** A single one, in so many seconds of silence. */
  | { click: number }

/** Sounds in a row, as the bytes of a WAV file: 16 kHz, mono, 16 bits. */
export function recordSound(...sounds: readonly Sound[]): Buffer {
  const samples = sounds.map((sound) => {
    if ('say' in sound) return speak(sound.say)
    if ('silence' in sound) return Buffer.alloc(2 * sampleRate * sound.silence)
    if ('noise' in sound) return makeSamples(sound.noise, () => (Math.random() - 0.5) * 2000)
    // The click falls on sample 8000, half a second in, so a shorter `click` is plain silence.
    return makeSamples(sound.click, (index) => (index === 8000 ? 30_000 : 0))
  })
  return wrapSamples(Buffer.concat(samples))
}

const makeSamples = (seconds: number, sampleAt: (index: number) => number) =>
  Buffer.from(Int16Array.from({ length: seconds * sampleRate }, (_, index) => sampleAt(index)).buffer)

function speak(text: string): Buffer {
  using folder = temporaryFolder()
  const file = join(folder.path, 'speech.wav')
  execFileSync('espeak-ng', ['-w', file, text])
  const spoken = readFileSync(file)
  const rate = spoken.readUInt32LE(24)
  // Skips the 44 bytes of the header. `slice` copies, so the samples start at offset 0, while
  // `Int16Array` would refuse an odd one.
  const source = new Int16Array(spoken.buffer.slice(spoken.byteOffset + 44, spoken.byteOffset + spoken.length))
  const length = Math.floor((source.length * sampleRate) / rate)
  // Mixes the two nearest samples. At a source rate of 22,050, output 1 reads position 1.378:
  // 0.622 of sample 1 and 0.378 of sample 2. After the last sample it counts 0.
  const at = (position: number) => {
    const [index, part] = [Math.floor(position), position % 1]
    return source[index]! * (1 - part) + (source[index + 1] ?? 0) * part
  }
  return Buffer.from(Int16Array.from({ length }, (_, index) => at((index * rate) / sampleRate)).buffer)
}

function wrapSamples(samples: Buffer): Buffer {
  const header = Buffer.alloc(44)
  header.write('RIFF', 0)
  // The size leaves out the first 8 bytes: 44 - 8 = 36, plus the samples.
  header.writeUInt32LE(36 + samples.length, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(1, 22)
  header.writeUInt32LE(sampleRate, 24)
  header.writeUInt32LE(2 * sampleRate, 28)
  header.writeUInt16LE(2, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(samples.length, 40)
  return Buffer.concat([header, samples])
}
