/*
 * Feeds the codec and checks of the file-byte exchange hand-made values, without a server. Its
 * tests share a description of positions 2 to 5 in a 10-byte file and a matching 3-byte body.
 */
import { expect, test } from 'vitest'
import { checkAttachmentUploadInput, checkReadFileInput, encodeFileDescription, readFileAnswer } from './file-bytes.ts'

/**
 * The name ends its stem with half a surrogate pair, on which encodeURIComponent alone would
 * throw. JSON.stringify escapes it first.
 */
const description = { name: 'ü\ud800.txt', mimeType: 'text/plain', totalBytes: 10, start: 2, end: 5, mtimeMs: 1.5 }
const bytes = new Uint8Array(3)

test('a file comes back with its description, whatever its name holds', () => {
  expect(readFileAnswer(encodeFileDescription(description), bytes)).toEqual({ ...description, bytes })
})

const undescribed = 'The daemon answered readFile without a file description'

// A lone % makes decodeURIComponent throw, which the parser turns into a missing description. An
// end of 11 exceeds the total of 10, while an end of 6 is in range but promises 4 bytes where 3
// arrive.
test.each([
  { name: 'no header', header: null, error: undescribed },
  { name: 'a header that is no URI text', header: '%', error: undescribed },
  { name: 'a member of the wrong type', header: encode({ ...description, mtimeMs: '1' }), error: undescribed },
  { name: 'an end past the file', header: encode({ ...description, end: 11 }), error: undescribed },
  {
    name: 'a body that was cut short',
    header: encode({ ...description, end: 6 }),
    error: 'The daemon answered readFile with a body whose length does not match its range',
  },
])('an answer with $name is refused', ({ header, error }) => {
  expect(() => readFileAnswer(header, bytes)).toThrow(error)
})

test.each([
  { path: undefined, range: { start: 0, maxBytes: 1 } },
  { path: '/a', range: undefined },
  { path: '/a', range: { start: -1, maxBytes: 1 } },
  { path: '/a', range: { start: 0, maxBytes: 1.5 } },
])('a malformed read is refused before it is sent: $path $range', ({ path, range }) => {
  expect(() => checkReadFileInput(path, range)).toThrow(new TypeError('readFile: invalid input'))
})

test('an upload needs a target, a name, a type and its bytes', () => {
  const upload = { target: { kind: 'staging' }, name: 'a', mimeType: 'text/plain' }
  expect(() => checkAttachmentUploadInput({ ...upload, bytes })).not.toThrow()
  expect(() => checkAttachmentUploadInput({ ...upload, bytes: 'text' })).toThrow('uploadAttachment: invalid input')
  // A target without a kind is refused although the bytes are valid.
  expect(() => checkAttachmentUploadInput({ ...upload, target: {}, bytes })).toThrow('uploadAttachment: invalid input')
})

/**
 * Takes any value, unlike encodeFileDescription, so that a case can hold a member of the wrong
 * type.
 */
function encode(value: unknown) {
  return encodeURIComponent(JSON.stringify(value))
}
